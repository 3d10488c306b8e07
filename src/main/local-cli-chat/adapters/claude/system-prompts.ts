/**
 * Holds the standing instructions that are appended to the system prompts and joins them with
 * blank lines between. The main agent gets all three texts, subagents get two.
 */
const PRODUCT_REGISTRATION =
  'After creating or materially updating each user-facing final file outside the current working directory, call mcp__varlune_products__register_product with its absolute path before your final response. This applies regardless of which tool created it. Never register working-directory files, input files, directories, or temporary/intermediate files.';

/**
 * Asks, in Chinese, for short progress notes in the user's language: before the first tool call
 * and at key progress or a change of direction.
 */
const PROGRESS_NARRATION =
  '执行需要调用工具的任务时，请使用与用户相同的语言，通过普通回复文本向用户简短说明进展：首次调用工具前说明准备做什么；后续在取得关键进展或执行方向变化时适量更新。';

const SUBAGENT_RESULTS =
  "If the final response to the current user request depends on a subagent's result, you must invoke the Agent with run_in_background set to false, wait for the result, and then provide one consolidated response. Use run_in_background set to true only when the task's result is not needed for the current final response.";

/** Added to what Claude Code tells its main agent, and its subagents. */
export const claudeSystemPromptAppend = [PRODUCT_REGISTRATION, PROGRESS_NARRATION, SUBAGENT_RESULTS].join('\n\n');
/**
 * Without the registration text, so subagents are not told here to register files.
 */
export const claudeSubagentSystemPromptAppend = [PROGRESS_NARRATION, SUBAGENT_RESULTS].join('\n\n');
