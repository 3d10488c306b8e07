/** As the web view writes times by itself. What names no time stays as it came. */
export function browserTime(time: string | null | undefined): string {
  if (!time) return '—';
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? time : date.toLocaleString();
}
