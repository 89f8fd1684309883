import { createRoot } from 'react-dom/client';
import './kit/look.css';
import { MailWorkspace } from './app/mail-workspace.tsx';

const root = document.getElementById('root');
if (root) createRoot(root).render(<MailWorkspace />);
