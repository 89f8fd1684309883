import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import type { BatchInput, BatchResult } from '../../mail/access/mail-access.ts';
import { withMethodEpoch } from '../../mail/access/method-reference.ts';
import { listedMessageId } from '../../mail/list/listed-message-id.ts';
import { type LocalMail, localMessageScope } from './archive-trust.ts';
import { openCopy } from './local-copies.ts';

type Place = { uid: number; uidValidity: string };
/** The sync service's result. If `applied` is missing, all messages were changed; new UIDs may be unknown. */
export type BatchOutcome = Partial<BatchResult>;

/** Copies moved messages to their new folder, so that they can be read offline before it is scanned. */
export async function preserveMovedContent(
  local: LocalMail,
  account: MailAccount,
  input: BatchInput,
  { applied = input.uids, destination, undo = [] }: BatchOutcome,
  signal: AbortSignal,
): Promise<void> {
  if (destination === undefined) return;
  const places = new Map(undo.map((move): [number, Place] => [move.sourceUid, move]));
  for (const uid of applied) {
    if (signal.aborted) return;
    const { uidValidity } = input;
    const hasStableUid = isManagedGmail(account) && uidValidity !== undefined;
    const place = places.get(uid) ?? (hasStableUid ? { uid, uidValidity } : undefined);
    if (!place) continue;
    // If copying fails, the scan of the new folder downloads the message.
    await copyMessage(local, account, { ...input, uid }, { folder: destination, ...place }, signal).catch(
      () => {},
    );
  }
}

async function copyMessage(
  local: LocalMail,
  account: MailAccount,
  from: BatchInput & { uid: number },
  { folder, uid, uidValidity }: Place & { folder: string },
  signal: AbortSignal,
): Promise<void> {
  const { archive } = local;
  const [source, target] = await Promise.all([
    localMessageScope(local, account, from),
    localMessageScope(local, account, withMethodEpoch({ folder, uidValidity }, from.methodEpoch)),
  ]);
  if (!source || !target) return;
  const stored = { ...source, uid: from.uid };
  const summary = await archive.get(stored);
  const copy = summary && (await openCopy(local, stored));
  if (!copy) return;
  const ref = { ...target, uid };
  const { folderRole: _folderRole, ...message } = summary;
  const moved = { ...message, ...ref, id: listedMessageId(account.id, folder, uid) };
  await archive.put(ref, moved, copy.source, { expectedSize: copy.size, signal });
}
