import type { IpcMainEvent, IpcMainInvokeEvent, WebContents, WebFrameMain } from 'electron';
import type { PageBridge, PageFrame } from '../desktop-shell.ts';
import { BRIDGE_CHANNEL, CALL_CHANNEL, ZOOM_CHANNEL } from './page-channels.ts';

/** Gives the page its bridge and answers its calls. Electron identifies the caller. */
export function answerPage(contents: WebContents, { values, onCall }: PageBridge): void {
  const { ipc } = contents;
  ipc.on(BRIDGE_CHANNEL, (event) => {
    event.returnValue = values;
  });
  ipc.handle(CALL_CHANNEL, async (event, name: string, input?: string) => {
    const value = await onCall({
      caller: callerOf(event),
      name,
      input: input === undefined ? undefined : JSON.parse(input),
    });
    return JSON.stringify(value);
  });
  ipc.on(ZOOM_CHANNEL, (event, factor: number) => {
    if (callerOf(event).isTopFrame) contents.setZoomFactor(factor);
  });
}

const callerOf = ({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent) =>
  describeFrame(sender, senderFrame);

/** Describes a frame. A frame that has gone or is being replaced has no address. */
export function describeFrame(contents: WebContents, frame: WebFrameMain | null): PageFrame {
  const isThere = frame !== null && !frame.isDestroyed() && !frame.detached;
  return {
    page: String(contents.id),
    isTopFrame: isThere && frame.parent === null,
    address: isThere ? frame.url : undefined,
  };
}
