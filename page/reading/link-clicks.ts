import type { MailDocumentNode } from '../../shared/mail/document.ts';

/** The click reaches this window on another way than what comes of it in the letter. */
const CLICK_TIMEOUT_MS = 300;
/** A double click opens one page. */
const NEXT_LINK_MS = 500;

let lastOpened = Number.NEGATIVE_INFINITY;

/**
 * Whether the process of a letter may open an address. It could have been taken over, so what it says doesn't count, but
 * what the page has sent it, and where the browser has seen the user press something.
 */
export async function mayOpenLink(
  address: string,
  letter: readonly MailDocumentNode[],
  frame: Element,
): Promise<boolean> {
  if (!hasLink(letter, address)) return false;
  const latest = performance.now() + CLICK_TIMEOUT_MS;
  while (!isPressed(frame)) {
    if (performance.now() > latest) return false;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  if (performance.now() - lastOpened < NEXT_LINK_MS) return false;
  lastOpened = performance.now();
  return true;
}

const isPressed = (frame: Element) => document.activeElement === frame && navigator.userActivation.isActive;

const hasLink = (nodes: readonly MailDocumentNode[], address: string): boolean =>
  nodes.some(
    (node) =>
      typeof node !== 'string' &&
      'children' in node &&
      (('link' in node && node.link === address) || hasLink(node.children, address)),
  );
