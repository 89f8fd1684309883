import { isUntouched } from '../../main/compose/drafts/stored-draft.ts';
import { isOutOfReach } from '../../main/compose/shared-drafts/shared-draft-error.ts';
import type { ProfileDocument } from '../../main/profile/profile-document.ts';
import { toLocalDateTimeInput } from '../../page/kit/controls/local-date-time.ts';
import type { Composer } from './composer.ts';
import type { Backup, Computer, Mailbox } from './computer.ts';
import type { ArrivedLetter } from './mail-servers.ts';
import type { QuickTime } from './quick-time.ts';
import { createScreens, owners } from './screens.ts';
import { contentOf, isSameLetter, newVersion, sinceParted, type Version, withEarlier } from './version.ts';

const AHEAD_MS = 30 * 60_000;

/**
 * A person who writes letters on several computers. Knows the typed texts and the wanted actions, and records
 * everything the program does against them.
 */
export function createPerson(time: QuickTime) {
  const versions: Version[] = [];
  const faults: string[] = [];
  const log: string[] = [];
  const note = (text: string) => void log.push(text);
  const screens = createScreens(time, versions, note);
  /** The computers on which the person has pressed "send" or "schedule" and still waits. */
  const pressing = new Set<string>();

  const sum = (version: Version, count: 'left' | 'consents') =>
    versions
      .filter((other) => isSameLetter(version, other, sinceParted))
      .reduce((total, other) => total + other[count], 0);

  /** Returns whether there is a composer that isn't locked. */
  function writable(composer: Composer | undefined): composer is Composer {
    return composer !== undefined && composer.session.get().sharedState === undefined;
  }

  function changeSender({ session }: Composer, accountId: Mailbox): void {
    const { shared, isSaved } = session.get();
    // The page doesn't allow another sender then.
    const isFixed = isSaved && (shared || session.isShared());
    if (!isFixed) session.edit({ accountId });
  }

  async function save({ session, actions, press }: Composer, version: Version): Promise<void> {
    let { end, said } = await press(() => session.run('save', async () => void (await session.save())));
    if (session.get().sharedState === 'conflict') {
      note(`  ${said}, so it saves a copy`);
      ({ end, said } = await press(actions.saveCopy));
      // From now on this is a separate letter.
      if (end !== 'failed') version.before = undefined;
    }
    note(`  ${end} ${said}`);
    version.isKept = end === 'done';
  }

  /** If another computer has changed the letter before this text was sent, the changed text stays as a separate letter. */
  function partFromNewer(version: Version, { session }: Composer): void {
    const hasConflict = session.get().sharedState === 'conflict';
    for (const other of versions) {
      other.isParted ||= other.before === version && (hasConflict || screens.isOnService(other));
    }
  }

  return {
    versions,
    faults,
    log,
    note,
    screens,

    /** Called when a letter has reached a mail server. */
    receive({ text, from, files, isAnswered }: ArrivedLetter): void {
      note(`  "${text}" has left from ${from}`);
      const version = versions.find((one) => one.text === text);
      if (!version) return void faults.push(`an unknown letter left: ${text}`);
      version.left += 1;
      // After restoring the profile folder, the program can't recognise a letter as sent if it left from another
      // mailbox or without a copy in the Sent folder.
      const restored = withEarlier(version).find(({ isRestored }) => isRestored);
      if (restored && (restored.from !== from || restored.isUnfiled)) version.consents += 1;
      version.from = from;
      version.isUnfiled ||= !isAnswered;
      if (version.wishes.size === 0) faults.push(`"${text}" left without a wish`);
      if (sum(version, 'left') > 1 + sum(version, 'consents')) faults.push(`"${text}" left once more`);
      const isWhole = files.every(({ filename, content }) => content === contentOf(filename));
      if (!isWhole || String(files.map(({ filename }) => filename)) !== String(version.files)) {
        faults.push(`"${text}" left without its files`);
      }
    },

    /** Returns the sent letters that are still drafts on the computer where they were typed. */
    leftAndShown: (computer: Computer) =>
      versions.filter(
        (version) =>
          version.computer === computer.name &&
          sum(version, 'left') > 0 &&
          screens.of(computer).drafts.some(({ text }) => text === version.text),
      ),

    /** Replaces the displayed text by a new one and saves it. */
    async write(
      computer: Computer,
      letter: number,
      mailbox?: Mailbox,
      files?: 'more' | 'none',
    ): Promise<void> {
      const composer = await screens.open(computer, letter, mailbox);
      if (!writable(composer)) return;
      const { session, actions, press } = composer;
      const number = versions.filter((one) => one.letter === letter).length + 1;
      const version = newVersion({ letter, computer: computer.name, before: composer.version }, number);
      versions.push(version);
      composer.version = version;
      if (mailbox) changeSender(composer, mailbox);
      session.edit({ to: 'boris@example.org', subject: version.text, text: version.text });
      if (files === 'more' && (await press(actions.attachFiles)).end === 'killed') return;
      if (files === 'none')
        for (const { id } of session.get().draft.attachments) actions.removeAttachment(id);
      version.files = session.get().draft.attachments.map(({ filename }) => filename);
      note(`  types "${version.text}" in ${session.get().draft.accountId}`);
      await save(composer, version);
    },

    async close(computer: Computer): Promise<void> {
      const { composer } = screens.of(computer);
      if (!composer) return;
      const { end, said } = await composer.press(composer.actions.close);
      note(`  ${end} ${said}`);
      delete screens.of(computer).composer;
    },

    async send(computer: Computer, letter: number, mailbox?: Mailbox, isSure = false): Promise<void> {
      const composer = await screens.open(computer, letter);
      const { version } = composer ?? {};
      if (!writable(composer) || !version) return;
      if (mailbox) changeSender(composer, mailbox);
      const isFirst = !version.wishes.has(computer.name);
      version.wishes.add(computer.name);
      // Signed out or without the key, a computer can't learn which letters others have sent, nor remove what they list.
      const { isSignedIn, lacksKey } = screens.of(computer);
      if (!isSignedIn || lacksKey) version.consents += 1;
      pressing.add(computer.name);
      let { end, said } = await composer.press(composer.actions.send);
      if (isSure && end === 'it may have left' && writable(composer)) {
        note(`  ${end} ${said}, and shall leave once more`);
        version.consents += 1;
        composer.isSure = true;
        ({ end, said } = await composer.press(composer.actions.send));
      }
      pressing.delete(computer.name);
      note(`  ${end} ${said}`);
      // The letter may disappear from the drafts of the other computers, but only if this one has it now.
      const { drafts = [] } = await computer.profile.load();
      const isHere = end !== 'failed' || drafts.some(({ text }) => text === version.text);
      for (const one of isHere ? withEarlier(version) : []) one.computer = computer.name;
      partFromNewer(version, composer);
      version.isUnfiled ||= end === 'killed';
      if (end === 'failed' && isFirst) version.wishes.delete(computer.name);
      if (end !== 'done') return;
      version.isGone = true;
      if (sum(version, 'left') === 0) faults.push(`"${version.text}" was called sent`);
    },

    async schedule(computer: Computer, letter: number): Promise<void> {
      const composer = await screens.open(computer, letter);
      const { version } = composer ?? {};
      if (!writable(composer) || !version) return;
      const isFirst = !version.wishes.has(computer.name);
      version.wishes.add(computer.name);
      const sendAt = toLocalDateTimeInput(new Date(Date.now() + AHEAD_MS));
      pressing.add(computer.name);
      const { end, said } = await composer.press(() => composer.actions.schedule(sendAt, true));
      pressing.delete(computer.name);
      note(`  ${end} ${said}`);
      partFromNewer(version, composer);
      if (end === 'failed' && isFirst) version.wishes.delete(computer.name);
      if (end === 'done') {
        version.isScheduled = true;
        // The person scheduled the letter although it may already have been sent, or the computer could not find out.
        if (composer.wasTold || !screens.of(computer).isSignedIn) version.consents += 1;
      }
      composer.wasTold ||= end === 'it may have left';
    },

    async delete(computer: Computer, letter: number): Promise<void> {
      const composer = await screens.open(computer, letter);
      const { version } = composer ?? {};
      if (!composer || !version) return;
      const { end, said } = await composer.press(composer.actions.deleteDraft);
      note(`  ${end} ${said}`);
      if (end === 'failed') return;
      for (const one of withEarlier(version)) one.isDropped = true;
      // Another computer may still be sending it.
      version.isGone = end === 'done' && version.computer === computer.name;
    },

    /** Restores the profile folder. Data that existed only in the present one is lost. */
    async restore(computer: Computer, backup: Backup): Promise<void> {
      const now = await computer.profile.load();
      const [before, after] = [now, backup.document].map((document) => JSON.stringify(document));
      await computer.restore(backup);
      screens.forget(computer);
      const lost = versions.filter(({ text }) => before?.includes(text) && !after?.includes(text));
      for (const version of lost.flatMap(withEarlier)) {
        if (after?.includes(version.text)) continue;
        version.isKept = false;
      }
      for (const version of versions) {
        // The program was killed before it could store the copy of the sent letter.
        const isStillHere = owners(now).some(({ drafts }) =>
          drafts?.some(({ text }) => text === version.text),
        );
        version.isUnfiled ||= version.left > 0 && isStillHere;
        if (after?.includes(version.text)) Object.assign(version, { isGone: false, isRestored: true });
        // A text written after the backup may now be a separate letter.
        else if (version.before && after?.includes(version.before.text)) version.consents += 1;
      }
      const isWaiting = (profile: ProfileDocument, { text }: Version) =>
        owners(profile).some(({ scheduledMail }) => scheduledMail?.some(({ subject }) => subject === text));
      for (const version of versions) {
        if (isWaiting(backup.document, version)) version.wishes.add(computer.name);
        else if (isWaiting(now, version)) version.isScheduled = false;
      }
    },

    /**
     * Replaces the computer's folder by a copy of another computer's, which may already know that a mailbox was
     * disconnected.
     */
    async takeOver(computer: Computer, backup: Backup): Promise<void> {
      note('  its profile is restored from a backup of another computer');
      await this.restore(computer, backup);
      const folder = JSON.stringify(backup.document);
      for (const version of versions) {
        if (version.computer === computer.name) version.isKept &&= folder.includes(version.text);
        // Two programs that send the letter in the same second can't know of each other.
        if (version.isScheduled && folder.includes(version.text)) version.consents += 1;
      }
    },

    /**
     * Records that the service was restored from a backup. Data that only the service had is lost, and it may send
     * letters again.
     */
    async loseService(computers: readonly Computer[]): Promise<void> {
      const here = new Map<string, string>();
      for (const { name, profile } of computers) {
        const drafts = owners(await profile.load()).flatMap((owner) => owner.drafts ?? []);
        // Drafts taken over from the service without changes are replaced at its next answer.
        here.set(name, JSON.stringify(drafts.filter((draft) => !isUntouched(draft))));
      }
      for (const version of versions) {
        version.isKept &&= here.get(version.computer)?.includes(version.text) === true;
        version.isScheduled = false;
        version.isGone = false;
        version.consents += 1;
        version.wishes.add('service');
      }
    },

    /**
     * Records that the service hides the letters of a disconnected mailbox. A computer that got no answer to its first
     * save can't learn any more that another one has sent the letter.
     */
    hideLetters(mailbox: Mailbox, computers: readonly Computer[]): void {
      for (const version of versions) {
        const isUnheard = (computer: Computer) =>
          screens
            .of(computer)
            .drafts.some(({ text, accountId }) => text === version.text && accountId === mailbox) &&
          !withEarlier(version).some(({ sharedOn }) => sharedOn.has(computer.name));
        if (sum(version, 'left') > 0 && computers.some(isUnheard)) version.consents += 1;
      }
    },

    async takeBack(computer: Computer, letter: number): Promise<void> {
      const waiting = screens.of(computer).schedule.flatMap((row) => {
        const version = versions.find(({ text }) => text === row.subject);
        const isWaiting = (row.status === 'pending' || row.status === 'attention') && !row.transferPending;
        return isWaiting && version?.letter === letter ? { row, version } : [];
      });
      const [first] = waiting;
      if (!first) return;
      const { row, version } = first;
      const { draftId, scheduleRevision, operationId, revision = 0 } = row;
      const job = {
        draftId,
        operationId: operationId ?? '',
        revision,
        ...(scheduleRevision && { scheduleRevision }),
      };
      const { cancelScheduledMail } = computer.program().operations;
      const known = new Set(version.wishes);
      try {
        const isAlive = await screens.use(computer, () => cancelScheduledMail(row.shared ? job : draftId));
        if (!isAlive) {
          version.isScheduled = false;
          return;
        }
      } catch (error) {
        // It is unknown whether the request was carried out.
        if (isOutOfReach(error)) version.isScheduled = false;
        return note(`  failed ${error}`);
      }
      note('  done');
      version.isScheduled = false;
      version.wishes.delete(computer.name);
      // The other row is the same letter as scheduled by another computer.
      if (!row.shared || waiting.length > 1) return;
      // This list doesn't contain letters that another computer keeps locally or has scheduled meanwhile.
      for (const name of known) {
        const isKept = pressing.has(name) || (await screens.keepsSchedule(name, version));
        if (!isKept) version.wishes.delete(name);
      }
      // What a signed-out computer has sent on its own isn't the scheduled letter.
      if (version.left > version.consents && row.status === 'pending') {
        faults.push(`"${version.text}" was called taken back`);
      }
    },
  };
}
export type Person = ReturnType<typeof createPerson>;
