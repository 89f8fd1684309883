import { createRoot } from 'react-dom/client';
import './kit/look.css';
import { MailWorkspace } from './workspace/mail-workspace.tsx';

const root = document.getElementById('root');
if (root) createRoot(root).render(<MailWorkspace />);
