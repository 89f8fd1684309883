import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { AccountGroup } from '../../shared/accounts/account-group.ts';
import { appendRecipients, type RecipientTarget } from '../contacts/recipients.ts';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { browserPage } from '../kit/process/page-signals.ts';
import type { DialogRequests } from '../workspace/dialog-requests.ts';
import { createComposeActions } from './compose-actions.ts';
import { createComposeDraft } from './compose-draft.ts';
import { ComposeSession } from './compose-session.ts';
import { createLetterBody } from './letter-body.ts';
import { createDraftSignature } from './signature/draft-signature.ts';
import { createSourceAttachments } from './source-attachments.ts';

type Dependencies = {
  accounts: () => readonly PublicMailAccount[];
  groups: () => readonly AccountGroup[];
  isSignedIn: () => boolean;
  initialAccountId: string | undefined;
  onClose: () => void;
  onSaved: (notice?: string) => void;
  /** Called when the composer was closed from outside, with the saving of what was written. */
  onLeft: (saving: Promise<unknown>) => void;
};

/** Creates the session, the signature, the text and the actions behind one composer. */
export function createComposer({ draft, action }: DialogRequests['compose'], dependencies: Dependencies) {
  const { accounts, groups, isSignedIn, initialAccountId, onClose, onSaved, onLeft } = dependencies;
  const { now, after } = browserPage;
  const bridge = requireDesktopBridge;
  const session = new ComposeSession(createComposeDraft(accounts(), initialAccountId, draft, action), draft, {
    now,
    after,
    bridge,
    isSignedIn,
    sharesDrafts: (accountId) => accounts().some(({ id, sharedDrafts }) => id === accountId && sharedDrafts),
  });
  const isForward = action?.mode === 'forward';
  const sources = isForward ? createSourceAttachments(action.message, session) : undefined;
  const signature = createDraftSignature(session, {
    load: () => bridge().getSignatureSettings(),
    accounts,
    groups,
  });

  const actions = createComposeActions(session, {
    bridge,
    accounts,
    confirm: confirmStep,
    now,
    sources,
    onClose,
    onSaved,
  });

  return {
    session,
    sources,
    signature,
    body: createLetterBody(session, now),
    actions,

    /** Adds recipients and returns how many were new. Adds none while an action runs or the letter is locked. */
    addRecipients(target: RecipientTarget, addresses: readonly string[]): number {
      const { draft: letter, running, sharedState } = session.get();
      if (running || sharedState) return 0;
      const { added, value } = appendRecipients(letter, target, addresses);
      if (added > 0) session.edit({ [target]: value });
      return added;
    },

    /** Runs while the composer is on the screen. */
    start(): () => void {
      /** The ticked attachments of a forwarded letter belong to what is to be saved. */
      const lacksFiles = () => session.isTouched() && sources?.hasChoice() === true;
      let hasAskedForFiles = false;
      const keepWindow = (event: BeforeUnloadEvent) => {
        if (lacksFiles() && !hasAskedForFiles) {
          // Without a connection this fails, and the window can be closed at the next attempt.
          hasAskedForFiles = true;
          void actions.attachChosen();
        }
        if (session.holdsWindow()) event.preventDefault();
      };
      window.addEventListener('beforeunload', keepWindow);
      void signature.loadSettings();
      return () => {
        window.removeEventListener('beforeunload', keepWindow);
        const isIncomplete = lacksFiles();
        if (!session.leave()) return;
        onLeft(isIncomplete && sources ? sources.attach() : session.settled());
      };
    },
  };
}

export type Composer = ReturnType<typeof createComposer>;
