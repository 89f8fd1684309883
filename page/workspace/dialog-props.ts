import type { DialogKey, DialogRequests } from './dialog-requests.ts';
import type { Workspace } from './workspace.ts';

/** `onClose` closes exactly this dialog, even after a long wait. */
export type DialogProps<Key extends DialogKey> = {
  workspace: Workspace;
  request: DialogRequests[Key];
  onClose: () => void;
};
