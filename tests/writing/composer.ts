/*
 * Drives the page's compose session and actions without a window, so that a test can press buttons
 * as a person would. Four operations that save, send, schedule or delete are wrapped to remember
 * their last error before passing it on. The session and the actions share this wrapped bridge.
 * `press` then combines that error, the session's state and the closing notice into one result.
 */
import { isOutOfReach } from '../../main/compose/shared-drafts/shared-draft-error.ts';
import { createComposeActions } from '../../page/compose/compose-actions.ts';
import { createComposeDraft } from '../../page/compose/compose-draft.ts';
import { ComposeSession } from '../../page/compose/compose-session.ts';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { Computer } from './computer.ts';
import type { Version } from './version.ts';

/** The result of pressing a button, as far as the person can tell. */
type End = 'done' | 'failed' | 'perhaps' | 'it may have left' | 'killed';
export type Composer = {
  session: ComposeSession;
  actions: ReturnType<typeof createComposeActions>;
  /** The text in the composer. */
  version: Version | undefined;
  /** True if the program has said that the letter may already have been sent. */
  wasTold: boolean;
  /** True if the person wants the letter sent even if it may already have been. */
  isSure: boolean;
  press(button: () => Promise<void>): Promise<{ end: End; said: string }>;
};

type Dependencies = {
  accountId: string;
  draft: PublicDraft | undefined;
  version: Version | undefined;
  operations: ReturnType<Computer['program']>['operations'];
  sharesDrafts: (accountId: string) => boolean;
  isSignedIn: () => boolean;
  /** Returns false if the program was killed meanwhile. */
  use: (work: () => Promise<void>) => Promise<boolean>;
  onClose: () => void;
};

/** The page's composer without its window. */
export function createComposer(dependencies: Dependencies): Composer {
  const { accountId, draft, version, operations, sharesDrafts, isSignedIn, use, onClose } = dependencies;
  let failure: unknown;
  let notice: string | undefined;
  let isDeclined = false;
  // Rethrows after noting the error, so the session and the actions still handle the failure as
  // usual, while `press` can see it even if they swallow it.
  const keepFailure =
    <Args extends unknown[], Result>(call: (...args: Args) => Promise<Result>) =>
    async (...args: Args) => {
      try {
        return await call(...args);
      } catch (error) {
        failure = error;
        throw error;
      }
    };
  const bridge = {
    ...operations,
    saveDraft: keepFailure(operations.saveDraft),
    sendMessage: keepFailure(operations.sendMessage),
    scheduleDraft: keepFailure(operations.scheduleDraft),
    deleteDraft: keepFailure(operations.deleteDraft),
  };
  // `after` ignores the work it is given and returns an empty cancel function, so nothing the
  // session schedules through it runs by itself. `Date.now` still gives the current time.
  const session = new ComposeSession(
    createComposeDraft([{ id: accountId } as PublicMailAccount], accountId, draft),
    draft,
    { now: Date.now, after: () => () => {}, bridge: () => bridge as never, isSignedIn, sharesDrafts },
  );
  // Closing without a text still sets an empty string, because `press` takes any notice other than
  // undefined as proof that the composer closed.
  const end = (text = '') => {
    notice = text;
    onClose();
  };
  const actions = createComposeActions(session, {
    bridge: () => bridge as never,
    accounts: () => [],
    // Agrees to every question except one about doing it once more, which needs `isSure`.
    // `composer` is declared further down, which is fine as long as no question comes before it
    // exists.
    async confirm(question) {
      isDeclined = question.includes('ещё раз') && !composer.isSure;
      return !isDeclined;
    },
    now: Date.now,
    sources: undefined,
    onClose: end,
    onSaved: end,
  });
  const composer: Composer = {
    session,
    actions,
    version,
    wasTold: false,
    isSure: false,
    // Resets the failure and the refusal of the previous press, so presses must not overlap.
    async press(button) {
      failure = undefined;
      isDeclined = false;
      if (!(await use(button))) return { end: 'killed', said: '' };
      const { sharedState, error } = session.get();
      // Checked before the failures: a press that closed the composer is done, even if a call
      // failed on the way.
      if (notice !== undefined) return { end: 'done', said: notice };
      if (isDeclined) return { end: 'it may have left', said: 'and shall not leave again' };
      if (!(failure || sharedState || error)) return { end: 'done', said: '' };
      const code = errorCode(failure);
      const said = [sharedState, error, code].filter(Boolean).join(' ');
      // Doubt about delivery outranks an ordinary failure. For example, a failure with the code
      // `mail_delivery_unconfirmed` ends as 'it may have left', even if the service was also out
      // of reach.
      const mayHaveLeft =
        sharedState === 'deliveryUnknown' ||
        sharedState === 'sending' ||
        code === 'mail_delivery_unconfirmed';
      if (mayHaveLeft) return { end: 'it may have left', said };
      return { end: isOutOfReach(failure) ? 'perhaps' : 'failed', said };
    },
  };
  return composer;
}
