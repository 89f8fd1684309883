import { createRoot } from 'react-dom/client';
import './kit/look/look.css';
import { createWorkspace } from './app/create-workspace.ts';
import { MailWorkspace } from './app/mail-workspace.tsx';
import { startWorkspace } from './app/start-workspace.ts';
import { watchInput } from './kit/hands/watch-input.ts';

const root = document.getElementById('root');
if (root) {
  watchInput();
  const workspace = createWorkspace();
  // Before anything is drawn: the first list is on its way while React starts.
  startWorkspace(workspace);
  createRoot(root).render(<MailWorkspace workspace={workspace} />);
}
