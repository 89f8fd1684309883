/*
 * Changes a message's flags directly: the reference in the input is resolved to a Gmail id, the
 * wanted flags become labels to add and to remove, and these are applied to that id through the
 * operation's own requests.
 */
import type { MailAccess } from '../mail/access/mail-access.ts';
import type { FolderList } from './folder-list.ts';
import { messageGone } from './gmail-errors.ts';
import type { BeginOperation } from './gmail-operation.ts';
import { checkedMessage } from './gmail-references.ts';
import { flagLabels } from './label-arithmetic.ts';
import { modify } from './modify-labels.ts';

type Dependencies = { begin: BeginOperation; folders: FolderList };

/** Changes that are sent to Gmail directly. Changes by the user go through the queue and the sync service instead. */
export function createGmailChanges({ begin, folders }: Dependencies): Pick<MailAccess, 'updateFlags'> {
  return {
    async updateFlags(account, input, signal) {
      const operation = await begin(account, { signal });
      const id = await checkedMessage(folders, operation, input);
      const { emailId } = input as { emailId?: string };
      // The id is optional. If it differs from the resolved one, the reference now means another
      // letter, which must not be changed.
      if (emailId !== undefined && emailId !== id) throw messageGone();
      const { addLabelIds: add, removeLabelIds: remove } = flagLabels(input);
      await modify(operation.ask, id, { add, remove });
      return { ok: true };
    },
  };
}
