/*
 * Lists the settings sections in the order in which they are shown and picks one of them by key.
 * The list is built once, when the module loads, while the code of a view is imported when its
 * component is first rendered. Callers take the list from settingsSections and hand it to
 * findSettingsSection, so a key is looked up among the sections that this platform offers.
 */
import { defineAsyncComponent, type Component } from 'vue';
import { skinIconAssets, type SkinIconAsset } from '#pages/assets/icons/index.ts';
import type { MessageKey } from '#pages/messages/locale.ts';
import { getOptionalPlatformAdapter } from '#pages/platform/index.ts';

export interface SettingsSection {
  readonly key: string;
  /** Stands above the section and those that follow it. */
  readonly group?: MessageKey;
  readonly label: MessageKey;
  readonly icon: SkinIconAsset;
  readonly content: Component;
}

const { userSide, modal, settingSide, shieldCheck, about } = skinIconAssets;

/** The content of each is loaded when it is first shown. */
const sections: readonly SettingsSection[] = [
  {
    key: 'account',
    group: 'settingsDialog.accountGroup',
    label: 'settingsDialog.account',
    icon: userSide,
    content: defineAsyncComponent(() => import('#pages/views/profile/ProfileEditView.vue')),
  },
  {
    key: 'model-providers',
    group: 'settingsDialog.featureGroup',
    label: 'settingsDialog.modelProviders',
    icon: modal,
    content: defineAsyncComponent(() => import('./ModelProvidersView.vue')),
  },
  {
    key: 'settings',
    group: 'settingsDialog.systemGroup',
    label: 'settingsDialog.general',
    icon: settingSide,
    content: defineAsyncComponent(() => import('./SettingsView.vue')),
  },
  {
    key: 'remote-access',
    label: 'remoteAccess.title',
    icon: shieldCheck,
    content: defineAsyncComponent(() => import('./RemoteAccessSettingsView.vue')),
  },
  {
    key: 'about',
    label: 'settingsDialog.aboutUs',
    icon: about,
    content: defineAsyncComponent(() => import('./AboutView.vue')),
  },
];

/**
 * The platform is asked at every call. Without an adapter the answer is undefined, which counts as
 * not desktop, so 'remote-access' is left out there too.
 */
export const settingsSections = (): readonly SettingsSection[] =>
  getOptionalPlatformAdapter()?.getPlatform() === 'desktop'
    ? sections
    : sections.filter(({ key }) => key !== 'remote-access');

/** The section that a key asks for; the first one for a key that there is not. */
export function findSettingsSection(
  available: readonly SettingsSection[],
  requested: string,
): SettingsSection | undefined {
  // 'devices' has no section of its own and leads to 'about'. With an empty list the fallback is
  // undefined, hence the return type.
  const key = requested === 'devices' ? 'about' : requested;
  return available.find((one) => one.key === key) ?? available[0];
}
