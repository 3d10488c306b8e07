import { expect, test, vi } from 'vitest';

vi.mock('#dev/kit/stand-in-server.ts', () => import('./line.ts'));
vi.mock('@microsoft/signalr', async (original) => (await import('./line.ts')).overLine(await original()));

test('a page shows at rest what one that is opened anew shows, whatever was missed, lost or changed elsewhere', async () => {
  const { createDocument, fetchOverLine } = await import('./line.ts');
  vi.stubGlobal('fetch', fetchOverLine);
  vi.stubGlobal('document', createDocument());
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const { findFailure } = await import('./world.ts');
  expect(await findFailure(1, Number(process.env.COUNT ?? 12))).toBeUndefined();
});
