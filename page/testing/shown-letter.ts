/**
 * What the open letter shows, in the document that draws letters. In the program that one lies at an address
 * of its own, and no script of the page could look into it.
 */
export const mailFrame = () => document.querySelector('.mail-frame') as HTMLIFrameElement;
export const letterFrame = () => mailFrame()?.contentDocument?.querySelector('iframe') as HTMLIFrameElement;
export const shownLetter = () => letterFrame()?.contentDocument as Document;
export const shownText = () => shownLetter()?.body?.textContent ?? '';
