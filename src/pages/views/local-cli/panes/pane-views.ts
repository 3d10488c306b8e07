/** The views beside a conversation, by the names of their files; each is loaded when it is first shown. */
import { defineAsyncComponent, type Component } from 'vue';

const files = import.meta.glob<Component>(
  '../../../components/agent/**/LocalCli{FileWorkbench,SessionActions,SessionDetailPanel,SessionSummaryPopover}.vue',
  { import: 'default' },
);

function viewNamed(name: string): Component | undefined {
  const path = Object.keys(files).find((file) => file.endsWith(`/${name}.vue`));
  return path === undefined ? undefined : defineAsyncComponent(files[path]!);
}

export const fileWorkbench = viewNamed('LocalCliFileWorkbench');
export const sessionActions = viewNamed('LocalCliSessionActions');
export const sessionDetailPanel = viewNamed('LocalCliSessionDetailPanel');
export const sessionSummaryPopover = viewNamed('LocalCliSessionSummaryPopover');
