import type { ModelSettingsBridge } from '#shared-types/page-bridge.ts';
import { getOptionalPlatformAdapter, unsupportedModelSettingsBridge } from '#pages/platform/index.ts';

/** The host's catalog of models, and whether there is one at all. */
export function getModelSettingsBridge(): { readonly supported: boolean; readonly api: ModelSettingsBridge } {
  const api = getOptionalPlatformAdapter()?.modelSettings ?? unsupportedModelSettingsBridge;
  return { supported: api !== unsupportedModelSettingsBridge, api };
}
