import { createProcessFrame, newFrameProcess } from '../kit/frame-process.ts';

type PdfFrame = ReturnType<typeof createProcessFrame>;
let spare: PdfFrame | undefined;

/** A process takes as long to start as a PDF file to draw. It may begin while the pointer is still on its way to the click. */
export function preparePdfFrame(): void {
  if (spare?.element.isConnected) return;
  const frame = createProcessFrame(newFrameProcess(), 'pdf.html');
  void frame.ended.then(() => frame.element.remove());
  document.body.append(frame.element);
  spare = frame;
}

/** Each file has a process of its own. */
export function takePdfFrame(): PdfFrame {
  preparePdfFrame();
  const taken = spare as PdfFrame;
  spare = undefined;
  return taken;
}

export function dropPdfFrame(): void {
  spare?.element.remove();
  spare = undefined;
}
