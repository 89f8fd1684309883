import type { FormattedMessage } from '../../shared/mail/document.ts';
import { isRecord } from '../../shared/records.ts';
import { matches } from '../../shared/text.ts';
import { safeExternalImageUrl } from '../mail/letter/external-images.ts';
import { validMessageRef } from './message-reference.ts';

const MAX_RECENT_IMAGE_MESSAGES = 24;
const MAX_IMAGES_PER_MESSAGE = 8;

export type RecentImages = ReturnType<typeof createRecentImages>;

/** Remembers the images of recent messages. Permission for one message covers only its own images. */
export function createRecentImages() {
  const messages = new Map<string, Set<string>>();
  return {
    /** Called for every message read for the page. */
    record(message: FormattedMessage): void {
      const key = imageMessageKey(message);
      if (!key) return;
      messages.delete(key);
      const urls = messageImageUrls(message.document);
      if (urls.size > 0) messages.set(key, urls);
      const [oldest] = messages.keys();
      if (oldest && messages.size > MAX_RECENT_IMAGE_MESSAGES) messages.delete(oldest);
    },
    includes(message: unknown, url: string): boolean {
      return messages.get(imageMessageKey(message) ?? '')?.has(url) ?? false;
    },
  };
}

/** Returns a key for a message, whatever its sign-in method; undefined for an invalid reference. */
function imageMessageKey(value: unknown): string | undefined {
  if (!isRecord(value)) return undefined;
  const { accountId, folder, uid, uidValidity = '' } = value;
  const isComplete = validMessageRef({ accountId, folder, uid }) && matches(uidValidity, /^\d{0,20}$/);
  return isComplete ? JSON.stringify([accountId, folder, uid, uidValidity]) : undefined;
}

/** Returns the first addresses of external images in a document, in reading order. */
function messageImageUrls(nodes: unknown, found = new Set<string>()): Set<string> {
  for (const node of Array.isArray(nodes) ? nodes : []) {
    if (found.size >= MAX_IMAGES_PER_MESSAGE) break;
    if (!isRecord(node)) continue;
    const url = safeExternalImageUrl(node.remoteImage);
    if (url) found.add(url);
    else messageImageUrls(node.children, found);
  }
  return found;
}
