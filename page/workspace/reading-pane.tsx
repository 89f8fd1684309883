/*
 * Draws the reading pane from the workspace state. An open message wins over `reading`, so the
 * loading sign appears only while no message is open.
 */
import { messageKey } from '../messages/message-keys.ts';
import { Letter, Loading } from './letter.tsx';
import { ReaderToolbar } from './reader-toolbar.tsx';
import { WelcomePane } from './welcome-pane.tsx';
import { useWorkspace } from './workspace.ts';

export function ReadingPane() {
  const { state } = useWorkspace();
  const { openMessage, reading } = state;
  // The key remounts the content when another message opens, so its scroll position and component
  // state don't carry over.
  return (
    <main className="reading-pane" aria-label="Просмотр письма" data-pane="reader">
      {openMessage ? (
        <>
          <ReaderToolbar message={openMessage} />
          <div className="reader-content" key={messageKey(openMessage)}>
            <Letter message={openMessage} />
          </div>
        </>
      ) : reading === 'loading' ? (
        <Loading />
      ) : (
        <WelcomePane />
      )}
    </main>
  );
}
