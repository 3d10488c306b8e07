/** The local chat as a page sees it: `window.varlune.localCliChat`. */
import type { MethodsOf, PayloadOf } from '../catalogue.ts';
import type { SkillReplacementTarget } from '../skills.ts';
import type { VoidResult } from './errors.ts';
import type { LocalCliChatChannels } from './operations.ts';
import type { AuthenticationState, SessionRef } from './session.ts';

type Methods = MethodsOf<LocalCliChatChannels>;

/** Operations whose argument or answer the bridge changes on the way. */
interface Adapted {
  /** Binds the page to the sign-in; before it, every other operation answers "authentication_required". */
  initializeAuthenticationState(state: AuthenticationState): Promise<VoidResult>;
  syncAuthenticationState(state: AuthenticationState): Promise<VoidResult>;
  /** Without a draft and a session the files are for the session on screen. */
  registerInputFiles(input: {
    operationId: string;
    draftId?: string;
    session?: SessionRef;
    files: readonly File[];
    /** For each of the files that is a copy of the browser's, where its original lies. */
    originals?: readonly string[];
  }): ReturnType<Methods['registerInputFiles']>;
  inspectFolderImport(request?: { replacement?: SkillReplacementTarget }): ReturnType<Methods['inspectFolderImport']>;
  /** Without a file the host lets the user pick one. */
  inspectArchiveImport(request?: {
    replacement?: SkillReplacementTarget;
    archiveFile?: File;
  }): ReturnType<Methods['inspectArchiveImport']>;
}

/** Each answers the action that ends the subscription. One made without a sign-in, or under an earlier one, is silent. */
export interface LocalCliChatSubscriptions {
  subscribeEvents: Subscribe<'event'>;
  subscribeUnreadChanges: Subscribe<'unreadChanged'>;
  subscribeNavigationTargets: Subscribe<'navigationTarget'>;
}
type Subscribe<Name extends keyof LocalCliChatChannels> = (
  listener: (payload: PayloadOf<LocalCliChatChannels[Name]>) => void,
) => () => void;

export interface LocalCliChatBridge extends Omit<Methods, keyof Adapted>, Adapted, LocalCliChatSubscriptions {}
