import { useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailboxAppearance } from '../../shared/accounts/mailbox-appearance.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { mailboxAppearancePatch, ownAppearance, shownMailboxAppearance } from './mailbox-appearance.ts';

/** The name and mark that all devices share for a mailbox, while they are being edited. */
export function useEditedAppearance(account: PublicMailAccount) {
  const { mailboxAppearance } = useWorkspace().state.snapshot;
  /** As it was when editing began; what another device has changed since then isn't overwritten. */
  const [base, setBase] = useState<MailboxAppearance>(mailboxAppearance[account.id] ?? {});
  const [edited, setEdited] = useState(() => shownMailboxAppearance(account, base));
  const shown = shownMailboxAppearance(account, base);
  const patch = mailboxAppearancePatch(shown, edited);

  /** Takes the saved version in place of the edited one. */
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
    /** What only this computer shows so far. */
    own: ownAppearance(shown, base),
    reload,
  };
}
