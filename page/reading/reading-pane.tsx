import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from 'react';
import { letterKey } from '../model/message-keys.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { Letter } from './letter.tsx';
import { prepareLetterFrame } from './letter-process.ts';
import { Loading } from './loading.tsx';
import { ReaderToolbar } from './reader-toolbar.tsx';
import { WelcomePane } from './welcome-pane.tsx';
import './reading.css';

/** The program's start needs every processor. After this delay, a process for the first letter is started. */
const WARM_UP_DELAY = 3_000;

export function ReadingPane() {
  const { state } = useWorkspace();
  const { openMessage, reading } = state;
  const scroller = useRef<HTMLDivElement>(null);
  const hasMoved = useRef(false);
  const openedAt = useRef(0);
  const key = openMessage && letterKey(openMessage);
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls up whenever another letter is opened
  useLayoutEffect(() => {
    // Scrolling a pane that has not moved would cost a layout of the whole page.
    if (hasMoved.current) scroller.current?.scrollTo({ top: 0 });
    hasMoved.current = false;
    openedAt.current = performance.now();
  }, [key]);
  useEffect(() => {
    const timer = setTimeout(prepareLetterFrame, WARM_UP_DELAY);
    return () => clearTimeout(timer);
  }, []);
  return (
    <section
      className="reading-pane"
      aria-label="Просмотр письма"
      data-pane="reader"
      onKeyDown={(event) => scrollByKey(event, scroller.current)}
      onMouseDown={(event) => {
        // In a narrow window, the second click of a double click on a row hits the letter that the first one opened.
        if (event.detail > 1 && event.timeStamp - openedAt.current < 600) event.preventDefault();
      }}
    >
      {openMessage ? (
        <>
          <ReaderToolbar message={openMessage} />
          <div
            ref={scroller}
            className="reader-content"
            onScroll={() => {
              hasMoved.current = true;
            }}
          >
            <Letter message={openMessage} />
          </div>
        </>
      ) : reading === 'loading' ? (
        <Loading />
      ) : (
        <WelcomePane />
      )}
    </section>
  );
}

/**
 * Scrolls the letter where the browser doesn't: with Space in the letter's frame, which is as tall as its text, and with the
 * Page keys while the toolbar has the focus.
 */
function scrollByKey(event: KeyboardEvent, scroller: HTMLElement | null): void {
  const { key, shiftKey, currentTarget } = event;
  const target = event.target as Element;
  // Keys pressed in an open menu arrive here, too.
  if (!scroller || !currentTarget.contains(target)) return;
  const isInToolbar = !scroller.contains(target);
  let pages = 0;
  if (key === ' ' && target.matches('iframe')) pages = shiftKey ? -1 : 1;
  if (key === 'PageDown' && isInToolbar) pages = 1;
  if (key === 'PageUp' && isInToolbar) pages = -1;
  if (pages === 0) return;
  event.preventDefault();
  // The buttons below the letter cover the end of the pane.
  scroller.scrollBy({ top: pages * 0.8 * scroller.clientHeight });
}
