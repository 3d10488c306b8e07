/*
 * Checks the fallback of the secret operations: with no key ring, text is encrypted and read back
 * within one start, but not by the next.
 */
import { expect, test } from 'vitest';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { SecretBox } from './kit/secret-box.ts';
import { createSecretOperations } from './secret-operations.ts';

test('without a key ring a secret lasts as long as the program', async () => {
  const desktop = new FakeDesktop();
  desktop.hasSecrets = false;
  const start = () => createSecretOperations(new SecretBox(desktop.secrets));
  const program = start();
  const sealed = await program.encrypt('tökens', undefined as never);
  expect(JSON.stringify(sealed)).not.toContain('kens');
  const text = sealed.status === 'completed' ? sealed.text : '';
  expect(await program.decrypt(text, undefined as never)).toEqual({ status: 'completed', text: 'tökens' });
  // Each start draws its own random key, so the second one cannot authenticate what the first has
  // encrypted.
  expect(await start().decrypt(text, undefined as never)).toEqual({ status: 'failed' });
});
