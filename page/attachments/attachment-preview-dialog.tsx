import { Download } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { formatFilename } from '../kit/format.ts';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { ImagePreview } from './image-preview.tsx';
import { type AttachmentPreview, openAttachmentPreview } from './open-preview.ts';
import { PdfPreview } from './pdf-view.tsx';
import { isUnsupported } from './preview-data.ts';
import { PreviewSpinner } from './preview-spinner.tsx';

type State = 'loading' | { preview: AttachmentPreview } | { failure: unknown };

/** Shows a file of the open letter without saving it. */
export default function AttachmentPreviewDialog(props: DialogProps<'attachmentPreview'>) {
  const { attachment, filename } = props.request;
  const [state, setState] = useState<State>('loading');
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt loads the same file again
  useEffect(() => {
    const ended = new AbortController();
    let preview: AttachmentPreview | undefined;
    async function load() {
      try {
        const data = await requireDesktopBridge().getAttachmentPreview(attachment);
        preview = await openAttachmentPreview(data, ended.signal);
        if (ended.signal.aborted) preview.close();
        else setState({ preview });
      } catch (failure) {
        if (!ended.signal.aborted) setState({ failure });
      }
    }
    setState('loading');
    void load();
    return () => {
      ended.abort();
      preview?.close();
    };
  }, [attachment, attempt]);

  const footer = (tools?: ReactNode) => (
    <footer className="preview-footer">
      {tools}
      <button
        type="button"
        className="button"
        onClick={() => props.workspace.reading.saveAttachmentFile(attachment)}
      >
        <Download />
        Скачать
      </button>
    </footer>
  );

  return (
    <Modal title="Просмотр вложения" wide onClose={props.onClose}>
      <div className="attachment-preview">
        <p className="ellipsis" title={filename}>
          {formatFilename(filename)}
        </p>
        {state === 'loading' ? (
          <>
            <div className="preview-viewport">
              <PreviewSpinner>Открываем вложение…</PreviewSpinner>
            </div>
            {footer()}
          </>
        ) : 'failure' in state ? (
          <>
            <InlineError>{errorMessage(state.failure)}</InlineError>
            {footer(
              !isUnsupported(state.failure) && (
                <button type="button" className="button" onClick={() => setAttempt(attempt + 1)}>
                  Повторить
                </button>
              ),
            )}
          </>
        ) : state.preview.kind === 'image' ? (
          <ImagePreview preview={state.preview} filename={filename} footer={footer} />
        ) : (
          <PdfPreview preview={state.preview} footer={footer} />
        )}
      </div>
    </Modal>
  );
}
