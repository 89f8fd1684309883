import type { MailDocumentNode } from '../../shared/mail/document.ts';

/** How long to wait for the browser to report the click, which may arrive after the letter's own message. */
const CLICK_TIMEOUT_MS = 300;
/** Within this time a second click on the same link is part of a double click, which opens only one page. */
const DOUBLE_CLICK_MS = 500;

let last = { address: '', at: 0 };

/**
 * Returns whether a letter's process may open an address. The process may have been taken over, so its word isn't
 * trusted: the address must be in the letter that the page sent, and the browser must have seen a click in the frame.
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
  const at = performance.now();
  if (address === last.address && at - last.at < DOUBLE_CLICK_MS) return false;
  last = { address, at };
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
