// @vitest-environment happy-dom
import { mount } from '@vue/test-utils';
import { expect, it } from 'vitest';
import { nextTick } from 'vue';
import UiSplitHandle from './UiSplitHandle.vue';

/**
 * Writes each emitted size back into the prop, as `v-model` in a parent would; without this a
 * second key press would start from 100 again.
 */
const mountHandle = () => {
  const handle = mount(UiSplitHandle, {
    props: {
      label: 'Files',
      modelValue: 100,
      'onUpdate:modelValue': (modelValue: number) => handle.setProps({ modelValue }),
    },
  });
  return handle;
};

it('settles for the size that a key has given', async () => {
  const handle = mountHandle();
  await handle.trigger('keydown', { key: 'ArrowRight' });
  await handle.trigger('keydown', { key: 'ArrowRight' });
  // A key press adds 16: 100 becomes 116, and the second press goes on from there to 132.
  expect(handle.emitted('settled')).toEqual([[116], [132]]);
});

it.each([
  ['keeps its size when it is let go', 'pointerup', 150, [[150]]],
  ['has its former size again when the drag is broken off', 'pointercancel', 100, undefined],
])('a pane %s', async (_, end, size, settled) => {
  const handle = mountHandle();
  // The events made here belong to no active pointer that could be captured, so capturing does
  // nothing.
  handle.element.setPointerCapture = () => {};
  const point = (type: string, clientX: number, button = 0) => {
    handle.element.dispatchEvent(new PointerEvent(type, { clientX, button, isPrimary: true }));
    return nextTick();
  };
  // A press with button 2 starts no drag, so the move to 300 counts for nothing. The drag from 10
  // to 60 then adds 50 to 100.
  await point('pointerdown', 10, 2);
  await point('pointermove', 300);
  await point('pointerdown', 10);
  await point('pointermove', 60);
  await point(end, 60);
  // After the end of the drag a further move changes nothing.
  await point('pointermove', 90);
  expect(handle.props('modelValue')).toBe(size);
  expect(handle.emitted('settled')).toEqual(settled);
});
