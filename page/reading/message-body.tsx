import type { MailDocumentAppearance, MailDocumentNode } from '../../shared/mail/document.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { HighlightedText } from '../kit/highlighted-text.tsx';

export type ExternalImageSource = { accountId: string; sender: string; allowForMessage?: MessageRef };
export type MessageBodyProps = {
  document: MailDocumentNode[] | undefined;
  appearance: MailDocumentAppearance | undefined;
  text: string;
  openLink: (address: string) => void;
  /** Absent: no image is loaded. */
  externalImages: ExternalImageSource | undefined;
  searchQuery?: string;
};

export function MessageBody({ text, searchQuery = '' }: MessageBodyProps) {
  return (
    <div style={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
      <HighlightedText text={text} query={searchQuery} />
    </div>
  );
}
