import type { MailDocumentNode } from '../../shared/mail/document.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';

/** The letter whose pictures are loaded. `allowForMessage` is set if the user allowed them for this message alone. */
export type ExternalImageSource = { accountId: string; sender: string; allowForMessage?: MessageRef };

const LOADERS = 3;

/** Returns whether a letter contains pictures from the network. */
export const documentHasRemoteImages = (nodes: readonly MailDocumentNode[]) =>
  remoteImages(nodes).next().done === false;

/** Yields the addresses of a letter's pictures from the network. */
function* remoteImages(nodes: readonly MailDocumentNode[]): Generator<string> {
  for (const node of nodes) {
    if (typeof node === 'string') continue;
    if ('remoteImage' in node) yield node.remoteImage;
    else if ('children' in node) yield* remoteImages(node.children);
  }
}

/** Fetches the pictures through the main process, each address once. */
export async function loadExternalImages(
  nodes: readonly MailDocumentNode[],
  source: ExternalImageSource,
  show: (url: string, image: string) => void,
  signal: AbortSignal,
): Promise<void> {
  const waiting = new Set(remoteImages(nodes)).values();
  async function loadNext(): Promise<void> {
    // The loaders share one iterator, so each address is taken by one of them.
    for (const url of waiting) {
      const image = await requireDesktopBridge()
        .loadExternalMailImage({ ...source, url })
        .catch(() => null);
      if (signal.aborted) return;
      if (image) show(url, image);
    }
  }
  await Promise.all(Array.from({ length: LOADERS }, loadNext));
}
