import { vi } from 'vitest';
import { cdp } from 'vitest/browser';

/**
 * What the open letter shows, in the document that draws letters. In the program that one lies at an address
 * of its own, and no script of the page could look into it.
 */
export const mailFrame = () => document.querySelector('.mail-frame') as HTMLIFrameElement;
export const letterFrame = () => mailFrame()?.contentDocument?.querySelector('iframe') as HTMLIFrameElement;
export const shownLetter = () => letterFrame()?.contentDocument as Document;
export const shownText = () => shownLetter()?.body?.textContent ?? '';

/** Clicks something in the letter as a mouse does, once it stays where it is. */
export async function clickInLetter(find: () => Element | null | undefined): Promise<void> {
  let place = await vi.waitUntil(() => placeInWindow(find()));
  for (let before = ''; before !== String(place); ) {
    before = String(place);
    await new Promise((resolve) => setTimeout(resolve, 50));
    place = await vi.waitUntil(() => placeInWindow(find()));
  }
  // Its type would bring the global types of Node into the page.
  const browser = cdp() as unknown as { send(method: string, input: object): Promise<unknown> };
  const [x, y] = place;
  for (const type of ['mousePressed', 'mouseReleased']) {
    await browser.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  }
}

/** A place in the element as the browser counts, for which the tests themselves are in a frame. */
function placeInWindow(element: Element | null | undefined): [x: number, y: number] | undefined {
  if (!element) return undefined;
  let { x, y, width, height } = element.getBoundingClientRect();
  x += width / 2;
  y += height / 2;
  for (let view = element.ownerDocument.defaultView; view?.frameElement; view = view.parent as typeof view) {
    const place = view.frameElement.getBoundingClientRect();
    // A window that is taller than the screen is shown smaller.
    const scale = place.width / (view.frameElement as HTMLElement).offsetWidth;
    x = place.x + x * scale;
    y = place.y + y * scale;
  }
  return [x, y];
}
