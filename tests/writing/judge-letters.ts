/*
 * Compares what the letters went through with what the computers finally show, and returns each
 * fault as a sentence. Lost letters are sought across all computers together, whereas attachments
 * are checked for each draft on each screen. An empty list means that no fault was found. Both
 * checks use `letterIn` to find the letter to which a text belongs.
 */
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { ScheduledMailView } from '../../shared/compose/scheduled-mail.ts';
import { type Letter, letterIn, namesOf } from './letter.ts';
import type { WritingComputer } from './writing-computer.ts';

type Judged = {
  letters: readonly Letter[];
  /** The files that belong to each text. */
  files: ReadonlyMap<string, string>;
  /** What each computer shows. */
  screens: readonly {
    computer: WritingComputer;
    drafts: readonly PublicDraft[];
    schedule: readonly ScheduledMailView[];
  }[];
};

/** What is wrong once every computer has reached everything again, and time has passed. */
export async function judgeLetters(judged: Judged): Promise<string[]> {
  const lost = await lostLetters(judged);
  const drafts = judged.screens.flatMap(({ computer, drafts }) =>
    drafts.flatMap((draft) => wrongFiles(judged, computer, draft)),
  );
  return [...lost, ...drafts];
}

async function lostLetters({ letters, screens }: Judged): Promise<string[]> {
  const profiles = await Promise.all(screens.map(({ computer }) => computer.profile.load()));
  const recovered = profiles.flatMap(({ draftRecovery = [] }) => draftRecovery.map(({ text }) => text));
  const shown = screens.flatMap(({ drafts }) => drafts.map(({ text }) => text));
  // A scheduled letter with one of these two statuses counts as reported to the person. It is
  // recognised by its subject, which is matched like a text.
  const inTrouble = screens
    .flatMap(({ schedule }) => schedule)
    .filter(({ status }) => status === 'attention' || status === 'rejected')
    .map(({ subject }) => subject);
  const isAmong = (texts: readonly string[], letter: Letter) =>
    texts.some((text) => letterIn(letters, text) === letter);

  // The order of the checks matters: unclear letters are passed over first, and a deleted letter
  // is judged only by whether it is still shown, so it can't also be called lost.
  return letters.flatMap((letter) => {
    const { number, left, isScheduled, isGone, isSaved, saved } = letter;
    if (letter.isUnclear) return [];
    const isMarked = isAmong(inTrouble, letter);
    if (isScheduled && left === 0 && !isMarked) return `letter ${number} was scheduled and never left`;
    const isShown = isAmong(shown, letter);
    // What was written on elsewhere at the same time stays as a letter of its own.
    if (isGone) return isShown && letter.writers.size < 2 ? `letter ${number} came back` : [];
    // A letter that left, is in trouble, is scheduled or was never saved needs no draft.
    if (left > 0 || isMarked || isScheduled || !isSaved) return [];
    if (!isShown) return `letter ${number} is lost`;
    // The letter is shown, but perhaps with an old text. One saved text is enough, and it may also
    // lie in the recovery list of any computer.
    return [...shown, ...recovered].some((text) => saved.has(text)) ? [] : `"${[...saved]}" is lost`;
  });
}

function wrongFiles({ letters, files }: Judged, computer: WritingComputer, draft: PublicDraft): string[] {
  const { text, shared, attachments } = draft;
  const faults: string[] = [];
  // Also a fault if the text is not in `files`, since the names are then compared with undefined.
  if (namesOf(attachments) !== files.get(text)) {
    faults.push(`"${text}" has ${namesOf(attachments)} instead of ${files.get(text)}`);
  }
  // A file may be absent from this computer's disk only if it is marked as lost or the draft is
  // shared.
  const missing = attachments.filter(({ id, isLost }) => !(isLost || shared || computer.files.has(id)));
  if (missing.length > 0) faults.push(`"${text}" has lost ${namesOf(missing)} without a word`);
  const lost = attachments.filter(({ isLost }) => isLost);
  const letter = letterIn(letters, text);
  // A file marked as lost is excused if the letter, or the one it stems from, was taken or has
  // left.
  const isTaken = [letter, letter?.original].some((one) => one && (one.isTaken || one.left > 0));
  if (lost.length > 0 && !isTaken) faults.push(`"${text}" has lost ${namesOf(lost)}`);
  return faults;
}
