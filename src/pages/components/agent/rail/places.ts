import { glyphs, skinIconAssets } from '#pages/assets/icons/index.ts';
import { getConnectorsBridge, getLocalCliChatBridge } from '#pages/platform/index.ts';

/** The places of the workbench on this computer. */
const localPlaces = [
  { path: '/local-cli-chat', label: 'sidebar.localCliChat', icon: glyphs.squareTerminal },
  { path: '/local-cli-skills', label: 'sidebar.localCliSkills', icon: skinIconAssets.infoTools },
  { path: '/plugins', label: 'sidebar.plugins', icon: skinIconAssets.integrationPlug },
] as const;

/** The places of the workspace, which the desktop reaches by its account menus. */
export const cloudPlaces = [
  { path: '/workspace/guide', label: 'sidebar.guide', icon: glyphs.sparkles },
  { path: '/workspace/channels', label: 'sidebar.channels', icon: glyphs.messageSquare },
  { path: '/workspace/devices', label: 'sidebar.devices', icon: glyphs.laptop },
] as const;

/** Only the account menus lead there. */
export const subscriptionPlace = {
  path: '/workspace/subscription',
  label: 'subscription.title',
  icon: glyphs.creditCard,
} as const;

export const hasLocalPlaces = (): boolean => getLocalCliChatBridge().supported;

export function railPlaces(
  isSignedIn: boolean,
): readonly ((typeof localPlaces)[number] | (typeof cloudPlaces)[number])[] {
  if (!hasLocalPlaces()) return cloudPlaces;
  if (!isSignedIn) return [];
  return getConnectorsBridge().supported ? localPlaces : localPlaces.filter(({ path }) => path !== '/plugins');
}

/** Every page of the workspace that is no place of its own belongs to the guide. */
export const placeOf = (path: string): string =>
  [...localPlaces, ...cloudPlaces].find((place) => path.startsWith(place.path))?.path ?? '/workspace/guide';
