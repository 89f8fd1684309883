import { publicDrafts } from '../../main/compose/drafts/stored-draft.ts';
import { isOutOfReach } from '../../main/compose/shared/shared-draft-error.ts';
import { createComposeActions } from '../../page/compose/compose-actions.ts';
import { createComposeDraft } from '../../page/compose/compose-draft.ts';
import { ComposeSession } from '../../page/compose/compose-session.ts';
import { toLocalDateTimeInput } from '../../page/kit/local-date-time.ts';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { ScheduledMailView } from '../../shared/compose/scheduled-mail.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { WritingComputer } from './writing-computer.ts';

/** What the person wants of one letter, and what became of it. */
type Letter = {
  number: number;
  version: number;
  /** The texts of which one may leave now. None: the letter must stay. */
  wished: Set<string>;
  left: number;
  /** The computers that it was written on. */
  writers: Set<WritingComputer>;
  /** The person has done with it: it left, was deleted, or they were told that it may have left. */
  isSettled: boolean;
  /** The program has said that it was sent or deleted: no draft of it may be left. */
  isGone: boolean;
  /** It was deleted on one computer, or went to another mailbox there: its files are gone for the others. */
  isTaken: boolean;
  /** The letter that it was copied from, with its files. */
  original?: Letter;
  isScheduled: boolean;
  /** The person could not learn whether it was taken back, and leaves it alone. */
  isUnclear: boolean;
  /** The draft whose sending or scheduling was cut off: no other version of the letter is sent instead. */
  draftId?: string;
  /** The program has once said that it keeps it. */
  isSaved: boolean;
  /** The text that was saved last; several where the program has not said whether it is. */
  saved: Set<string>;
};

/** How one press of a button ended, as far as the person can tell. */
type End = 'done' | 'failed' | 'unknown' | 'perhaps' | 'killed';
type Composer = {
  letter: Letter;
  session: ComposeSession;
  actions: ReturnType<typeof createComposeActions>;
  press(button: () => Promise<void>): Promise<End>;
  /** What the program said when the composer closed. */
  notice: string;
};

/** What the window of a computer shows. */
type Screen = {
  drafts: PublicDraft[];
  schedule: readonly ScheduledMailView[];
  sharedIds: readonly string[];
  composer?: Composer;
};

/** What is in a file tells its name, so whoever gets it knows that it is the right one. Photos are large. */
export const contentOf = (filename: string) =>
  `Содержание: ${filename}`.padEnd(filename.startsWith('фото') ? 1_000_000 : 0, '.');
const namesOf = (files: readonly { filename: string }[]) => files.map(({ filename }) => filename).join(', ');

const textOf = ({ number, version }: Letter) => `Письмо ${number}, версия ${version}`;

/**
 * A person who writes on several computers, remembers what they wished on any of them, and notes every letter that left
 * against that. `scheduledThere` are the texts that the service is going to send.
 */
export function createPerson(scheduledThere: () => string[]) {
  const letters: Letter[] = [];
  const screens = new Map<WritingComputer, Screen>();
  const faults: string[] = [];
  const log: string[] = [];
  /** The files that belong to each text. */
  const files = new Map<string, string>();
  const note = (text: string) => log.push(text);

  const letterOf = (text: string) => letters[Number(/^Письмо (\d+)/.exec(text)?.[1] ?? -1)];
  const screenOf = (computer: WritingComputer) => {
    const screen = screens.get(computer) ?? { drafts: [], schedule: [], sharedIds: [] };
    screens.set(computer, screen);
    return screen;
  };

  function restart(computer: WritingComputer): void {
    screens.delete(computer);
    computer.restart();
  }

  /** Answers undefined when the program ended meanwhile. */
  async function use<Result>(
    computer: WritingComputer,
    work: () => Promise<Result>,
  ): Promise<Result | undefined> {
    const { death } = computer.program();
    const result = await Promise.race([work().then((value) => ({ value })), death.then(() => undefined)]);
    if (result) return result.value;
    note(`${computer.name}: the program was killed`);
    restart(computer);
    return undefined;
  }

  function openComposer(computer: WritingComputer, accountId: string, letter: Letter, draft?: PublicDraft) {
    const screen = screenOf(computer);
    let failure: unknown;
    let isFinished = false;
    const { operations } = computer.program();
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
        sharesDrafts: (id) => screen.sharedIds.includes(id),
      },
    );
    const end = (notice = '') => {
      isFinished = true;
      composer.notice = notice;
      delete screen.composer;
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
      const isAlive = await use(computer, async () => {
        await button();
        return true;
      });
      const { sharedState, error } = session.get();
      const code = errorCode(failure);
      if (!isAlive) return 'killed';
      if (isFinished || !(failure || sharedState || error)) return 'done';
      note(`  ${sharedState ?? ''} ${error} ${code ?? ''}`);
      const isUnknown =
        sharedState === 'deliveryUnknown' ||
        sharedState === 'sending' ||
        code === 'mail_delivery_unconfirmed';
      if (sharedState) delete screen.composer;
      if (isUnknown) return 'unknown';
      return isOutOfReach(failure) ? 'perhaps' : 'failed';
    };
    const composer: Composer = { letter, session, actions, press, notice: '' };
    screen.composer = composer;
  }

  /** One computer may still have its own copy to send, or have sent it, whatever becomes of the one that others see. */
  async function staysScheduled(letter: Letter): Promise<boolean> {
    if (letter.left > 0 || scheduledThere().some((text) => letterOf(text) === letter)) return true;
    const profiles = await Promise.all([...letter.writers].map(({ profile }) => profile.load()));
    return profiles.some(({ scheduledMail = [] }) =>
      scheduledMail.some(
        ({ status, subject, cloudTransfer }) =>
          status !== 'sent' && !cloudTransfer && letterOf(subject) === letter,
      ),
    );
  }

  function beginLetter(): Letter {
    const letter: Letter = {
      number: letters.length,
      version: 0,
      wished: new Set(),
      left: 0,
      writers: new Set(),
      isSettled: false,
      isGone: false,
      isTaken: false,
      saved: new Set(),
      isScheduled: false,
      isUnclear: false,
      isSaved: false,
    };
    letters.push(letter);
    return letter;
  }

  /** What another device has written over becomes a letter of its own, without the files that the program says are gone. */
  async function saveCopy(computer: WritingComputer, composer: Composer): Promise<void> {
    const { session, actions, press } = composer;
    const letter = beginLetter();
    letter.original = composer.letter;
    letter.version = 1;
    letter.writers.add(computer);
    const text = textOf(letter);
    session.edit({ subject: `Письмо ${letter.number}`, text });
    const end = await press(actions.saveCopy);
    const [, gone = ''] = composer.notice.split('Прикрепите заново: ');
    const missing = gone.split(', ');
    const left = session.get().draft.attachments.filter(({ filename }) => {
      const index = missing.indexOf(filename);
      if (index >= 0) missing.splice(index, 1);
      return index < 0;
    });
    files.set(text, namesOf(left));
    note(`${computer.name} saves the copy "${text}" with ${files.get(text)}: ${end} ${composer.notice}`);
    letter.isSaved = end === 'done';
    letter.saved.add(text);
  }

  /** Answers undefined when the program ended meanwhile. */
  async function type({ letter, session, actions, press }: Composer, choice: number) {
    letter.version += 1;
    const text = textOf(letter);
    const { shared, isSaved, draft } = session.get();
    const isSenderFixed = isSaved && (shared || session.isShared());
    if (choice % 5 === 3 && !isSenderFixed) {
      session.edit({ accountId: draft.accountId === 'own' ? 'anna' : 'own' });
      letter.isTaken = true;
    }
    session.edit({ to: 'boris@example.org', subject: `Письмо ${letter.number}`, text });
    if (choice % 4 === 1 && (await press(actions.attachFiles)) === 'killed') return undefined;
    const [first] = session.get().draft.attachments;
    if (choice % 4 === 2 && first) actions.removeAttachment(first.id);
    files.set(text, namesOf(session.get().draft.attachments));
    return text;
  }

  return {
    letters,
    faults,
    log,
    note,
    restart,
    isWriting: (computer: WritingComputer) => screenOf(computer).composer !== undefined,

    /** A letter has reached a mail server. */
    receive(text: string, from: string, attached: readonly { filename: string; content: string }[]): void {
      note(`${from}: "${text}" left with ${namesOf(attached)}`);
      const isWhole = attached.every(({ filename, content }) => content === contentOf(filename));
      if (!isWhole || namesOf(attached) !== files.get(text)) {
        faults.push(`"${text}" left with ${namesOf(attached)} instead of ${files.get(text)}`);
      }
      const letter = letterOf(text);
      if (!letter) return void faults.push(`an unknown letter left: ${text}`);
      letter.left += 1;
      if (letter.left > 1) faults.push(`"${text}" left once more`);
      else if (letter.wished.size === 0) faults.push(`"${text}" left without a wish`);
      else if (!letter.wished.has(text)) faults.push(`"${text}" left in place of ${[...letter.wished]}`);
    },

    async look(computer: WritingComputer): Promise<void> {
      const screen = screenOf(computer);
      await use(computer, async () => {
        const { state, operations } = computer.program();
        const shared = await state();
        const schedule = await operations.listScheduledMail();
        const scheduled = new Set(
          schedule
            .filter(({ shared, status }) => !shared || status === 'pending' || status === 'sending')
            .map(({ draftId }) => draftId),
        );
        const drafts = [...shared.drafts, ...publicDrafts(await computer.profile.load())];
        screen.drafts = drafts.filter(({ id, sharedScheduled }) => !sharedScheduled && !scheduled.has(id));
        screen.schedule = schedule;
        screen.sharedIds = shared.ids;
      }).catch((error: unknown) => note(`  ${error}`));
      const shown = screen.drafts.map(({ text, shared }) => `${text}${shared ? ' (shared)' : ''}`);
      note(
        `${computer.name} sees ${shown.join('; ')} | ${screen.schedule.map(({ subject, status }) => `${subject} ${status}`)}`,
      );
    },

    /** Begins a letter, or opens one of the list. */
    open(computer: WritingComputer, choice: number): void {
      const screen = screenOf(computer);
      if (screen.composer) return;
      const draft = screen.drafts[choice % (screen.drafts.length + 2)];
      const known = draft && letterOf(draft.text);
      if (known?.isGone) return;
      if (known) {
        note(`${computer.name} opens "${draft.text}"`);
        openComposer(computer, draft.accountId, known, draft);
        return;
      }
      openComposer(computer, choice % 3 === 0 ? 'own' : 'anna', beginLetter());
    },

    async press(
      computer: WritingComputer,
      button: 'save' | 'close' | 'send' | 'schedule' | 'delete',
      choice: number,
    ) {
      const { composer } = screenOf(computer);
      if (!composer) return;
      const { letter, session, actions, press } = composer;
      const before = letter.wished;
      letter.writers.add(computer);
      if (button === 'save' || button === 'close') {
        if (session.get().sharedState || letter.isGone) return void delete screenOf(computer).composer;
        const text = await type(composer, choice);
        if (!text) return;
        note(`${computer.name} ${button}s "${text}" with ${files.get(text)}`);
        const end = await press(() =>
          button === 'save'
            ? session.run('save', async () => void (await session.save()))
            : actions.saveDraft(),
        );
        letter.isSaved ||= end === 'done';
        if (end === 'done') letter.isScheduled &&= await staysScheduled(letter);
        letter.saved = new Set([...(end === 'done' ? [] : letter.saved), text]);
        note(`  ${end}`);
        if (session.get().sharedState === 'conflict') await saveCopy(computer, composer);
        return;
      }
      if (button === 'delete') {
        note(`${computer.name} deletes letter ${letter.number}`);
        const end = await press(actions.deleteDraft);
        letter.isSaved = false;
        letter.isTaken ||= end !== 'failed';
        note(`  ${end}`);
        if (end === 'done' && !letter.isScheduled) {
          letter.isSettled = true;
          // Nobody knows whether a schedule whose answer was lost is there.
          if (letter.draftId === undefined) letter.wished = new Set();
          letter.isGone = true;
        }
        if (end === 'done') letter.isScheduled &&= await staysScheduled(letter);
        else letter.isUnclear ||= end !== 'failed';
        return;
      }
      const isElsewhere = letter.draftId !== undefined && letter.draftId !== session.id;
      if (
        isElsewhere ||
        letter.isSettled ||
        letter.isScheduled ||
        letter.isUnclear ||
        session.get().sharedState
      ) {
        return void delete screenOf(computer).composer;
      }
      const text = await type(composer, choice);
      if (!text) return;
      letter.wished = new Set([...before, text]);
      letter.saved.add(text);
      const sendAt = toLocalDateTimeInput(new Date(Date.now() + (choice * 10 + 2) * 60_000));
      note(
        `${computer.name} ${button}s "${text}" with ${files.get(text)} ${button === 'schedule' ? sendAt : ''}`,
      );
      const end = await press(button === 'send' ? actions.send : () => actions.schedule(sendAt, true));
      note(`  ${end}`);
      if (end === 'failed') letter.wished = before;
      if (end === 'killed' || end === 'perhaps') letter.draftId = session.id;
      if (end === 'unknown') letter.isSettled = true;
      if (end !== 'done') return;
      if (button === 'schedule') letter.isScheduled = true;
      else {
        letter.isSettled = true;
        letter.isGone = true;
        if (letter.left === 0) faults.push(`"${text}" was called sent`);
      }
    },

    /** What must be true once every computer has reached everything again, and time has passed. */
    async judge(computers: readonly WritingComputer[]): Promise<void> {
      const profiles = await Promise.all(computers.map(({ profile }) => profile.load()));
      const recovered = profiles.flatMap(({ draftRecovery = [] }) => draftRecovery.map(({ text }) => text));
      const shown = computers.flatMap((computer) => screenOf(computer).drafts.map(({ text }) => text));
      const inTrouble = computers.flatMap((computer) =>
        screenOf(computer).schedule.filter(({ status }) => status === 'attention' || status === 'rejected'),
      );
      for (const letter of letters) {
        const { number, left, isScheduled, isGone, saved } = letter;
        if (letter.isUnclear) continue;
        const isMarked = inTrouble.some(({ subject }) => letterOf(subject) === letter);
        const isShown = shown.some((text) => letterOf(text) === letter);
        if (isScheduled && left === 0 && !isMarked)
          faults.push(`letter ${number} was scheduled and never left`);
        // What was written on elsewhere at the same time stays as a letter of its own.
        if (isGone && isShown && letter.writers.size < 2) faults.push(`letter ${number} came back`);
        if (isGone || left > 0 || isMarked || isScheduled || !letter.isSaved) continue;
        if (!isShown) faults.push(`letter ${number} is lost`);
        else if (![...shown, ...recovered].some((text) => saved.has(text)))
          faults.push(`"${[...saved]}" is lost`);
      }
      for (const computer of computers) {
        for (const { text, shared, attachments } of screenOf(computer).drafts) {
          if (namesOf(attachments) !== files.get(text)) {
            faults.push(`"${text}" has ${namesOf(attachments)} instead of ${files.get(text)}`);
          }
          const missing = attachments.filter(
            ({ id, isLost }) => !(isLost || shared || computer.files.has(id)),
          );
          if (missing.length > 0) faults.push(`"${text}" has lost ${namesOf(missing)} without a word`);
          const lost = attachments.filter(({ isLost }) => isLost);
          const letter = letterOf(text);
          const isTaken = [letter, letter?.original].some((one) => one && (one.isTaken || one.left > 0));
          if (lost.length > 0 && !isTaken) {
            faults.push(`"${text}" has lost ${namesOf(lost)}`);
          }
        }
      }
    },

    async takeBack(computer: WritingComputer, choice: number): Promise<void> {
      const { schedule } = screenOf(computer);
      const waiting = schedule.filter(
        ({ status, transferPending }) => (status === 'pending' || status === 'attention') && !transferPending,
      );
      const row = waiting[choice % (waiting.length || 1)];
      const letter = row && letterOf(row.subject);
      if (!letter) return;
      note(`${computer.name} takes back letter ${letter.number}`);
      const { draftId, scheduleRevision, operationId, revision = 0 } = row;
      let isRefused = false;
      const isDone = await use(computer, async () => {
        const { cancelScheduledMail } = computer.program().operations;
        await cancelScheduledMail(
          operationId === undefined
            ? draftId
            : { draftId, operationId, revision, ...(scheduleRevision && { scheduleRevision }) },
        );
        return true;
      }).catch((error: unknown) => {
        note(`  ${error}`);
        isRefused = !isOutOfReach(error);
      });
      if (!isDone) {
        letter.isUnclear ||= !isRefused;
        return;
      }
      note('  done');
      letter.isScheduled = await staysScheduled(letter);
      if (!letter.isScheduled) letter.wished = new Set();
      if (letter.left > 0 && row.status === 'pending')
        faults.push(`letter ${letter.number} was called taken back`);
    },
  };
}
