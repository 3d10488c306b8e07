// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { nextTick, shallowRef } from 'vue';
import { useOneTabStop } from './one-tab-stop.ts';

it('Tab reaches one row of a list and its actions, the current one at first', async () => {
  document.body.innerHTML = `<ul>${['one', 'two', 'three']
    .map((name) => `<li><button class="row">${name}</button><button class="action">${name}!</button></li>`)
    .join('')}</ul>`;
  const list = shallowRef<HTMLElement | null>(null);
  const rows = document.querySelectorAll<HTMLElement>('.row');
  const reached = () =>
    [...document.querySelectorAll('button')]
      .filter(({ tabIndex }) => tabIndex === 0)
      .map(({ textContent }) => textContent);
  rows[1]!.setAttribute('aria-current', 'page');

  useOneTabStop(list, { rows: '.row', actions: '.action', item: 'li' });
  list.value = document.querySelector('ul');
  // The watcher on `list` is not immediate and runs with the next flush, so the tab stops are not
  // set before that.
  await nextTick();
  expect(reached()).toEqual(['two', 'two!']);

  rows[2]!.focus();
  expect(reached()).toEqual(['three', 'three!']);

  // As a browser does it.
  rows[2]!.blur();
  // Removed in the same task as the blur, because a timeout of zero empties the heirs. They are
  // three, two, one: three is gone and no row follows it, so two gets the keyboard.
  rows[2]!.closest('li')!.remove();
  await new Promise((resolve) => setTimeout(resolve));
  expect(reached()).toEqual(['two', 'two!']);

  expect(document.activeElement).toBe(rows[1]);

  rows[1]!.blur();
  // Moving a row counts as taking it out, but it is still connected and the first of its own
  // heirs.
  list.value!.prepend(rows[1]!.closest('li')!);
  await new Promise((resolve) => setTimeout(resolve));
  expect(document.activeElement).toBe(rows[1]);

  // The whole list may be out of reach for a while; a part of it that is folded stays so.
  document.body.inert = true;
  // Two is both the last focused and the current row, yet folded within the list, so one takes
  // over.
  rows[1]!.closest('li')!.inert = true;
  await new Promise((resolve) => setTimeout(resolve));
  expect(reached()).toEqual(['one', 'one!']);
});
