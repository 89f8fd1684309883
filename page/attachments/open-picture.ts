import { connectCalls } from '../kit/process/port-calls.ts';
import { openFileFrame } from './file-frame.ts';
import type { PictureFrameCalls } from './frame/picture-calls.ts';
import { brokenPicture } from './preview-data.ts';

export type ImageFile = {
  kind: 'image';
  width: number;
  height: number;
  /** The frame that shows the picture; it fills the size it is given. */
  element: HTMLIFrameElement;
  /** Aborted when the file is no longer shown. */
  ended: AbortSignal;
  close(): void;
};

/** Opens a picture in a process of its own, which ends with the preview. The window's process never decodes it. */
export async function openPicture(picture: Blob, signal: AbortSignal): Promise<ImageFile> {
  const connect = (port: MessagePort) => connectCalls<PictureFrameCalls, object>(port, {});
  const frame = openFileFrame('picture.html', connect, brokenPicture);
  const { element, ended, close } = frame;
  try {
    const size = await frame.limited(signal, frame.ask('show', { picture }));
    return { kind: 'image', ...size, element, ended, close };
  } catch (failure) {
    close();
    signal.throwIfAborted();
    throw brokenPicture(failure);
  }
}
