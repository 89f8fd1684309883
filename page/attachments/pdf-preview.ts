import { AnnotationMode, getDocument, type PDFDocumentProxy, type PDFPageProxy, PDFWorker } from 'pdfjs-dist';
import { untilAborted } from '../kit/until-aborted.ts';
import type { PdfFile } from './open-preview.ts';
import { unsupportedPreview } from './preview-data.ts';

const PREVIEW_TIMEOUT_MS = 20_000;
const SHUTDOWN_MS = 1_000;
const PDF_PAGE_MAX_PIXELS = 8_000_000;
const PDF_PAGE_MAX_SIDE = 4_096;
const MAX_IMAGE_PIXELS = 24_000_000;
const MAX_CANVAS_BYTES = 33_554_432;

/** Where the fonts, character maps and picture decoders lie that a PDF file may ask for. */
const resource = (folder: string) => new URL(`pdf/${folder}/`, document.baseURI).href;

/** Opens a PDF file in a worker of its own, which ends with the preview. */
export async function openPdfPreview(bytes: Uint8Array, signal: AbortSignal): Promise<PdfFile> {
  signal.throwIfAborted();
  const thread = new Worker(new URL('./pdf-worker.ts', import.meta.url), {
    type: 'module',
    name: 'velmora-attachment-pdf',
  });
  const failed = new AbortController();
  const fail = () => failed.abort(pdfFailure());
  thread.addEventListener('error', fail);
  const worker = new PDFWorker({ port: thread as unknown as null });
  const task = getDocument({
    data: bytes,
    worker,
    enableXfa: false,
    disableFontFace: true,
    useSystemFonts: false,
    isOffscreenCanvasSupported: false,
    disableWorkerRendering: true,
    useWorkerFetch: false,
    useWasm: false,
    stopAtErrors: true,
    maxImageSize: MAX_IMAGE_PIXELS,
    canvasMaxAreaInBytes: MAX_CANVAS_BYTES,
    cMapUrl: resource('cmaps'),
    standardFontDataUrl: resource('standard_fonts'),
    wasmUrl: resource('wasm'),
    verbosity: 0,
  });

  let isClosed = false;
  function close(): void {
    if (isClosed) return;
    isClosed = true;
    const patience = new Promise((resolve) => setTimeout(resolve, SHUTDOWN_MS));
    void Promise.race([task.destroy().catch(() => {}), patience]).then(() => {
      thread.removeEventListener('error', fail);
      worker.destroy();
      thread.terminate();
    });
  }

  /** Runs a step that the user, the deadline or the end of the worker may cut short. */
  async function limited<Result>(caller: AbortSignal, step: (ended: AbortSignal) => Promise<Result>) {
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(pdfFailure()), PREVIEW_TIMEOUT_MS);
    try {
      return await step(AbortSignal.any([caller, late.signal, failed.signal]));
    } catch (failure) {
      if (late.signal.aborted || failed.signal.aborted) close();
      throw failure;
    } finally {
      clearTimeout(timer);
    }
  }

  let pdf: PDFDocumentProxy;
  try {
    pdf = await limited(signal, (ended) => untilAborted(task.promise, ended));
  } catch (failure) {
    close();
    throw readable(failure);
  }
  return {
    kind: 'pdf',
    pages: pdf.numPages,
    close,
    async render(canvas, number, width, caller) {
      if (isClosed) throw new DOMException('Вложение уже закрыто.', 'AbortError');
      if (!(width > 0 && width < Number.POSITIVE_INFINITY)) throw unsupportedPreview();
      await limited(caller, async (ended) => {
        const page = await untilAborted(pdf.getPage(number), ended);
        try {
          await drawPage(page, canvas, width, ended);
        } finally {
          page.cleanup();
        }
      }).catch((failure) => {
        throw readable(failure);
      });
    },
  };
}

async function drawPage(
  page: PDFPageProxy,
  canvas: HTMLCanvasElement,
  width: number,
  signal: AbortSignal,
): Promise<void> {
  const density = Math.min(Math.max(window.devicePixelRatio || 1, 1), 2);
  const size = page.getViewport({ scale: 1 });
  const scale = pageScale(size, width * density);
  const viewport = page.getViewport({ scale });
  canvas.width = Math.max(Math.floor(viewport.width), 1);
  canvas.height = Math.max(Math.floor(viewport.height), 1);
  canvas.style.width = `${Math.ceil(canvas.width / density)}px`;
  canvas.style.height = `${Math.ceil(canvas.height / density)}px`;
  const drawing = page.render({
    canvas,
    viewport,
    annotationMode: AnnotationMode.DISABLE,
    background: '#fff',
  });
  try {
    await untilAborted(drawing.promise, signal);
  } finally {
    if (signal.aborted) drawing.cancel();
  }
}

/** How much larger than its own size a page is drawn: as wide as wanted, as far as memory allows. */
export function pageScale({ width, height }: { width: number; height: number }, wanted: number): number {
  const scale = Math.min(
    wanted / width,
    PDF_PAGE_MAX_SIDE / width,
    PDF_PAGE_MAX_SIDE / height,
    Math.sqrt(PDF_PAGE_MAX_PIXELS / (width * height)),
  );
  if (!(scale > 0 && scale < Number.POSITIVE_INFINITY)) throw unsupportedPreview();
  return scale;
}

const pdfFailure = (cause?: unknown) => new Error('Не удалось открыть PDF.', { cause });

/** The renderer explains itself in English. What it can't read, or only with a password, it never will. */
function readable(failure: unknown): unknown {
  if (!(failure instanceof Error) || /[а-я]/i.test(failure.message) || failure.name === 'AbortError') {
    return failure;
  }
  const isHopeless = failure.name === 'PasswordException' || failure.name === 'InvalidPDFException';
  return isHopeless ? unsupportedPreview(failure) : pdfFailure(failure);
}
