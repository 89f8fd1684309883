import { connectCalls } from '../kit/process/port-calls.ts';
import { openFileFrame } from './file-frame.ts';
import type { PdfFrameCalls, PdfPageCalls, PdfResource } from './frame/pdf-calls.ts';
import { unsupportedPreview } from './preview-data.ts';

export type PdfFile = {
  kind: 'pdf';
  pages: number;
  /** Draws a page, counted from 1, `width` layout pixels wide. */
  render(canvas: HTMLCanvasElement, page: number, width: number, signal: AbortSignal): Promise<void>;
  close(): void;
};
/** The folders of the character maps and fonts that a PDF file may need. */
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
  const connect = (port: MessagePort) => connectCalls<PdfFrameCalls, PdfPageCalls>(port, { load });
  const frame = openFileFrame('pdf.html', connect, pdfFailure);
  const limited = <Answer>(caller: AbortSignal, answer: Promise<Answer>) =>
    frame.limited(caller, answer).catch((failure) => {
      throw readable(failure);
    });

  let pages: number;
  try {
    pages = await limited(signal, frame.ask('open', { data }));
  } catch (failure) {
    frame.close();
    throw failure;
  }
  return {
    kind: 'pdf',
    pages,
    close: frame.close,
    async render(canvas, number, width, caller) {
      if (!(width > 0 && width < Number.POSITIVE_INFINITY)) throw unsupportedPreview();
      const density = Math.min(Math.max(window.devicePixelRatio || 1, 1), 2);
      const drawn = await limited(caller, frame.ask('draw', { number, width: width * density }));
      canvas.width = drawn.width;
      canvas.height = drawn.height;
      canvas.style.width = `${Math.ceil(drawn.width / density)}px`;
      canvas.style.height = `${Math.ceil(drawn.height / density)}px`;
      canvas.getContext('2d')?.putImageData(new ImageData(drawn.pixels, drawn.width), 0, 0);
    },
  };
}

const pdfFailure = (cause?: unknown) => new Error('Не удалось открыть PDF.', { cause });

/** Replaces the renderer's English errors. For damaged files and those with a password, trying again won't help. */
function readable(failure: unknown): unknown {
  if (!(failure instanceof Error) || /[а-я]/i.test(failure.message) || failure.name === 'AbortError') {
    return failure;
  }
  const isHopeless = failure.name === 'PasswordException' || failure.name === 'InvalidPDFException';
  return isHopeless ? unsupportedPreview(failure) : pdfFailure(failure);
}
