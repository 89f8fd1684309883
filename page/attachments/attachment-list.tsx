import { CalendarPlus, Download, Eye, FileText, LoaderCircle, Paperclip } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type { AttachmentInfo, MessageRef } from '../../shared/mail/message.ts';
import type { AttachmentRef } from '../../shared/mail/operations.ts';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { formatAttachmentSize, formatFilename } from '../kit/format.ts';
import { LongListBlocks } from '../kit/lists/long-list.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import { dropFileFrame, prepareFileFrame } from './file-frame.ts';
import { isPreviewableAttachment } from './preview-data.ts';
import './attachments.css';

type Props = {
  /** The message with these files. */
  message: MessageRef;
  attachments: readonly AttachmentInfo[];
  /** False while the letter is still loading: then the files can only be saved one by one. */
  available: boolean;
  /** True while events are being imported into the calendar. */
  importing: boolean;
  onSave: (attachment: AttachmentRef) => void;
  onPreview: (attachment: AttachmentRef, filename: string) => void;
  onImport: (attachment: AttachmentRef) => void;
  onZipSaved: () => void;
};

function isCalendarFile({ filename, contentType }: AttachmentInfo): boolean {
  return /\.ics$/i.test(filename) || /^text\/calendar(?:;|$)/i.test(contentType);
}

const isPdf = ({ filename, contentType }: AttachmentInfo) =>
  /\.pdf$/i.test(filename) || /^application\/pdf(?:;|$)/i.test(contentType);

/** A letter may have thousands of files, so only those near the visible part are drawn. */
const BLOCK_SIZE = 40;

export function AttachmentList(props: Props) {
  const { message, attachments, available, onZipSaved } = props;
  const hasZip = available && attachments.length > 1;
  useEffect(() => dropFileFrame, []);
  return (
    <section className="attachments" aria-label="Вложения">
      <AttachmentListHeading
        count={attachments.length}
        zipInput={hasZip ? { ...message, indices: attachments.map(({ index }) => index) } : undefined}
        onSaved={onZipSaved}
      />
      <div role="list">
        <LongListBlocks items={attachments} blockSize={BLOCK_SIZE}>
          {(attachment) => <AttachmentEntry key={attachment.index} attachment={attachment} {...props} />}
        </LongListBlocks>
      </div>
    </section>
  );
}

function AttachmentEntry({ attachment, ...props }: Props & { attachment: AttachmentInfo }) {
  const { message, available, importing, onSave, onPreview, onImport } = props;
  const { index, filename, size } = attachment;
  const ref = { ...message, index };
  const prepare = () => void prepareFileFrame(isPdf(attachment) ? 'pdf.html' : 'picture.html');
  return (
    <li>
      <button type="button" className="attachment" title={filename} onClick={() => onSave(ref)}>
        <FileText />
        <span>
          <span className="attachment-name">{formatFilename(filename)}</span>
          <small>{formatAttachmentSize(size)}</small>
        </span>
        <Download />
      </button>
      {available && isPreviewableAttachment(attachment) && (
        <IconButton
          label={`Просмотреть ${filename}`}
          onPointerEnter={prepare}
          onFocus={prepare}
          onClick={() => onPreview(ref, filename)}
        >
          <Eye />
        </IconButton>
      )}
      {available && isCalendarFile(attachment) && (
        <IconButton
          label={`Импортировать ${filename} в календарь`}
          busy={importing}
          onClick={() => onImport(ref)}
        >
          <CalendarPlus />
        </IconButton>
      )}
    </li>
  );
}

type HeadingProps = {
  count: number;
  /** The files to pack into a ZIP archive; undefined if that is impossible or not worthwhile. */
  zipInput: (MessageRef & { indices: number[] }) | undefined;
  onSaved: () => void;
};

function AttachmentListHeading({ count, zipInput, onSaved }: HeadingProps) {
  const { busy: packing, failure, run } = useSingleAction();
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  async function saveAll(input: MessageRef & { indices: number[] }) {
    const saved = await requireDesktopBridge().saveAttachmentsZip(input);
    if (saved && isShown.current) onSaved();
  }

  return (
    <>
      <header>
        <h3>
          <Paperclip />
          Вложения · {count}
        </h3>
        {zipInput && (
          <button
            type="button"
            className="button plain"
            aria-busy={packing}
            disabled={packing}
            onClick={() => run(() => saveAll(zipInput))}
          >
            {packing ? <LoaderCircle className="spin" /> : <Download />}
            {packing ? 'Готовим ZIP…' : 'Скачать все'}
          </button>
        )}
      </header>
      {zipInput && (
        <p className="visually-hidden" role="status">
          {packing && 'Подготавливаем архив вложений…'}
        </p>
      )}
      {failure && <InlineError>{failure}</InlineError>}
    </>
  );
}
