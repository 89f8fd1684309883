import { AnnotationMode, getDocument, type PDFDocumentProxy, type RenderTask } from 'pdfjs-dist';
// With this module loaded, the PDF renderer needs no worker.
import 'pdfjs-dist/build/pdf.worker.mjs';
import { receivePagePort } from '../../kit/process/page-port.ts';
import { connectCalls } from '../../kit/process/port-calls.ts';
import { pageScale } from '../page-scale.ts';
import type { DrawnPage, PdfFrameCalls, PdfPageCalls, PdfResource } from './pdf-calls.ts';

const MAX_IMAGE_PIXELS = 24_000_000;
const MAX_CANVAS_BYTES = 33_554_432;

/**
 * Reads and draws one PDF file in a hidden process of its own, because a few bytes can demand gigabytes of memory or
 * minutes of drawing. The window gets the finished pixels.
 */
receivePagePort(serve);

// The renderer draws step by step in animation frames, which a hidden frame doesn't get. Messages take their place.
const pieces = new MessageChannel();
const waiting: FrameRequestCallback[] = [];
pieces.port1.onmessage = () => waiting.shift()?.(performance.now());
window.requestAnimationFrame = (draw) => {
  pieces.port2.postMessage(undefined);
  return waiting.push(draw);
};

function serve(port: MessagePort): void {
  let file: PDFDocumentProxy | undefined;
  let drawing: RenderTask | undefined;

  const ask = connectCalls<PdfPageCalls, PdfFrameCalls>(port, {
    async open({ data }) {
      file = await getDocument({
        data,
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
        BinaryDataFactory: PageResources,
        verbosity: 0,
      }).promise;
      return file.numPages;
    },

    async draw({ number, width }) {
      if (!file) throw new Error('No file is open');
      const page = await file.getPage(number);
      const viewport = page.getViewport({ scale: pageScale(page.getViewport({ scale: 1 }), width) });
      const canvas = document.createElement('canvas');
      canvas.width = Math.max(Math.floor(viewport.width), 1);
      canvas.height = Math.max(Math.floor(viewport.height), 1);
      drawing?.cancel();
      drawing = page.render({
        canvas,
        viewport,
        annotationMode: AnnotationMode.DISABLE,
        background: '#fff',
      });
      try {
        await drawing.promise;
        return takePixels(canvas);
      } finally {
        page.cleanup();
      }
    },
  });

  class PageResources {
    fetch = (resource: PdfResource) => ask('load', resource);
  }
}

function takePixels(canvas: HTMLCanvasElement): DrawnPage {
  const { width, height } = canvas;
  const pixels = canvas.getContext('2d')?.getImageData(0, 0, width, height).data;
  // Frees the canvas's memory at once.
  canvas.width = 0;
  canvas.height = 0;
  if (!pixels) throw new Error('No picture could be taken');
  return { width, height, pixels };
}
