import { createRoot } from 'react-dom/client';
import './kit/theme.css';
import './kit/controls.css';
import { MailWorkspace } from './workspace/mail-workspace.tsx';

const root = document.getElementById('root');
if (root) createRoot(root).render(<MailWorkspace />);
