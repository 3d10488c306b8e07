import { type ClaudeFlagSettings, isTokenCount, modelVariables } from './claude-launch-settings.ts';
import { isTextList, type JsonObject, objectIn, textIn } from '../../../kit/json.ts';

/** What Claude Code answers about its settings: those it was given, and what it makes of them. */
export interface SettingsAnswer extends JsonObject {
  effective?: unknown;
  applied?: unknown;
}

/** From the least to the most. */
const EFFORT_LEVELS = ['low', 'medium', 'high', 'xhigh', 'max'];

/** Whether Claude Code runs with these settings. */
export function routeSettingsConfirmed(answer: SettingsAnswer, settings: ClaudeFlagSettings): boolean {
  const effective = objectIn(answer.effective);
  const applied = objectIn(answer.applied);
  const env = objectIn(effective.env);
  const { availableModels, model, effortLevel } = settings;
  return (
    Object.entries(settings.env).every(([name, value]) => env[name] === value) &&
    effective.model === model &&
    applied.model === model &&
    (!availableModels || includesAll(effective.availableModels, availableModels)) &&
    (effective.effortLevel == null || effective.effortLevel === effortLevel) &&
    isEffortFor(effortLevel, applied.effort)
  );
}

/** Claude Code adds a new list to the one that it was started with. */
const includesAll = (value: unknown, expected: readonly string[]): boolean =>
  isTextList(value) && expected.every((text) => value.includes(text));

/** Some models have no levels at all, others lack the highest and take the next one below. */
function isEffortFor(requested: string, applied: unknown): boolean {
  const level = EFFORT_LEVELS.findIndex((known) => known === applied);
  return applied == null || applied === requested || (level !== -1 && level < EFFORT_LEVELS.indexOf(requested));
}

/** The settings with the model and effort that the user has chosen inside Claude Code. */
export function adoptConfirmedRouteSettings(settings: ClaudeFlagSettings, answer: SettingsAnswer): ClaudeFlagSettings {
  const effective = objectIn(answer.effective);
  const applied = objectIn(answer.applied);
  const model = textIn(applied.model) ?? textIn(effective.model) ?? settings.model;
  const effortLevel = textIn(applied.effort) ?? textIn(effective.effortLevel) ?? settings.effortLevel;
  const env = { ...settings.env, ...modelVariables(model), CLAUDE_CODE_EFFORT_LEVEL: effortLevel };
  return { ...settings, model, effortLevel, env };
}

/** The context window that Claude Code works with, if it tells one. */
export function effectiveMaxContextTokens({ effective }: SettingsAnswer): number | undefined {
  const text = textIn(objectIn(objectIn(effective).env).CLAUDE_CODE_MAX_CONTEXT_TOKENS);
  if (!text || !/^\d+$/.test(text)) return undefined;
  return isTokenCount(Number(text)) ? Number(text) : undefined;
}

/** A message that makes Claude Code change its model or effort by itself. */
export const isModelOrEffortCommand = (text: string): boolean =>
  /^\s*\/(?:model|effort)(?:\s|$)|<command-name>\/(?:model|effort)<\/command-name>/.test(text);

/** The same settings, but the user may change the effort: Claude Code refuses to while the variable names one. */
export const withFreeEffort = (settings: ClaudeFlagSettings): ClaudeFlagSettings => ({
  ...settings,
  env: { ...settings.env, CLAUDE_CODE_EFFORT_LEVEL: '' },
});
