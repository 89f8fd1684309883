import { FileText } from 'lucide-react';
import type { AttachmentInfo, MessageRef } from '../../shared/mail/message.ts';
import type { AttachmentRef } from '../../shared/mail/operations.ts';
import { formatAttachmentSize } from '../kit/format.ts';

export type AttachmentListProps = {
  /** The message that the files belong to. */
  message: MessageRef;
  attachments: readonly AttachmentInfo[];
  /** False in the demo and while the letter is being read: then nothing can be previewed or packed. */
  available: boolean;
  onSave: (attachment: AttachmentRef) => void;
  onPreview: (attachment: AttachmentRef, filename: string) => void;
  onZipSaved: () => void;
};

/** The files of a letter. */
export function AttachmentList({ message, attachments, onSave }: AttachmentListProps) {
  return (
    <section className="attachments" aria-label="Вложения">
      {attachments.map(({ index, filename, size }) => (
        <button key={index} type="button" className="button" onClick={() => onSave({ ...message, index })}>
          <FileText />
          {filename}
          <small>{formatAttachmentSize(size)}</small>
        </button>
      ))}
    </section>
  );
}
