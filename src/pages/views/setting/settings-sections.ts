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

const views = import.meta.glob<Component>('../**/*View.vue', { import: 'default' });

/** Its content is loaded when it is first shown. */
const section = (view: string, description: Omit<SettingsSection, 'content'>): SettingsSection[] =>
  Object.entries(views)
    .filter(([path]) => path.endsWith(`/${view}.vue`))
    .map(([, load]) => ({ ...description, content: defineAsyncComponent(load) }));

const { userSide, modal, settingSide, shieldCheck, about } = skinIconAssets;

const sections = [
  ...section('ProfileEditView', {
    key: 'account',
    group: 'settingsDialog.accountGroup',
    label: 'settingsDialog.account',
    icon: userSide,
  }),
  ...section('ModelProvidersView', {
    key: 'model-providers',
    group: 'settingsDialog.featureGroup',
    label: 'settingsDialog.modelProviders',
    icon: modal,
  }),
  ...section('SettingsView', {
    key: 'settings',
    group: 'settingsDialog.systemGroup',
    label: 'settingsDialog.general',
    icon: settingSide,
  }),
  ...section('RemoteAccessSettingsView', { key: 'remote-access', label: 'remoteAccess.title', icon: shieldCheck }),
  ...section('AboutView', { key: 'about', label: 'settingsDialog.aboutUs', icon: about }),
];

export const settingsSections = (): readonly SettingsSection[] =>
  getOptionalPlatformAdapter()?.getPlatform() === 'desktop'
    ? sections
    : sections.filter(({ key }) => key !== 'remote-access');

/** The section that a key asks for; the first one for a key that there is not. */
export function findSettingsSection(
  available: readonly SettingsSection[],
  requested: string,
): SettingsSection | undefined {
  const key = requested === 'devices' ? 'about' : requested;
  return available.find((one) => one.key === key) ?? available[0];
}
