/** The address of a file on this computer. */
export function localFileUrl(path: string | undefined): string | undefined {
  if (!path) return undefined;
  if (/^file:\/\//i.test(path)) return path;
  const unified = path.replaceAll('\\', '/');
  // What has a meaning in addresses may be in any name.
  const encoded = encodeURI(unified).replaceAll('#', '%23').replaceAll('?', '%3F');
  return `file://${/^\/?[a-z]:\//i.test(unified) || !unified.startsWith('/') ? '/' : ''}${encoded}`;
}
