import { useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailboxAppearance } from '../../shared/accounts/mailbox-appearance.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { mailboxAppearancePatch, ownAppearance, shownMailboxAppearance } from './mailbox-appearance.ts';

/** Edits the name and mark that a mailbox has on all devices. */
export function useEditedAppearance(account: PublicMailAccount) {
  const { mailboxAppearance } = useWorkspace().state.snapshot;
  /** The values when editing began, so that changes from other devices aren't overwritten. */
  const [base, setBase] = useState<MailboxAppearance>(mailboxAppearance[account.id] ?? {});
  const [edited, setEdited] = useState(() => shownMailboxAppearance(account, base));
  const shown = shownMailboxAppearance(account, base);
  const patch = mailboxAppearancePatch(shown, edited);

  /** Replaces the edited values by the saved ones. */
  async function reload(): Promise<void> {
    const { accounts, mailboxAppearance: latest } = await requireDesktopBridge().getState();
    const current = accounts.find(({ id }) => id === account.id);
    if (!current) throw new Error('Почтовый ящик больше недоступен.');
    const stored = latest[account.id] ?? {};
    setBase(stored);
    setEdited(shownMailboxAppearance(current, stored));
  }

  return {
    edited,
    edit: (change: MailboxAppearance) => setEdited({ ...edited, ...change }),
    base,
    patch,
    isChanged: Object.keys(patch).length > 0,
    /** Values that only this computer has so far. */
    own: ownAppearance(shown, base),
    reload,
  };
}
