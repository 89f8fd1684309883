import type { ReactNode } from 'react';

/** The state that export and import share: one action at a time, with its status above the form's buttons. */
export type TransferForm = {
  busy: boolean;
  status: ReactNode;
  run: (progress: string, work: () => Promise<void>) => Promise<void>;
  /** Called when the transfer is done; the text goes to the user. */
  onDone: (text: string) => void;
  clearFailure: () => void;
};
