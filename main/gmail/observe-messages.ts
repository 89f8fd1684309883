/*
 * Turns references from an earlier listing back into Gmail ids, reads the current labels of those
 * messages and reports each as present with its flags or as missing. A reference that can't be
 * judged now is left out of the result, so callers must not take its absence for a deletion.
 */
import type { MessageRef, ObservedMessage } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import { parallelMap } from '../kit/waiting/parallel-map.ts';
import { isPassingTrouble } from '../kit/waiting/repeated-reads.ts';
import type { FolderList } from './folder-list.ts';
import { allMail, type GmailFolder, inArchiveFolder } from './gmail-folders.ts';
import { flagsOf, getMetadata, METADATA_AT_ONCE } from './gmail-message.ts';
import type { GmailOperation } from './gmail-operation.ts';

const MAX_OBSERVED = 100;

type Observed = {
  refs: readonly MessageRef[];
  folder: GmailFolder;
  /** All folders, if the listing shows each message in every folder that contains it. */
  grouped: readonly GmailFolder[] | undefined;
};

/** Checks messages that were listed earlier: whether they are still in the folder, read or starred. */
export async function observe(
  { folders }: { folders: Pick<FolderList, 'find'> },
  operation: GmailOperation,
  { refs, folder, grouped }: Observed,
): Promise<ObservedMessage[]> {
  const { account, ask, numbers } = operation;
  // Under another epoch the same uid could mean a different letter, so such references are
  // dropped. The limit comes last, so that unsuitable ones don't use up its 100 places.
  const eligible = refs
    .filter(({ uidValidity }) => uidValidity === numbers.epoch)
    .filter((ref) => folder === allMail || ref.folder === folder.path)
    .slice(0, MAX_OBSERVED);
  const known = eligible.flatMap((ref) => {
    const id = numbers.lookup(ref.uid);
    return id === undefined ? [] : [{ ref, id }];
  });
  // A message shown in several folders has several references but is read only once.
  const ids = [...new Set(known.map(({ id }) => id))];
  const read = await parallelMap(ids, METADATA_AT_ONCE, (id) =>
    getMetadata(ask, id, { summary: false }).catch((error: unknown) => {
      // This message is skipped this time, so that the page is still shown.
      if (!isPassingTrouble(error)) throw error;
      // Not null, which stands for a message that is gone and would be reported as missing.
      return undefined;
    }),
  );
  const messages = new Map(ids.map((id, index) => [id, read[index]]));

  /** Null if the folder no longer exists. */
  async function folderOf(path: string): Promise<GmailFolder | null> {
    // In all mail, each reference names its own folder, which is looked up in `grouped` if that is
    // given, else in the folder list.
    if (folder !== allMail) return folder;
    if (grouped) return grouped.find((entry) => entry.path === path) ?? null;
    return folders.find(operation, path, true).catch((error) => {
      if (errorCode(error) === 'FOLDER_MISSING') return null;
      throw error;
    });
  }

  const observed: ObservedMessage[] = [];
  for (const { ref, id } of known) {
    const place = { accountId: account.id, folder: ref.folder, uid: ref.uid, uidValidity: numbers.epoch };
    const message = messages.get(id);
    if (message === undefined) continue;
    // A null message skips the folder lookup. It ends as missing, like one whose folder is gone or
    // whose labels no longer place it there.
    const shown = message && (await folderOf(ref.folder));
    const isThere = message && shown && inArchiveFolder(message.labelIds, shown);
    observed.push(isThere ? { ...place, ...flagsOf(message) } : { ...place, missing: true });
  }
  return observed;
}
