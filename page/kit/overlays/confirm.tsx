import { createRoot } from 'react-dom/client';
import { Modal } from './modal.tsx';

type Options = { confirm?: string; destructive?: boolean };

/**
 * Asks before a destructive step and returns whether to continue. `window.confirm` can't be used: the program
 * controls its window over DevTools, where it would block the page without being shown.
 */
export function confirmStep(question: string, options: Options = {}): Promise<boolean> {
  const { confirm = 'Продолжить', destructive = false } = options;
  const [, title = question, details = ''] = /^(.*?\?)\s+(.+)$/s.exec(question) ?? [];
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  return new Promise((resolve) => {
    function answer(confirmed: boolean) {
      root.unmount();
      place.remove();
      resolve(confirmed);
    }
    root.render(
      <Modal title={title} onClose={() => answer(false)}>
        {details && <p>{details}</p>}
        <div className="modal-actions">
          <button type="button" className="button" onClick={() => answer(false)}>
            Отмена
          </button>
          <button
            type="button"
            className={destructive ? 'button danger' : 'button primary'}
            onClick={() => answer(true)}
          >
            {confirm}
          </button>
        </div>
      </Modal>,
    );
  });
}
