import { flagChangesOf } from '../../shared/mail/flag-changes.ts';
import { errorCode } from '../../shared/user-error.ts';
import { moveTargets } from '../mail/mail-folder-roles.ts';
import type { BatchResult, MailProvider } from '../mail/mail-provider.ts';
import type { FolderList } from './folder-list.ts';
import { gmailError, messageGone } from './gmail-errors.ts';
import { allMail } from './gmail-folders.ts';
import { labelFields } from './gmail-message.ts';
import type { BeginOperation } from './gmail-operation.ts';
import { checkedMessage } from './gmail-references.ts';
import { flagLabels, movedLabels, requireOtherFolder } from './label-arithmetic.ts';
import { modify } from './modify-labels.ts';

type Dependencies = { begin: BeginOperation; folders: FolderList };
type MessageChanges = Pick<MailProvider, 'updateFlags' | 'moveMessage' | 'batchMessages'>;

/** Changes that are sent to Gmail directly. Changes by the user go through the queue and the sync service instead. */
export function createGmailChanges({ begin, folders }: Dependencies): MessageChanges {
  const changes = {
    async updateFlags(account, input, signal) {
      const operation = await begin(account, { signal });
      const { id } = await checkedMessage(folders, operation, input);
      const { emailId } = input as { emailId?: string };
      if (emailId !== undefined && emailId !== id) throw messageGone();
      const { addLabelIds: add, removeLabelIds: remove } = flagLabels(input);
      await modify(operation.ask, id, { add, remove });
      return { ok: true };
    },

    async moveMessage(account, input, signal?: AbortSignal) {
      const operation = await begin(account, { signal });
      const { ask } = operation;
      const { id, folder: from, labels } = await checkedMessage(folders, operation, input);
      const target = input.destination ?? moveTargets[input.action ?? ''];
      const to = target ? await folders.find(operation, target, input.exactDestination) : allMail;
      if (to === allMail) throw gmailError('Укажите целевую папку.');
      requireOtherFolder(from, to, 'GMAIL_API');
      const moveTrash = (name: 'trash' | 'untrash') =>
        ask(`/messages/${id}/${name}`, { method: 'POST', query: { fields: labelFields } });
      if (to.label === 'TRASH') {
        await moveTrash('trash');
      } else {
        const isTrashed = labels.includes('TRASH');
        if (isTrashed) await moveTrash('untrash');
        await modify(ask, id, movedLabels(from, to, { isTrashed, isSpam: labels.includes('SPAM') }));
      }
      return { ok: true, destination: to.path };
    },

    async batchMessages(account, { uids, action, destination, ...place }, signal): Promise<BatchResult> {
      const flags = flagChangesOf(action);
      const result: BatchResult & { missing: number[] } = {
        applied: [],
        missing: [],
        moved: false,
        undo: [],
      };
      if (flags) result.changes = flags;
      for (const uid of new Set(uids)) {
        const ref = { ...place, uid };
        try {
          if (flags) {
            await changes.updateFlags(account, { ...ref, ...flags }, signal);
          } else {
            const target = destination === undefined ? { action } : { destination };
            const moved = await changes.moveMessage(account, { ...ref, ...target }, signal);
            Object.assign(result, { moved: true, destination: moved.destination });
          }
          result.applied.push(uid);
        } catch (error) {
          if (errorCode(error) !== 'NOT_FOUND') throw error;
          result.missing.push(uid);
        }
      }
      return result;
    },
  } satisfies MessageChanges;
  return changes;
}
