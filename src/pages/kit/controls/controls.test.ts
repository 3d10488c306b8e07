// @vitest-environment happy-dom
import { enableAutoUnmount, mount, type VueWrapper } from '@vue/test-utils';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { defineComponent, h, nextTick, ref, shallowRef } from 'vue';
import { matchedRouteKey } from 'vue-router';
import { skinIconAssets } from '#pages/assets/icons/index.ts';
import {
  installDoubleClickGuard,
  installFocusReturn,
  installTooltips,
  installWritingWatch,
  mayLeavePage,
  setDiscardQuestion,
  UiButton,
  UiDialog,
  UiField,
  UiIconButton,
  UiInput,
  UiMenu,
  UiMenuItem,
  UiPager,
  UiPopover,
  UiSearchMenu,
  UiSelect,
  UiSelectMany,
  UiSplitHandle,
  UiTabs,
} from './index.ts';
import { focusLastIn, focusOnceOn } from './focus-return.ts';
import { popupPosition } from './popup-position.ts';
import UiDateRange from './UiDateRange.vue';

enableAutoUnmount(afterEach);
beforeEach(() => document.body.replaceChildren());

const focused = () => document.activeElement?.textContent?.trim();
const settle = async () => {
  for (let turn = 0; turn < 5; turn += 1) await nextTick();
};
async function press(key: string, options: KeyboardEventInit = {}) {
  const target = document.activeElement ?? document.body;
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options }));
  await settle();
}
const onPage = { attachTo: document.body };

describe('a menu', () => {
  const chosen = vi.fn();
  const session = (submenu = {}) =>
    mount(
      defineComponent(
        () => () =>
          h(UiMenu, null, {
            trigger: (trigger: object) => h('button', trigger, 'Session'),
            default: () => [
              h(UiMenuItem, { onSelect: () => chosen('pin') }, () => 'Pin'),
              h(UiMenuItem, { disabled: true }, () => 'Open'),
              h(UiMenu, submenu, {
                trigger: (trigger: object) => h(UiMenuItem, trigger, () => 'Model'),
                default: () => h(UiMenuItem, { onSelect: () => chosen('sonnet') }, () => 'Sonnet'),
              }),
            ],
          }),
      ),
      onPage,
    ).get<HTMLButtonElement>('button');

  it('is walked with the keys, into a submenu and out of all after a choice', async () => {
    const trigger = session();
    trigger.element.focus();
    await trigger.trigger('click');
    await settle();
    expect(focused()).toBe('Pin');
    await press('ArrowUp');
    expect(focused()).toBe('Model');
    await press('ArrowRight');
    expect(focused()).toBe('Sonnet');
    await press('ArrowLeft');
    expect([focused(), document.querySelectorAll('[role=menu]').length]).toEqual(['Model', 1]);
    await press('ArrowRight');
    (document.activeElement as HTMLElement).click();
    await settle();
    expect(chosen.mock.calls).toEqual([['sonnet']]);
    expect([focused(), document.querySelectorAll('[role=menu]').length]).toEqual(['Session', 0]);
  });

  it('keeps a submenu under the pointer that has opened together with it', async () => {
    await session({ open: true }).trigger('click');
    await settle();
    const item = [...document.querySelectorAll('[role=menuitem]')].find(({ textContent }) => textContent === 'Sonnet')!;
    item.dispatchEvent(new PointerEvent('pointermove', { bubbles: true }));
    await settle();
    expect(document.querySelectorAll('[role=menu]')).toHaveLength(2);
  });

  it('closes the submenu that has opened together with it when the keys go on to another item', async () => {
    await session({ open: true }).trigger('click');
    await settle();
    expect([focused(), document.querySelectorAll('[role=menu]').length]).toEqual(['Model', 2]);
    await press('ArrowUp');
    expect([focused(), document.querySelectorAll('[role=menu]').length]).toEqual(['Pin', 1]);
  });

  it('closes by Escape alone, without the dialog below it, and by a press elsewhere, also in a frame', async () => {
    const trigger = session();
    const heardBelow = vi.fn();
    document.addEventListener('keydown', heardBelow);
    await trigger.trigger('click');
    await settle();
    await press('Escape');
    expect([document.querySelectorAll('[role=menu]').length, heardBelow.mock.calls.length]).toEqual([0, 0]);
    document.removeEventListener('keydown', heardBelow);

    await trigger.trigger('click');
    await settle();
    document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }));
    await settle();
    expect(document.querySelectorAll('[role=menu]').length).toBe(0);

    await trigger.trigger('click');
    await settle();
    document.body.appendChild(document.createElement('iframe')).focus();
    window.dispatchEvent(new Event('blur'));
    await settle();
    expect(document.querySelectorAll('[role=menu]').length).toBe(0);
  });
});

it('a menu that opens on a row gives the keyboard back to the row', async () => {
  const list = mount(
    defineComponent(() => {
      const open = ref(false);
      const item = shallowRef<HTMLElement>();
      const menu = {
        trigger: (trigger: object) => h('button', trigger, 'Actions'),
        default: () => h(UiMenuItem, () => 'Pin'),
      };
      return () =>
        h('li', { ref: item, onContextmenu: () => (open.value = true) }, [
          h('button', 'Session'),
          h(UiMenu, { open: open.value, 'onUpdate:open': (value) => (open.value = value), anchor: item.value }, menu),
        ]);
    }),
    onPage,
  );
  const row = list.get('button');
  row.element.focus();
  await row.trigger('contextmenu');
  await settle();
  expect(focused()).toBe('Pin');
  await press('Escape');
  expect(focused()).toBe('Session');
});

it('a popover takes the keyboard, keeps beside its trigger and gives the keyboard back', async () => {
  const popover = mount(UiPopover, {
    ...onPage,
    slots: { trigger: (trigger: object) => h('button', trigger, 'Notices'), default: () => h('button', 'Mark read') },
  });
  const trigger = popover.get('button');
  const place = vi.spyOn(trigger.element, 'getBoundingClientRect').mockReturnValue(new DOMRect(100, 10, 60, 20));
  trigger.element.focus();
  await trigger.trigger('click');
  await settle();
  const popup = document.querySelector<HTMLElement>('[role=dialog]')!;
  expect([document.activeElement === popup, popup.style.left]).toEqual([true, '100px']);
  place.mockReturnValue(new DOMRect(300, 10, 60, 20));
  await vi.waitFor(() => expect(popup.style.left).toBe('300px'));
  await press('Tab');
  expect(focused()).toBe('Mark read');
  await press('Escape');
  expect([focused(), document.querySelector('[role=dialog]')]).toEqual(['Notices', null]);
});

it('a button that is busy with what was chosen in its menu gets the keyboard when it is done', async () => {
  const anchor = document.createElement('button');
  document.body.append(anchor);
  anchor.focus();
  const popover = mount(UiPopover, {
    ...onPage,
    props: { open: true, anchor, role: 'menu' },
    slots: { default: '<button>Show in folder</button>' },
  });
  await settle();
  document.querySelector<HTMLElement>('.ui-popup button')?.focus();
  anchor.disabled = true;
  const focus = vi.spyOn(anchor, 'focus');
  await popover.setProps({ open: false });
  expect(focus).not.toHaveBeenCalled();
  anchor.disabled = false;
  await vi.waitFor(() => expect(focus).toHaveBeenCalled());
});

it('letters typed in a row find the name that begins with them, the same letter again the next one', async () => {
  const options = ['Opus', 'Sonnet 5', 'Sonnet 4', 'Sol'].map((label) => ({ value: label, label }));
  const select = mount(UiSelect, { ...onPage, props: { options, modelValue: 'Opus' } });
  await select.get('[role=combobox]').trigger('click');
  await settle();
  for (const letter of 'sol') await press(letter);
  expect(focused()).toBe('Sol');
  await new Promise((resolve) => setTimeout(resolve, 600));
  for (const letter of 'ss') await press(letter);
  expect(focused()).toBe('Sonnet 4');
  await new Promise((resolve) => setTimeout(resolve, 600));
  for (const letter of 'sonnet 5') await press(letter);
  expect(focused()).toBe('Sonnet 5');
});

it('a date range is chosen with the keys, from its first day to its last, and cleared', async () => {
  const range = mount(UiDateRange, {
    ...onPage,
    props: { label: 'Period', modelValue: [new Date(2026, 0, 30), new Date(2026, 1, 2)] },
  });
  const trigger = range.get<HTMLButtonElement>('button');
  await trigger.trigger('click');
  await settle();
  expect(focused()).toBe('30');
  await press('Enter');
  await press('ArrowDown');
  expect(range.emitted('update:modelValue')).toBeUndefined();
  await press('Enter');
  await trigger.trigger('click');
  await settle();
  document.querySelector<HTMLElement>('[role=dialog] > button')?.click();
  expect(range.emitted('update:modelValue')).toEqual([[[new Date(2026, 0, 30), new Date(2026, 1, 6)]], [undefined]]);
});

it('a traveller chooses the days of where he is', async () => {
  const range = mount(UiDateRange, { ...onPage, props: { label: 'Period' } });
  vi.stubEnv('TZ', new Date().getTimezoneOffset() === -540 ? 'UTC' : 'Asia/Tokyo');
  await range.get('button').trigger('click');
  await settle();
  await press('Enter');
  await press('Enter');
  const [first] = range.emitted<[[Date, Date]]>('update:modelValue')![0]![0];
  expect(first.getHours()).toBe(0);
  vi.unstubAllEnvs();
});

it('a select shows its choice and takes another', async () => {
  const options = ['Ask', 'Full access'].map((label, value) => ({ value, label }));
  const select = mount(UiSelect, { ...onPage, props: { options, modelValue: 1, placeholder: 'None' } });
  expect(select.get('[role=combobox]').text()).toBe('Full access');
  await select.get('[role=combobox]').trigger('click');
  await settle();
  expect(focused()).toBe('Full access');
  await press('a');
  (document.activeElement as HTMLElement).click();
  expect(select.emitted('update:modelValue')).toEqual([[0]]);
});

it('a field names its control and says what is wrong with it', async () => {
  const error = ref<string>();
  const field = mount(
    defineComponent(() => () => h(UiField, { label: 'Name', hint: 'Shown', error: error.value }, () => h(UiInput))),
  );
  const input = field.get('input');
  expect(field.get('label').attributes('for')).toBe(input.attributes('id'));
  expect([input.attributes('aria-invalid'), field.get('.ui-hint').text()]).toEqual([undefined, 'Shown']);
  error.value = 'Taken';
  await nextTick();
  expect([input.attributes('aria-invalid'), field.get('.ui-hint').text()]).toEqual(['true', 'Taken']);
  expect(input.attributes('aria-describedby')).toBe(field.get('.ui-hint').attributes('id'));
});

it('a busy button keeps its words and takes no second click', async () => {
  const button = mount(UiButton, { props: { busy: true }, slots: { default: 'Save' } });
  await button.trigger('click');
  expect([button.text(), button.attributes('aria-busy'), button.emitted('click')]).toEqual(['Save', 'true', undefined]);
});

it('tabs follow the arrow keys', async () => {
  const options = ['a', 'b', 'c'].map((value) => ({ value, label: value, disabled: value === 'b' }));
  const tabs = mount(UiTabs, { ...onPage, props: { options, modelValue: 'a' } });
  tabs.get<HTMLElement>('[aria-selected=true]').element.focus();
  await press('ArrowRight');
  expect(tabs.emitted('update:modelValue')).toEqual([['c']]);
});

it('a tooltip lasts as long as its anchor has the focus, and leaves it there', async () => {
  const anchor = document.body.appendChild(document.createElement('button'));
  const tooltip = mount(UiPopover, { ...onPage, props: { anchor, role: 'tooltip' }, slots: { default: 'Used: 7%' } });
  for (const event of ['focus', 'blur'])
    anchor.addEventListener(event, () => void tooltip.setProps({ open: event === 'focus' }));
  anchor.focus();
  await settle();
  expect([document.activeElement, document.querySelector('[role=tooltip]')?.textContent]).toEqual([anchor, 'Used: 7%']);
  anchor.blur();
  await settle();
  expect(document.querySelector('[role=tooltip]')).toBeNull();
});

describe('a dialog', () => {
  it('holds the keyboard while it is open and gives it back', async () => {
    const opener = document.createElement('button');
    document.body.append(opener);
    opener.focus();
    const dialog = mount(UiDialog, {
      ...onPage,
      props: { title: 'Rename', open: true, 'onUpdate:open': (open) => dialog.setProps({ open }) },
      slots: { default: '<input>', actions: '<button>Done</button>' },
    });
    await settle();
    const element = document.querySelector('[role=dialog]');
    expect(document.activeElement?.tagName).toBe('INPUT');
    element?.querySelector<HTMLElement>('footer button')?.focus();
    await press('Tab');
    expect(document.activeElement?.getAttribute('aria-label')).toBeTruthy();
    await press('Tab', { shiftKey: true });
    expect(focused()).toBe('Done');
    await press('Escape');
    expect([document.querySelector('[role=dialog]'), document.activeElement === opener]).toEqual([null, true]);
  });

  it('gets the keyboard back from a question of its own, whose button is busy by then', async () => {
    const below = mount(UiDialog, {
      ...onPage,
      props: { title: 'Import', open: true },
      slots: { default: '<button>Go</button>' },
    });
    await settle();
    const go = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Go')!;
    go.focus();
    go.disabled = true;
    const question = mount(UiDialog, { ...onPage, props: { title: 'Overwrite?', open: true } });
    await settle();
    await question.setProps({ open: false });
    await settle();
    expect(document.activeElement?.closest('[role=dialog]')?.textContent).toContain('Import');
    below.unmount();
  });

  it('has the keyboard near where it was after a question whose button has gone with the answer', async () => {
    installFocusReturn(document);
    mount(UiDialog, {
      ...onPage,
      props: { title: 'Providers', open: true },
      slots: { default: '<button>First</button><button>Second</button><button>Third</button>' },
    });
    await settle();
    const [, second, third] = document.querySelectorAll<HTMLElement>('.ui-content button');
    second!.focus();
    third!.focus();
    const question = mount(UiDialog, { ...onPage, props: { title: 'Delete it?', open: true } });
    await settle();
    third!.remove();
    await question.setProps({ open: false });
    expect(focused()).toBe('Second');
  });

  it('closes what floats above the page, which would lie over it', async () => {
    const popover = mount(UiPopover, {
      ...onPage,
      props: { open: true, anchor: document.body, 'onUpdate:open': (open) => popover.setProps({ open }) },
      slots: { default: '<button>Unlink</button>' },
    });
    await settle();
    expect(document.querySelector('.ui-popup')).toBeTruthy();
    mount(UiDialog, { ...onPage, props: { title: 'Unlink?', open: true } });
    await settle();
    expect(popover.props('open')).toBe(false);
    expect(document.activeElement?.closest('[role=dialog]')?.textContent).toContain('Unlink?');
  });

  it('leaves his keys to somebody who writes, and takes none for an answer when he pauses', async () => {
    vi.useFakeTimers();
    installWritingWatch(document);
    const field = document.body.appendChild(document.createElement('textarea'));
    field.focus();
    // He has sent one message and begins the next.
    await press('Enter');
    await vi.advanceTimersByTimeAsync(1);
    mount(UiDialog, { ...onPage, props: { title: 'Trust it?', open: true }, slots: { default: '<input>' } });
    await vi.advanceTimersByTimeAsync(1_000);
    await press('b');
    await vi.advanceTimersByTimeAsync(1_000);
    expect(document.activeElement).toBe(field);
    await vi.advanceTimersByTimeAsync(1_000);
    expect(document.activeElement).toBe(document.querySelector('[role=dialog]'));
    vi.useRealTimers();
  });

  it('that closes under the hands of somebody who writes leaves the end of his words without effect', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    installWritingWatch(document);
    const heard: string[] = [];
    const composer = document.body.appendChild(document.createElement('textarea'));
    composer.addEventListener(
      'keydown',
      ({ key, shiftKey }) => key === 'Enter' && heard.push(shiftKey ? 'next line' : 'send'),
    );
    const answer = document.body.appendChild(document.createElement('input'));
    answer.focus();
    answer.value = 'Pumpk';
    await press('k');
    await vi.advanceTimersByTimeAsync(10_000);
    // As a browser does it.
    answer.blur();
    answer.remove();
    composer.focus();
    await press('i');
    await press('Enter', { shiftKey: true });
    for (const key of ['n', 'Enter']) await press(key);
    expect(heard).toEqual(['next line']);
    await press('Enter');
    expect(heard).toEqual(['next line', 'send']);
  });

  it('stays when a text of it is marked up to beyond its edge', async () => {
    const dialog = mount(UiDialog, {
      ...onPage,
      props: { title: 'Rename', open: true },
      slots: { default: '<input>' },
    });
    await settle();
    const ground = document.querySelector<HTMLElement>('.ui-scrim')!;
    const clickFrom = (element: Element): void => {
      element.dispatchEvent(new Event('pointerdown', { bubbles: true }));
      ground.click();
    };
    clickFrom(ground.querySelector('input')!);
    expect(dialog.emitted('update:open')).toBeUndefined();
    clickFrom(ground);
    expect(dialog.emitted('update:open')).toEqual([[false]]);
  });

  it('asks before a click beside it throws away what was filled in, and no longer when that is saved', async () => {
    const ask = vi.fn(async (_signal: AbortSignal) => false);
    setDiscardQuestion(ask);
    onTestFinished(() => setDiscardQuestion(async () => true));
    const slots = { default: '<textarea />' };
    const dialog = mount(UiDialog, { ...onPage, props: { title: 'New agent', open: true }, slots });
    await settle();
    const field = document.querySelector('textarea')!;
    field.value = 'Reads letters';
    field.dispatchEvent(new Event('input', { bubbles: true }));
    // While it saves it would stay open whatever the answer.
    await dialog.setProps({ locked: true });
    document.querySelector<HTMLElement>('.ui-scrim')!.click();
    expect(ask).not.toHaveBeenCalled();
    await dialog.setProps({ locked: false });
    document.querySelector<HTMLElement>('.ui-scrim')!.click();
    await settle();
    expect([ask.mock.calls.length, dialog.emitted('update:open')]).toEqual([1, undefined]);
    const [signal] = ask.mock.calls[0]!;
    expect(signal.aborted).toBe(false);
    await dialog.setProps({ open: false });
    expect(signal.aborted).toBe(true);
  });

  it('asks also before its page gives way to another one, unless it stays over that', async () => {
    setDiscardQuestion(async () => false);
    onTestFinished(() => setDiscardQuestion(async () => true));
    const open = async (provide: object): Promise<VueWrapper> => {
      const options = { ...onPage, props: { title: 'New agent', open: true }, slots: { default: '<textarea />' } };
      const dialog = mount(UiDialog, { ...options, global: { provide } });
      await settle();
      const field = document.querySelector('textarea')!;
      field.value = 'Reads letters';
      field.dispatchEvent(new Event('input', { bubbles: true }));
      return dialog;
    };
    const [channel, chat] = [{ components: { default: {} } }, { components: { default: {} } }];
    const settings = await open({});
    expect(await mayLeavePage([chat])).toBe(true);
    settings.unmount();
    const dialog = await open({ [matchedRouteKey as symbol]: shallowRef(channel) });
    expect(await mayLeavePage([{ ...channel }])).toBe(true);
    expect(await mayLeavePage([chat])).toBe(false);
    await dialog.setProps({ open: false });
    expect(await mayLeavePage([chat])).toBe(true);
  });

  it('that is locked closes only by its own buttons', async () => {
    const dialog = mount(UiDialog, { ...onPage, props: { title: 'Update', open: true, locked: true } });
    await settle();
    await press('Escape');
    document.querySelector<HTMLElement>('.ui-scrim')?.click();
    expect(dialog.emitted('update:open')).toBeUndefined();
  });
});

it('one tooltip serves the page and hides from a press until the pointer returns', async () => {
  vi.useFakeTimers();
  installTooltips(document);
  const button = mount(UiIconButton, { ...onPage, props: { icon: skinIconAssets.copySider, label: 'Copy' } });
  const tip = () => document.querySelector('[role=tooltip]')?.textContent;
  const point = (target: Element) => {
    target.dispatchEvent(new Event('pointerover', { bubbles: true }));
    vi.advanceTimersByTime(500);
  };
  point(button.get('svg').element);
  expect(tip()).toBe('Copy');
  await button.trigger('pointerdown');
  point(button.element);
  expect(tip()).toBeUndefined();
  point(document.body);
  point(button.element);
  expect(tip()).toBe('Copy');
  point(document.body);
  expect(tip()).toBeUndefined();
  vi.useRealTimers();
});

it('a tooltip tells what is cut, also below its last line or in a field, and not what can be read', () => {
  vi.useFakeTimers();
  installTooltips(document);
  const text = 'Guides a migration';
  const isTold = (element: HTMLElement, size: Partial<Record<'scrollWidth' | 'scrollHeight', number>>): boolean => {
    element.dataset.tip = text;
    for (const [name, value] of Object.entries({
      clientWidth: 90,
      scrollWidth: 90,
      clientHeight: 40,
      scrollHeight: 43,
      ...size,
    }))
      Object.defineProperty(element, name, { value });
    document.body.append(element);
    element.dispatchEvent(new Event('pointerover', { bubbles: true }));
    vi.advanceTimersByTime(500);
    return document.querySelector('[role=tooltip]') !== null;
  };
  const words = () => Object.assign(document.createElement('p'), { textContent: text });
  const field = () => Object.assign(document.createElement('input'), { value: text });
  expect([isTold(words(), { scrollHeight: 60 }), isTold(words(), {})]).toEqual([true, false]);
  expect([isTold(field(), { scrollWidth: 200 }), isTold(field(), {})]).toEqual([true, false]);
  vi.useRealTimers();
});

it('the second half of a double click does nothing to what the first has put in its place', () => {
  installDoubleClickGuard(document);
  const deleted = vi.fn();
  const [first, next] = ['first', 'next'].map((name) => {
    const button = document.body.appendChild(document.createElement('button'));
    button.addEventListener('click', () => deleted(name));
    return (detail: number) => button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
  });
  first!(1);
  next!(2);
  expect(deleted.mock.calls).toEqual([['first']]);
  next!(1);
  next!(2);
  expect(deleted).toHaveBeenCalledTimes(3);

  const press = (element: Element): boolean =>
    element.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true, detail: 2 }));
  expect([press(document.body), press(document.body.lastElementChild!)]).toEqual([false, true]);

  const field = document.body.appendChild(document.createElement('textarea'));
  const hold = (element: Element, repeat: boolean): boolean =>
    element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true, cancelable: true }));
  const button = document.querySelector('button')!;
  expect([hold(button, false), hold(button, true), hold(field, true)]).toEqual([true, false, false]);
  expect([hold(field, false), hold(field, true)]).toEqual([true, true]);
});

it('a pane keeps within its limits', async () => {
  const handle = mount(UiSplitHandle, { props: { label: 'Files', modelValue: 100, minimum: 90, reversed: true } });
  await handle.trigger('keydown', { key: 'ArrowRight' });
  await handle.trigger('keydown', { key: 'ArrowLeft' });
  expect(handle.emitted('update:modelValue')).toEqual([[90], [106]]);
});

it.each([
  ['below', { top: 100, left: 50 }, 'bottom-start', { left: 50, top: 124 }],
  ['above where there is no room below', { top: 550, left: 50 }, 'bottom-start', { left: 50, top: 446 }],
  ['flush with the end', { top: 100, left: 500 }, 'bottom-end', { left: 340, top: 124 }],
  ['inside the window', { top: 100, left: 780 }, 'bottom-start', { left: 592, top: 124 }],
  ['to the left where there is no room to the right', { top: 100, left: 700 }, 'right-start', { left: 496, top: 100 }],
] as const)('a popup lies %s', (_where, { top, left }, placement, expected) => {
  const anchor = { top, left, right: left + 40, bottom: top + 20 } as DOMRectReadOnly;
  const place = popupPosition(anchor, { width: 200, height: 100 }, placement, { width: 800, height: 600 });
  expect(place).toEqual(expected);
});

it('a part of the page takes the keyboard when nothing is left in it that had it before, and only then', () => {
  installFocusReturn(document);
  const main = document.body.appendChild(document.createElement('main'));
  for (const [time, place] of [
    ['once', main],
    ['again', main],
    ['after a dialog', document.body],
  ] as const) {
    main.innerHTML = '<button>Withdraw</button>';
    focusLastIn(place);
    expect(document.activeElement).toBe(main);
    expect(main.hasAttribute('tabindex'), time).toBe(true);
    main.querySelector('button')!.focus();
    expect(main.hasAttribute('tabindex')).toBe(false);
  }
});

it.each([
  ['window', '<button data-window-control="close"></button>'],
  ['dialog', '<div role="dialog"><button class="ui-icon-btn"></button></div>'],
  ['question', '<footer class="ui-actions"><button class="cancel"></button></footer>'],
])('nobody is sent back to the button that closes the %s', (_, html) => {
  installFocusReturn(document);
  document.body.innerHTML = html;
  const control = document.querySelector('button')!;
  control.focus();
  control.blur();
  focusLastIn(document.body);
  expect(document.activeElement).toBe(document.body);
});

it('whoever hides the list in which he is has the keyboard where he was before', async () => {
  installFocusReturn(document);
  document.body.innerHTML = '<textarea></textarea><aside><button>Close list</button></aside>';
  const [field, list, button] = ['textarea', 'aside', 'button'].map((name) =>
    document.querySelector<HTMLElement>(name)!,
  );
  field!.focus();
  button!.focus();
  list!.style.display = 'none';
  // As a browser does it.
  button!.blur();
  await vi.waitFor(() => expect(document.activeElement).toBe(field));
});

it('a button that has nothing left to do after its work leaves the keyboard to the control before it', async () => {
  installFocusReturn(document);
  const wrapper = mount(UiButton, { ...onPage, props: { busy: true } });
  const field = document.body.appendChild(document.createElement('input'));
  field.focus();
  focusOnceOn(wrapper.get('button').element);
  field.blur();
  await wrapper.setProps({ disabled: true });
  expect(document.activeElement).toBe(document.body);
  await wrapper.setProps({ busy: false });
  expect(document.activeElement).toBe(field);
});

it('a button gets the keyboard back when the page around it reads anew before it is switched on again', async () => {
  installFocusReturn(document);
  const page = document.body.appendChild(document.createElement('div'));
  page.setAttribute('aria-busy', 'true');
  const wrapper = mount(UiButton, { attachTo: page, props: { busy: true, disabled: true } });
  document.body.appendChild(document.createElement('input')).focus();
  focusOnceOn(wrapper.get('button').element);
  (document.activeElement as HTMLElement).blur();
  await wrapper.setProps({ busy: false });
  expect(document.activeElement).toBe(document.body);
  await wrapper.setProps({ disabled: false });
  expect(document.activeElement).toBe(wrapper.get('button').element);
});

describe('a list to search and choose from', () => {
  it('is walked while the keyboard stays in its text field', async () => {
    const chosen = vi.fn();
    const search = ref('');
    const names = ['harbor-api', 'harbor-web', 'notes'];
    const menu = mount(
      defineComponent(
        () => () =>
          h(
            UiSearchMenu,
            { label: 'Project', search: search.value, 'onUpdate:search': (text: string) => (search.value = text) },
            {
              trigger: (trigger: object) => h('button', trigger, 'Project'),
              default: () =>
                names
                  .filter((name) => name.includes(search.value))
                  .map((name) =>
                    h(
                      UiMenuItem,
                      { key: name, option: true, checked: name === 'notes', onSelect: () => chosen(name) },
                      () => name,
                    ),
                  ),
            },
          ),
      ),
      onPage,
    ).get('button');
    const meant = () =>
      document.getElementById(document.activeElement?.getAttribute('aria-activedescendant') ?? '')?.textContent?.trim();
    await menu.trigger('keydown', { key: 'ArrowDown' });
    await settle();
    expect(meant()).toBe('notes');
    const field = document.activeElement as HTMLInputElement;
    field.value = 'harbor';
    field.dispatchEvent(new Event('input'));
    await settle();
    expect(meant()).toBe('harbor-api');
    await press('ArrowUp');
    await press('Enter');
    expect([chosen.mock.calls, focused(), search.value]).toEqual([[['harbor-web']], 'Project', '']);
  });
});

it('several can be chosen, and all be taken back at once', async () => {
  const values = ref<readonly string[]>(['send']);
  const options = ['send', 'edit', 'claim'].map((value) => ({ value, label: value }));
  const select = mount(
    defineComponent(
      () => () =>
        h(UiSelectMany<string>, {
          label: 'Action',
          options,
          modelValue: values.value,
          'onUpdate:modelValue': (chosen: readonly string[]) => (values.value = chosen),
        }),
    ),
    onPage,
  );
  await select.get('.ui-input').trigger('click');
  const option = (index: number) => document.querySelectorAll<HTMLElement>('[role="option"]')[index]!;
  option(2).click();
  await settle();
  option(0).click();
  await settle();
  expect([values.value, option(2).getAttribute('aria-selected')]).toEqual([['claim'], 'true']);
  await select.get('.ui-icon-btn').trigger('click');
  expect(values.value).toEqual([]);
});

it.each([
  [1, 5, '1 2 3 4 5'],
  [1, 20, '1 2 3 4 5 … 20'],
  [4, 20, '1 2 3 4 5 … 20'],
  [5, 20, '1 … 4 5 6 … 20'],
  [17, 20, '1 … 16 17 18 19 20'],
  [20, 20, '1 … 16 17 18 19 20'],
])('on page %i of %i the pager offers %s', (page, pages, numbers) => {
  const pager = mount(UiPager, { props: { page, size: 10, total: pages * 10 - 3 } });
  expect(pager.text().replace(/\s+/g, ' ')).toBe(numbers.replaceAll(' ', ''));
});
