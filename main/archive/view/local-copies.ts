import type { Readable } from 'node:stream';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MessagePlace, MessageSummary } from '../../../shared/mail/message.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { withMethodEpoch } from '../../mail/access/method-reference.ts';
import type { ArchivedRef } from '../store/archive-keys.ts';
import { type LocalMail, localMessageScope } from './archive-trust.ts';

type LocalCopy = { source: Readable; size: number };

/**
 * Returns the stored message of a reference; null if it isn't stored or the folder's copy can't be used.
 */
export async function localMessage(
  local: LocalMail,
  account: MailAccount,
  ref: MessagePlace,
): Promise<MessageSummary | null> {
  const scope = await localMessageScope(local, account, ref);
  if (!scope) return null;
  const stored = { ...scope, uid: ref.uid };
  const summary = await unlessDamaged(local, stored, () => local.archive.get(stored));
  return summary && withMethodEpoch(summary, scope.methodEpoch);
}

/** Opens a stored message after verifying all of it, so that a damaged message is never returned in part. */
export function openCopy(local: LocalMail, ref: ArchivedRef): Promise<LocalCopy | null> {
  return unlessDamaged(local, ref, async () => {
    const checked = await local.archive.openRaw(ref);
    if (!checked) return null;
    for await (const _piece of checked);
    const copy = await local.archive.openRawWithSize(ref);
    return copy && { source: copy.stream, size: copy.size };
  });
}

/** Treats a damaged message as not stored, and downloads it again. */
async function unlessDamaged<Result>(
  { archive, sync }: LocalMail,
  ref: ArchivedRef,
  read: () => Promise<Result>,
): Promise<Result | null> {
  try {
    return await read();
  } catch (error) {
    if (!['ARCHIVE_CORRUPT', 'ENOENT'].includes(errorCode(error) ?? '')) throw error;
    await archive.applyMessageChanges([ref]);
    sync.downloadAgain?.(ref);
    return null;
  }
}
