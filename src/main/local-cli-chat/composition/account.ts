import type { CredentialContext } from '../authentication/index.ts';
import type { LocalCliChatHost } from '../LocalCliChatHost.ts';

/** Who is signed in right now. Asked anew each time, as a wait may outlast a sign-in. */
export interface CurrentAccount {
  context(): CredentialContext | undefined;
  id(): string | undefined;
  /** Fails with "authentication_required" when nobody is signed in. */
  requiredId(): string;
}

export function currentAccountOf(host: Pick<LocalCliChatHost, 'currentAccountContext'>): CurrentAccount {
  const context = () => host.currentAccountContext();
  const id = () => context()?.accountId;
  return {
    context,
    id,
    requiredId() {
      const accountId = id();
      if (accountId === undefined) throw new Error('authentication_required');
      return accountId;
    },
  };
}
