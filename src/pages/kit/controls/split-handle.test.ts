// @vitest-environment happy-dom
import { mount } from '@vue/test-utils';
import { expect, it } from 'vitest';
import { nextTick } from 'vue';
import UiSplitHandle from './UiSplitHandle.vue';

it.each([
  ['keeps its size when it is let go', 'pointerup', 150, [[150]]],
  ['has its former size again when the drag is broken off', 'pointercancel', 100, undefined],
])('a pane %s', async (_, end, size, settled) => {
  const handle = mount(UiSplitHandle, {
    props: {
      label: 'Files',
      modelValue: 100,
      'onUpdate:modelValue': (modelValue: number) => handle.setProps({ modelValue }),
    },
  });
  handle.element.setPointerCapture = () => {};
  const point = (type: string, clientX: number, button = 0) => {
    handle.element.dispatchEvent(new PointerEvent(type, { clientX, button, isPrimary: true }));
    return nextTick();
  };
  await point('pointerdown', 10, 2);
  await point('pointermove', 300);
  await point('pointerdown', 10);
  await point('pointermove', 60);
  await point(end, 60);
  await point('pointermove', 90);
  expect(handle.props('modelValue')).toBe(size);
  expect(handle.emitted('settled')).toEqual(settled);
});
