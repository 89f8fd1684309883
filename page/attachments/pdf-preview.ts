import { connectCalls } from '../kit/port-calls.ts';
import { untilAborted } from '../kit/until-aborted.ts';
import type { PdfFrameCalls, PdfPageCalls, PdfResource } from './frame/pdf-calls.ts';
import type { PdfFile } from './open-preview.ts';
import { takePdfFrame } from './pdf-process.ts';
import { unsupportedPreview } from './preview-data.ts';

const PREVIEW_TIMEOUT_MS = 20_000;

/** Where the character maps and fonts lie that a PDF file may ask for. */
const FOLDERS = { cMapUrl: 'cmaps', standardFontDataUrl: 'standard_fonts' };

async function load({ kind, filename }: PdfResource): Promise<Uint8Array<ArrayBuffer>> {
  if (!Object.hasOwn(FOLDERS, kind) || !/^[\w-][\w.-]*$/.test(filename)) throw new Error('No such resource');
  const response = await fetch(new URL(`pdf/${FOLDERS[kind]}/${filename}`, document.baseURI));
  if (!response.ok) throw new Error('No such resource');
  return new Uint8Array(await response.arrayBuffer());
}

/** Opens a PDF file in a process of its own, which ends with the preview. */
export async function openPdfPreview(data: Uint8Array<ArrayBuffer>, signal: AbortSignal): Promise<PdfFile> {
  signal.throwIfAborted();
  const frame = takePdfFrame();
  const { port1: port, port2 } = new MessageChannel();
  const ask = connectCalls<PdfFrameCalls, PdfPageCalls>(port, { load });
  void frame.loaded.then(() => {
    // The frame shows nothing but its one document, whose address only the shell knows.
    frame.element.contentWindow?.postMessage(undefined, '*', [port2]);
  });
  const ended = new AbortController();
  void frame.ended.then(() => ended.abort(pdfFailure()));

  let isClosed = false;
  function close(): void {
    isClosed = true;
    port.close();
    frame.element.remove();
  }

  /** Waits for an answer that the user, the deadline or the end of the process may cut short. */
  async function limited<Answer>(caller: AbortSignal, answer: Promise<Answer>): Promise<Answer> {
    const timer = setTimeout(() => ended.abort(pdfFailure()), PREVIEW_TIMEOUT_MS);
    try {
      return await untilAborted(answer, AbortSignal.any([caller, ended.signal]));
    } catch (failure) {
      if (ended.signal.aborted) close();
      throw readable(failure);
    } finally {
      clearTimeout(timer);
    }
  }

  let pages: number;
  try {
    pages = await limited(signal, ask('open', { data }));
  } catch (failure) {
    close();
    throw failure;
  }
  return {
    kind: 'pdf',
    pages,
    close,
    async render(canvas, number, width, caller) {
      if (isClosed) throw new DOMException('Вложение уже закрыто.', 'AbortError');
      if (!(width > 0 && width < Number.POSITIVE_INFINITY)) throw unsupportedPreview();
      const density = Math.min(Math.max(window.devicePixelRatio || 1, 1), 2);
      const drawn = await limited(caller, ask('draw', { number, width: width * density }));
      canvas.width = drawn.width;
      canvas.height = drawn.height;
      canvas.style.width = `${Math.ceil(drawn.width / density)}px`;
      canvas.style.height = `${Math.ceil(drawn.height / density)}px`;
      canvas.getContext('2d')?.putImageData(new ImageData(drawn.pixels, drawn.width), 0, 0);
    },
  };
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
