import { useEffect, useState } from 'react';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import type { DialogRequests } from '../workspace/dialog-requests.ts';
import { useWorkspace } from '../workspace/workspace.ts';

type Shareable = DialogRequests['shareMailboxes'];

/** The saved mailboxes that could be connected for all devices, or undefined if there are none. */
export function useShareableMailboxes(): Shareable | undefined {
  const { state, view } = useWorkspace();
  const { dialogs, snapshot } = state;
  const { accounts, sync } = snapshot;
  const isSharing = dialogs.some(({ key }) => key === 'shareMailboxes');
  const isOffered = view.desktop && sync.connected;
  const syncOwner = isOffered && !isSharing ? sync.userId : undefined;
  const [listed, setListed] = useState<Omit<Shareable, 'syncEmail'>>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another list of accounts has other mailboxes to share
  useEffect(() => {
    if (!syncOwner) return setListed(undefined);
    let isCurrent = true;
    requireDesktopBridge()
      .listShareableMailboxes()
      .catch(() => [])
      .then((mailboxes) => isCurrent && setListed({ mailboxes, syncOwner }));
    return () => {
      isCurrent = false;
    };
  }, [syncOwner, accounts]);

  const isForOwner = listed?.syncOwner === syncOwner && listed !== undefined;
  return isForOwner && listed.mailboxes.length > 0 ? { ...listed, syncEmail: sync.email } : undefined;
}
