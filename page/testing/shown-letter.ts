import { vi } from 'vitest';
import { cdp } from 'vitest/browser';

/** The frame that draws letters. In the program it has another origin, where the page's scripts can't read it. */
export const mailFrame = () => document.querySelector('.mail-frame') as HTMLIFrameElement;
export const letterFrame = () => mailFrame()?.contentDocument?.querySelector('iframe') as HTMLIFrameElement;
export const shownLetter = () => letterFrame()?.contentDocument as Document;
export const shownText = () => shownLetter()?.body?.textContent ?? '';

/** Clicks an element in the letter with a real mouse, as soon as it stops moving. */
export async function clickInLetter(find: () => Element | null | undefined): Promise<void> {
  let place = await vi.waitUntil(() => placeInWindow(find()));
  for (let before = ''; before !== String(place); ) {
    before = String(place);
    await new Promise((resolve) => setTimeout(resolve, 50));
    place = await vi.waitUntil(() => placeInWindow(find()));
  }
  // Importing this type would add Node's global types to the page.
  const browser = cdp() as unknown as { send(method: string, input: object): Promise<unknown> };
  const [x, y] = place;
  for (const type of ['mousePressed', 'mouseReleased']) {
    await browser.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  }
}

/** The position of the element in browser coordinates. Vitest runs the tests in a frame of its own. */
function placeInWindow(element: Element | null | undefined): [x: number, y: number] | undefined {
  if (!element) return undefined;
  let { x, y, width, height } = element.getBoundingClientRect();
  x += width / 2;
  y += height / 2;
  for (let view = element.ownerDocument.defaultView; view?.frameElement; view = view.parent as typeof view) {
    const place = view.frameElement.getBoundingClientRect();
    // Vitest scales down a viewport that is taller than the screen.
    const scale = place.width / (view.frameElement as HTMLElement).offsetWidth;
    x = place.x + x * scale;
    y = place.y + y * scale;
  }
  return [x, y];
}
