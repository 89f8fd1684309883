import type { Computer } from './computer.ts';
import type { Person } from './person.ts';
import { isSameLetter, type Version, withEarlier } from './version.ts';

/** The name in the list for a letter whose text the service has deleted. */
const UNNAMED = 'Общий черновик';

/**
 * Returns the faults after all computers were online again and time has passed. If the letters of disconnected
 * mailboxes were hidden, only the computer that disconnected the mailbox is sure to have them.
 */
export async function judgeLetters(
  { versions, screens }: Person,
  computers: readonly Computer[],
  isHidden: boolean,
): Promise<string[]> {
  const shown = computers.map(async (computer) => {
    const { drafts, schedule } = screens.of(computer);
    const { draftRecovery = [] } = await computer.profile.load();
    const inTrouble = schedule.filter(({ status }) => status === 'attention' || status === 'rejected');
    return {
      name: computer.name,
      texts: [...drafts, ...draftRecovery].map(({ text }) => text),
      inTrouble: inTrouble.map(({ subject }) => subject),
    };
  });
  const screensNow = await Promise.all(shown);
  const isInTrouble = ({ text }: Version) =>
    screensNow.some(({ inTrouble }) => inTrouble.includes(text) || inTrouble.includes(UNNAMED));
  /** The person looks for a text on the computer where it was typed. */
  const isThere = ({ text, computer }: Version) =>
    screensNow.some(
      (one) => (isHidden || one.name === computer) && [...one.texts, ...one.inTrouble].includes(text),
    );

  return versions.flatMap((version) => {
    const { text, isKept, isScheduled, isDropped } = version;
    const hasLeft = versions.some((other) => other.left > 0 && isSameLetter(version, other));
    if (isDropped || hasLeft) return [];
    const newer = versions.filter((other) => withEarlier(other).includes(version));
    const faults: string[] = [];
    if (isKept && !newer.some(isThere))
      faults.push(`"${text}" is gone from the computer on which it was typed`);
    if (isScheduled && !newer.some(isInTrouble)) {
      faults.push(`"${text}" was scheduled, never left, and nobody is told`);
    }
    return faults;
  });
}
