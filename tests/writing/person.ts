import { publicDrafts } from '../../main/compose/drafts/stored-draft.ts';
import { isOutOfReach } from '../../main/compose/shared/shared-draft-error.ts';
import { toLocalDateTimeInput } from '../../page/kit/local-date-time.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { ScheduledMailView } from '../../shared/compose/scheduled-mail.ts';
import { type Composer, createComposer } from './composer.ts';
import { judgeLetters } from './judge-letters.ts';
import { contentOf, type Letter, letterIn, namesOf, newLetter, textOf } from './letter.ts';
import type { WritingComputer } from './writing-computer.ts';

/** What the window of a computer shows. */
type Screen = {
  drafts: PublicDraft[];
  schedule: readonly ScheduledMailView[];
  sharedIds: readonly string[];
  composer?: Composer;
};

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

  const letterOf = (text: string) => letterIn(letters, text);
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
    screen.composer = createComposer({
      letter,
      accountId,
      draft,
      operations: computer.program().operations,
      sharesDrafts: (id) => screen.sharedIds.includes(id),
      use: (work) => use(computer, work),
      note,
      onClose: () => delete screen.composer,
    });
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
    const letter = newLetter(letters.length);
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

  async function saveLetter(
    computer: WritingComputer,
    composer: Composer,
    button: 'save' | 'close',
    choice: number,
  ): Promise<void> {
    const { letter, session, actions, press } = composer;
    if (session.get().sharedState || letter.isGone) return void delete screenOf(computer).composer;
    const text = await type(composer, choice);
    if (!text) return;
    note(`${computer.name} ${button}s "${text}" with ${files.get(text)}`);
    const save = () => session.run('save', async () => void (await session.save()));
    const end = await press(button === 'save' ? save : actions.saveDraft);
    note(`  ${end}`);
    if (end === 'done') {
      letter.isSaved = true;
      letter.isScheduled &&= await staysScheduled(letter);
      letter.saved.clear();
    }
    letter.saved.add(text);
    if (session.get().sharedState === 'conflict') await saveCopy(computer, composer);
  }

  async function deleteLetter(
    computer: WritingComputer,
    { letter, actions, press }: Composer,
  ): Promise<void> {
    note(`${computer.name} deletes letter ${letter.number}`);
    const end = await press(actions.deleteDraft);
    note(`  ${end}`);
    letter.isSaved = false;
    if (end === 'failed') return;
    letter.isTaken = true;
    if (end !== 'done') letter.isUnclear = true;
    else if (letter.isScheduled) letter.isScheduled = await staysScheduled(letter);
    else {
      letter.isSettled = true;
      letter.isGone = true;
      // Nobody knows whether a schedule whose answer was lost is there.
      if (letter.draftId === undefined) letter.wished = new Set();
    }
  }

  async function sendLetter(
    computer: WritingComputer,
    composer: Composer,
    button: 'send' | 'schedule',
    choice: number,
  ): Promise<void> {
    const { letter, session, actions, press } = composer;
    const isElsewhere = letter.draftId !== undefined && letter.draftId !== session.id;
    const isLeftAlone = letter.isSettled || letter.isScheduled || letter.isUnclear;
    if (isElsewhere || isLeftAlone || session.get().sharedState) {
      return void delete screenOf(computer).composer;
    }
    const text = await type(composer, choice);
    if (!text) return;
    const before = letter.wished;
    letter.wished = new Set([...before, text]);
    letter.saved.add(text);
    const sendAt = toLocalDateTimeInput(new Date(Date.now() + (choice * 10 + 2) * 60_000));
    const time = button === 'schedule' ? sendAt : '';
    note(`${computer.name} ${button}s "${text}" with ${files.get(text)} ${time}`);
    const end = await press(button === 'send' ? actions.send : () => actions.schedule(sendAt, true));
    note(`  ${end}`);
    if (end === 'failed') letter.wished = before;
    if (end === 'killed' || end === 'perhaps') letter.draftId = session.id;
    if (end === 'unknown') letter.isSettled = true;
    if (end !== 'done') return;
    if (button === 'schedule') {
      letter.isScheduled = true;
      return;
    }
    letter.isSettled = true;
    letter.isGone = true;
    if (letter.left === 0) faults.push(`"${text}" was called sent`);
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
    ): Promise<void> {
      const { composer } = screenOf(computer);
      if (!composer) return;
      composer.letter.writers.add(computer);
      if (button === 'delete') await deleteLetter(computer, composer);
      else if (button === 'save' || button === 'close') await saveLetter(computer, composer, button, choice);
      else await sendLetter(computer, composer, button, choice);
    },

    /** Notes what isn't as it must be once every computer has reached everything again, and time has passed. */
    async judge(computers: readonly WritingComputer[]): Promise<void> {
      const screens = computers.map((computer) => ({ computer, ...screenOf(computer) }));
      faults.push(...(await judgeLetters({ letters, files, screens })));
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
