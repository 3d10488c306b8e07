import type { RemoteAuthorization } from '#shared-types/local-cli-chat/remote-access.ts';
import { translate } from '#pages/messages/locale.ts';

const systems = ['iPhone', 'iPad', 'Android', 'Windows', 'macOS', 'Linux'];

export function deviceLabel({ browserName }: Pick<RemoteAuthorization, 'browserName'>): string {
  const name = browserName.trim();
  if (name === '' || name === 'Browser') return translate('remoteAccess.mobileDevice');
  if (name.includes(' · ') || systems.includes(name)) return name;
  return translate('remoteAccess.deviceApplication', { application: name });
}

export const isComputer = ({ browserName }: Pick<RemoteAuthorization, 'browserName'>): boolean =>
  /Windows|macOS|Linux/.test(browserName);

export function lastActivity(lastActiveAt: string, now: number, locale: string): string {
  const minutes = Math.max(0, Math.floor((now - Date.parse(lastActiveAt)) / 60_000));
  if (minutes < 1) return translate('remoteAccess.justNow');
  const ago = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' });
  if (minutes < 60) return ago.format(-minutes, 'minute');
  if (minutes < 1440) return ago.format(-Math.floor(minutes / 60), 'hour');
  return ago.format(-Math.floor(minutes / 1440), 'day');
}
