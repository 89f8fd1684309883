/*
 * Shows an opened PDF one page at a time in a scrolling viewport and hands the paging and zoom
 * buttons to the footer function that the caller supplies. The measured width of the viewport,
 * times the zoom, decides how wide a page is drawn. Page and width together form the key of the
 * page view, so a change of either starts over with a new canvas and the spinner.
 */
import { ChevronLeft, ChevronRight, ZoomIn, ZoomOut } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { errorMessage } from '../kit/process/error-message.ts';
import type { PdfFile } from './pdf-preview.ts';
import { PreviewSpinner } from './preview-spinner.tsx';
import { PreviewViewport } from './preview-viewport.tsx';
import { useElementSize } from './use-element-size.ts';

/**
 * Factor on the viewport's width: 801 pixels become Math.round(1401.75) = 1402.
 */
const ENLARGED = 1.75;

type Props = { preview: PdfFile; footer: (tools?: ReactNode) => ReactNode };

export function PdfPreview({ preview, footer }: Props) {
  const viewport = useRef<HTMLElement>(null);
  // The width is 0 until the first measurement. No page view is mounted then, because render
  // rejects a width that isn't above 0.
  const room = useElementSize(viewport);
  const [page, setPage] = useState(1);
  const [enlarged, setEnlarged] = useState(false);
  const width = enlarged ? Math.round(room.width * ENLARGED) : room.width;

  // Keeps the page within 1 and preview.pages, and scrolls back so that the new page doesn't open
  // at the place where the former one was left.
  function turnTo(wanted: number) {
    setPage(Math.min(Math.max(wanted, 1), preview.pages));
    viewport.current?.scrollTo({ top: 0, left: 0 });
  }

  return (
    <>
      <PreviewViewport ref={viewport}>
        {width === 0 ? (
          <PreviewSpinner>Загружаем страницу…</PreviewSpinner>
        ) : (
          <PdfPageView key={`${page} ${width}`} preview={preview} page={page} width={width} />
        )}
      </PreviewViewport>
      {footer(
        <div className="preview-tools" role="group" aria-label="Страницы PDF">
          <IconButton label="Предыдущая страница" disabled={page === 1} onClick={() => turnTo(page - 1)}>
            <ChevronLeft />
          </IconButton>
          <span role="status" className="count">
            Страница {page} из {preview.pages}
          </span>
          <IconButton
            label="Следующая страница"
            disabled={page === preview.pages}
            onClick={() => turnTo(page + 1)}
          >
            <ChevronRight />
          </IconButton>
          <IconButton
            label={enlarged ? 'Уместить PDF' : 'Увеличить PDF'}
            pressed={enlarged}
            disabled={room.width === 0}
            onClick={() => setEnlarged(!enlarged)}
          >
            {enlarged ? <ZoomOut /> : <ZoomIn />}
          </IconButton>
        </div>,
      )}
    </>
  );
}

type PageProps = { preview: PdfFile; page: number; width: number };

/** Draws one page at one size. */
function PdfPageView({ preview, page, width }: PageProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // A failure is an object, so typeof tells it from the two strings. The canvas is mounted in
  // every state and merely hidden, because the effect needs it to draw on.
  const [state, setState] = useState<'drawing' | 'drawn' | { failure: string }>('drawing');

  useEffect(() => {
    const target = canvas.current;
    if (!target) return;
    const ended = new AbortController();
    // Both handlers check the signal, so a drawing that ends after the cleanup changes no state.
    preview.render(target, page, width, ended.signal).then(
      () => !ended.signal.aborted && setState('drawn'),
      (failure) => !ended.signal.aborted && setState({ failure: errorMessage(failure) }),
    );
    return () => {
      ended.abort();
      // Frees the canvas's memory at once.
      target.width = 0;
      target.height = 0;
    };
  }, [preview, page, width]);

  return (
    <>
      {state === 'drawing' && <PreviewSpinner>Загружаем страницу…</PreviewSpinner>}
      {typeof state === 'object' && <InlineError>{state.failure}</InlineError>}
      <canvas
        ref={canvas}
        role="img"
        aria-label={`Страница ${page} из ${preview.pages}`}
        hidden={state !== 'drawn'}
      />
    </>
  );
}
