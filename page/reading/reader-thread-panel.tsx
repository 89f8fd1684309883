import type { MessageSummary } from '../../shared/mail/message.ts';
import type { OpenMessage } from '../workspace/workspace-state.ts';

export type ReaderThreadPanelProps = {
  message: OpenMessage;
  /** Its row in the list, if it is listed. */
  summary: MessageSummary | undefined;
  reading: boolean;
  onOpen: (message: MessageSummary) => void;
};

export function ReaderThreadPanel(_props: ReaderThreadPanelProps) {
  return null;
}
