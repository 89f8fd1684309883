import { publicDrafts } from '../../main/compose/drafts/stored-draft.ts';
import type { ProfileDocument } from '../../main/profile/profile-document.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { ScheduledMailView } from '../../shared/compose/scheduled-mail.ts';
import { type Composer, createComposer } from './composer.ts';
import type { Computer, Mailbox } from './computer.ts';
import type { QuickTime } from './quick-time.ts';
import { isSameLetter, type Version } from './version.ts';

/** The state shown in a computer's window. */
export type Screen = {
  drafts: readonly PublicDraft[];
  schedule: readonly ScheduledMailView[];
  sharedIds: readonly string[];
  isSignedIn: boolean;
  /** True if the window says that the shared drafts can't be opened now. */
  lacksKey: boolean;
  composer?: Composer | undefined;
};

/** Returns the profiles of all people who use the computer, including those set aside while another one is signed in. */
export const owners = (profile?: ProfileDocument) =>
  profile ? [profile, ...Object.values(profile.savedSyncProfiles ?? {})] : [];

/** The windows of all computers, as the person last saw them. */
export function createScreens(time: QuickTime, versions: readonly Version[], note: (text: string) => void) {
  const screens = new Map<Computer, Screen>();

  function of(computer: Computer): Screen {
    const screen = screens.get(computer) ?? {
      drafts: [],
      schedule: [],
      sharedIds: [],
      isSignedIn: true,
      lacksKey: false,
    };
    screens.set(computer, screen);
    return screen;
  }

  function restart(computer: Computer): void {
    screens.delete(computer);
    computer.restart();
  }

  /** Waits for the program. Returns false if it was killed meanwhile. */
  async function use(computer: Computer, work: () => Promise<unknown>): Promise<boolean> {
    const { death } = computer.program();
    const end = Promise.race([work().then(() => true), death.then(() => false)]);
    if (await time.until(end)) return true;
    note('  the program was killed');
    restart(computer);
    return false;
  }

  async function look(computer: Computer): Promise<void> {
    const screen = of(computer);
    await use(computer, async () => {
      const { state, operations } = computer.program();
      const shared = await state();
      const schedule = await operations.listScheduledMail();
      const profile = await computer.profile.load();
      const waiting = schedule.filter(
        ({ shared, status }) => !shared || status === 'pending' || status === 'sending',
      );
      const scheduled = new Set(waiting.map(({ draftId }) => draftId));
      const drafts = [...shared.drafts, ...publicDrafts(profile)];
      screen.drafts = drafts.filter(({ id, sharedScheduled }) => !sharedScheduled && !scheduled.has(id));
      screen.schedule = schedule;
      screen.sharedIds = shared.ids;
      screen.isSignedIn = Boolean(profile.sync?.token);
      screen.lacksKey = profile.sync?.dataKeyUnavailable === true;
    }).catch((error: unknown) => note(`  ${error}`));
    for (const { text } of screen.drafts.filter(({ shared }) => shared)) {
      versions.find((version) => version.text === text)?.sharedOn.add(computer.name);
    }
    noteParted([...screen.drafts.map(({ text }) => text), ...screen.schedule.map(({ subject }) => subject)]);
    const drafts = screen.drafts.map(({ text, shared }) => `"${text}"${shared ? ' (shared)' : ''}`);
    const rows = screen.schedule.map(({ subject, status, note = '' }) => `"${subject}" ${status} ${note}`);
    note(`  ${computer.name} shows ${[...drafts, ...rows].join(', ') || 'nothing'}`);
  }

  /** If a list shows two texts of a letter side by side, they are two letters, and the person may send both. */
  function noteParted(texts: readonly string[]): void {
    const shown = versions.filter(({ text }) => texts.includes(text));
    for (const version of shown) {
      version.isParted ||= shown.some((other) => other !== version && isSameLetter(version, other));
    }
  }

  /** Opens the newest displayed text of the letter, or a new one after it was sent or deleted. */
  async function open(
    computer: Computer,
    letter: number,
    mailbox: Mailbox = 'S',
  ): Promise<Composer | undefined> {
    const { composer } = of(computer);
    if (composer?.version?.letter === letter) return composer;
    if (composer) await look(computer);
    // The program, and with it its window, may have been restarted meanwhile.
    const screen = of(computer);
    const version = versions.findLast(
      ({ letter: one, text }) => one === letter && screen.drafts.some((draft) => draft.text === text),
    );
    const last = versions.findLast((one) => one.letter === letter);
    const isElsewhere = !version && last && !last.isGone && !last.isDropped;
    if (isElsewhere) return undefined;
    const draft = screen.drafts.find(({ text }) => text === version?.text);
    screen.composer = createComposer({
      accountId: draft?.accountId ?? mailbox,
      draft,
      version,
      operations: computer.program().operations,
      sharesDrafts: (id) => screen.sharedIds.includes(id),
      isSignedIn: () => screen.isSignedIn,
      use: (work) => use(computer, work),
      onClose: () => delete screen.composer,
    });
    return screen.composer;
  }

  return {
    of,
    restart,
    use,
    look,
    open,
    /** Returns whether any computer has shown the text as a shared draft. */
    isOnService: ({ text }: Version) =>
      [...screens.values()].some(({ drafts }) => drafts.some((draft) => draft.text === text && draft.shared)),
    forget: (computer: Computer) => void screens.delete(computer),
    /** Returns whether this computer has scheduled the letter locally. */
    async keepsSchedule(name: string, { text }: Version): Promise<boolean> {
      const computer = [...screens.keys()].find((one) => one.name === name);
      return owners(await computer?.profile.load()).some(({ scheduledMail }) =>
        scheduledMail?.some(({ subject }) => subject === text),
      );
    },
  };
}
