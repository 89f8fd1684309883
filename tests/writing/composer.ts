import { isOutOfReach } from '../../main/compose/shared/shared-draft-error.ts';
import { createComposeActions } from '../../page/compose/compose-actions.ts';
import { createComposeDraft } from '../../page/compose/compose-draft.ts';
import { ComposeSession } from '../../page/compose/compose-session.ts';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { Letter } from './letter.ts';
import type { WritingComputer } from './writing-computer.ts';

/** How one press of a button ended, as far as the person can tell. */
type End = 'done' | 'failed' | 'unknown' | 'perhaps' | 'killed';
export type Composer = {
  letter: Letter;
  session: ComposeSession;
  actions: ReturnType<typeof createComposeActions>;
  press(button: () => Promise<void>): Promise<End>;
  /** What the program said when the composer closed. */
  notice: string;
};

type Dependencies = {
  letter: Letter;
  accountId: string;
  draft: PublicDraft | undefined;
  operations: ReturnType<WritingComputer['program']>['operations'];
  sharesDrafts: (accountId: string) => boolean;
  /** Answers undefined when the program ended meanwhile. */
  use: (work: () => Promise<true>) => Promise<true | undefined>;
  note: (text: string) => void;
  onClose: () => void;
};

/** The composer of the page, without its window. */
export function createComposer(dependencies: Dependencies): Composer {
  const { letter, accountId, draft, operations, sharesDrafts, use, note, onClose } = dependencies;
  let failure: unknown;
  let isFinished = false;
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
  const session = new ComposeSession(
    createComposeDraft([{ id: accountId } as PublicMailAccount], accountId, draft),
    draft,
    {
      now: Date.now,
      after: () => () => {},
      bridge: () => bridge as never,
      isSignedIn: () => true,
      sharesDrafts,
    },
  );
  const end = (notice = '') => {
    isFinished = true;
    composer.notice = notice;
    onClose();
  };
  const actions = createComposeActions(session, {
    bridge: () => bridge as never,
    accounts: () => [],
    // Whoever is told that a letter may have left doesn't send it again.
    confirm: async (question) => !question.includes('ещё раз'),
    now: Date.now,
    sources: undefined,
    onClose: end,
    onSaved: end,
  });
  const press = async (button: () => Promise<void>): Promise<End> => {
    failure = undefined;
    const isAlive = await use(async () => {
      await button();
      return true;
    });
    const { sharedState, error } = session.get();
    const code = errorCode(failure);
    if (!isAlive) return 'killed';
    if (isFinished || !(failure || sharedState || error)) return 'done';
    note(`  ${sharedState ?? ''} ${error} ${code ?? ''}`);
    const isUnknown =
      sharedState === 'deliveryUnknown' || sharedState === 'sending' || code === 'mail_delivery_unconfirmed';
    if (sharedState) onClose();
    if (isUnknown) return 'unknown';
    return isOutOfReach(failure) ? 'perhaps' : 'failed';
  };
  const composer: Composer = { letter, session, actions, press, notice: '' };
  return composer;
}
