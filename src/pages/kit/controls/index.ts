export {
  isBehindModal,
  isTopmostModal,
  mayLeavePage,
  onceModalsClose,
  setDiscardQuestion,
  useModal,
  type Modal,
} from './modal.ts';
export type { PopupAnchor } from './popup-position.ts';
export { useListKeys } from './list-keys.ts';
export { installDoubleClickGuard } from './double-click.ts';
export { focusLastIn, installFocusReturn } from './focus-return.ts';
export { installFocusRing } from './focus-ring.ts';
export { installTooltips } from './tooltips.ts';
export { installWritingWatch } from './writing.ts';
export { default as UiButton } from './UiButton.vue';
export { default as UiCheckbox } from './UiCheckbox.vue';
export { default as UiClearable } from './UiClearable.vue';
export { default as UiDialog } from './UiDialog.vue';
export { default as UiField } from './UiField.vue';
export { default as UiIconButton } from './UiIconButton.vue';
export { default as UiInput } from './UiInput.vue';
export { default as UiMenu } from './UiMenu.vue';
export { default as UiMenuItem } from './UiMenuItem.vue';
export { default as UiNotice } from './UiNotice.vue';
export { default as UiPager } from './UiPager.vue';
export { default as UiPopover } from './UiPopover.vue';
export { default as UiProgress } from './UiProgress.vue';
export { default as UiRadioGroup } from './UiRadioGroup.vue';
export { default as UiReturnToEnd } from './UiReturnToEnd.vue';
export { default as UiSearchMenu } from './UiSearchMenu.vue';
export { default as UiSegments } from './UiSegments.vue';
export { default as UiSelect } from './UiSelect.vue';
export { default as UiSelectMany } from './UiSelectMany.vue';
export { default as UiSkeleton } from './UiSkeleton.vue';
export { default as UiSpinner } from './UiSpinner.vue';
export { default as UiSplitHandle } from './UiSplitHandle.vue';
export { default as UiSwitch } from './UiSwitch.vue';
export { default as UiTabs } from './UiTabs.vue';
export { default as UiTextarea } from './UiTextarea.vue';
export { default as UiWorking } from './UiWorking.vue';
