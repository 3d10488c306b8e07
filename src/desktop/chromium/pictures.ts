import type { Session } from './pipe.ts';

/**
 * Draws a picture with the page's own decoders, and puts it on the clipboard if wished. False when the bytes are none.
 * Everything happens out of the page's reach, and takes as long as a busy computer needs for a large picture.
 */
export async function drawPicture(page: Session, bytes: Uint8Array, purpose: 'only draw' | 'copy'): Promise<boolean> {
  const { frameTree } = await page.sendPatiently('Page.getFrameTree');
  const { executionContextId } = await page.sendPatiently('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
    worldName: 'pictures',
  });
  const isCopied = purpose === 'copy';
  // The clipboard belongs to the window in front.
  if (isCopied) await page.sendPatiently('Emulation.setFocusEmulationEnabled', { enabled: true });
  try {
    const { result, exceptionDetails } = await page.sendPatiently('Runtime.callFunctionOn', {
      functionDeclaration: String(drawInPage),
      arguments: [{ value: Buffer.from(bytes).toString('base64') }, { value: isCopied }],
      executionContextId,
      awaitPromise: true,
      userGesture: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value === true;
  } finally {
    if (isCopied) await page.sendPatiently('Emulation.setFocusEmulationEnabled', { enabled: false });
  }
}

async function drawInPage(base64: string, isCopied: boolean): Promise<boolean> {
  const characters = atob(base64);
  // Far faster than `from` with a function.
  const bytes = new Uint8Array(characters.length);
  for (let index = 0; index < characters.length; index++) bytes[index] = characters.charCodeAt(index);
  const picture = await createImageBitmap(new Blob([bytes])).catch(() => undefined);
  if (!picture) return false;
  if (!isCopied) return true;
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d')!.drawImage(picture, 0, 0);
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
  return true;
}
