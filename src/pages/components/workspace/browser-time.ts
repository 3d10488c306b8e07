/** As the web view writes times by itself, but like all pages without AM and PM. What names no time stays as it came. */
export function browserTime(time: string | null | undefined): string {
  if (!time) return '—';
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? time : date.toLocaleString(undefined, { hourCycle: 'h23' });
}
