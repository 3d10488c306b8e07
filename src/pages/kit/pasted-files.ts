/** A spreadsheet puts a picture of the cells beside their text: then the text is what somebody has copied. */
export function pastedFiles(clipboard: DataTransfer | null): File[] {
  const files = [...(clipboard?.files ?? [])];
  const isWritten = (type: string): boolean => clipboard!.getData(type).trim() !== '';
  if (files.length === 0 || !isWritten('text/plain') || !isWritten('text/html')) return files;
  // A copied picture comes with HTML too, which only shows it.
  const page = new DOMParser().parseFromString(clipboard!.getData('text/html'), 'text/html');
  return page.body.textContent.trim() === '' ? files : [];
}
