/** The pages for those who look after the agents speak Chinese only. */

export const changingText = 'Agent 状态变更中，暂不能执行该操作';

/**
 * Keyed by the reason that the service gives; one that is not listed gets the general text below.
 */
const runtimeToolsReasons: Readonly<Record<string, string>> = {
  offline: 'Daemon 当前离线，无法读取运行时工具',
  timeout: '读取运行时工具超时',
  unsupported: '当前运行环境暂不支持读取运行时工具',
  not_alive: 'Agent 未运行，无法读取运行时工具',
  archived: 'Agent 已归档',
  error: '读取运行时工具失败',
};
/**
 * The same reasons as for the runtime tools, so a new one needs a text in both tables.
 */
const memoryFilesReasons: Readonly<Record<string, string>> = {
  offline: 'Daemon 当前离线，无法读取记忆文件',
  timeout: '读取记忆文件超时',
  unsupported: '当前运行环境暂不支持读取记忆文件',
  not_alive: 'Agent 未运行，无法读取记忆文件',
  archived: 'Agent 已归档',
  error: '读取记忆文件失败',
};

/**
 * A missing reason is treated like an unknown one.
 */
export const runtimeToolsUnavailableText = (reason: string | null | undefined): string =>
  runtimeToolsReasons[reason ?? ''] ?? '运行时信息不可用';
export const memoryFilesUnavailableText = (reason: string | null | undefined): string =>
  memoryFilesReasons[reason ?? ''] ?? '记忆文件不可用';
