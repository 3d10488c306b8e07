/** The views beside a conversation; each is loaded when it is first shown. */
import { defineAsyncComponent } from 'vue';

export const FileWorkbench = defineAsyncComponent(
  () => import('#pages/components/agent/workbench/LocalCliFileWorkbench.vue'),
);
export const SessionActions = defineAsyncComponent(
  () => import('#pages/components/agent/session-detail/LocalCliSessionActions.vue'),
);
export const SessionDetailPanel = defineAsyncComponent(
  () => import('#pages/components/agent/session-detail/LocalCliSessionDetailPanel.vue'),
);
export const SessionSummaryPopover = defineAsyncComponent(
  () => import('#pages/components/agent/session-detail/LocalCliSessionSummaryPopover.vue'),
);
