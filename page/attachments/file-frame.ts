import { untilAborted } from '../../shared/until-aborted.ts';
import { createProcessFrame, newFrameProcess } from '../kit/process/frame-process.ts';

/** The documents that show files in a frame. */
type FileDocument = 'pdf.html' | 'picture.html';

const ANSWER_TIMEOUT_MS = 20_000;

let spare: { shownBy: FileDocument; frame: ReturnType<typeof createProcessFrame> } | undefined;

/** Starts the frame's process early, such as when the pointer reaches the button: that takes as long as the drawing. */
export function prepareFileFrame(shownBy: FileDocument) {
  if (spare?.shownBy === shownBy && spare.frame.element.isConnected) return spare.frame;
  dropFileFrame();
  const frame = createProcessFrame(newFrameProcess(), shownBy);
  void frame.ended.then(() => frame.element.remove());
  document.body.append(frame.element);
  spare = { shownBy, frame };
  return frame;
}

export function dropFileFrame(): void {
  spare?.frame.element.remove();
  spare = undefined;
}

/**
 * Opens a frame with a process of its own for one file. `connect` returns the functions that the process offers;
 * `failure` returns the error for the user if the process ends or doesn't answer.
 */
export function openFileFrame<Ask>(
  shownBy: FileDocument,
  connect: (port: MessagePort) => Ask,
  failure: () => Error,
) {
  const { element, loaded, ended: gone } = prepareFileFrame(shownBy);
  spare = undefined;
  const { port1: port, port2 } = new MessageChannel();
  void loaded.then(() => {
    // `*` is safe here: the frame can show only its one document, whose address only the shell knows.
    element.contentWindow?.postMessage(undefined, '*', [port2]);
  });
  const ended = new AbortController();
  ended.signal.addEventListener('abort', () => {
    port.close();
    element.remove();
  });
  void gone.then(() => ended.abort(failure()));

  return {
    element,
    ask: connect(port),
    /** Aborted when the file is no longer shown, for whatever reason. */
    ended: ended.signal,
    close: () => ended.abort(new DOMException('Вложение уже закрыто.', 'AbortError')),
    /** Waits for an answer until the caller aborts, the time is up or the process ends. */
    async limited<Answer>(caller: AbortSignal, answer: Promise<Answer>): Promise<Answer> {
      const timer = setTimeout(() => ended.abort(failure()), ANSWER_TIMEOUT_MS);
      try {
        return await untilAborted(answer, AbortSignal.any([caller, ended.signal]));
      } finally {
        clearTimeout(timer);
      }
    },
  };
}
