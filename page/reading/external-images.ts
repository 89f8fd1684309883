import type { MessageRef } from '../../shared/mail/message.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { type ImagePlaceholder, imageElement, isImageData } from './letter-document.ts';

/** Whose pictures are loaded. `allowForMessage` is there when the user allowed them for this message alone. */
export type ExternalImageSource = { accountId: string; sender: string; allowForMessage?: MessageRef };

const LOADERS = 3;

/** Fetches the pictures through the main process, each address once, and puts them into the letter. */
export async function loadExternalImages(
  letter: Document,
  placeholders: readonly ImagePlaceholder[],
  source: ExternalImageSource,
  signal: AbortSignal,
): Promise<void> {
  const waiting = Map.groupBy(placeholders, ({ node }) => node.remoteImage).entries();
  async function loadNext(): Promise<void> {
    // The loaders share one iterator, so each address is taken by one of them.
    for (const [url, places] of waiting) {
      const image = await requireDesktopBridge()
        .loadExternalMailImage({ ...source, url })
        .catch(() => null);
      if (signal.aborted) return;
      if (!isImageData(image)) continue;
      for (const { element, node } of places) element.replaceWith(imageElement(letter, node, image));
    }
  }
  await Promise.all(Array.from({ length: LOADERS }, loadNext));
}
