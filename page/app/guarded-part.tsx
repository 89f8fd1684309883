import { RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { FailureGuard } from '../kit/overlays/failure-guard.tsx';
import { useWorkspaceValue, type Workspace } from '../workspace/workspace.ts';
import './guarded-part.css';

type Props = {
  children: ReactNode;
  /** The value that the part draws. When it changes, a part that failed is drawn again. */
  shown?: (workspace: Workspace) => unknown;
};

/** If one part of the window can't be drawn, it says so, and the other parts stay usable. */
export function GuardedPart({ children, shown = () => undefined }: Props) {
  const content = useWorkspaceValue(shown);
  return (
    <FailureGuard
      shown={content}
      instead={(again) => (
        <div className="failed-part" role="alert">
          <p>Не удалось показать эту часть окна. Письма и черновики остались на месте.</p>
          <button type="button" className="button" onClick={again}>
            <RotateCw />
            Повторить
          </button>
        </div>
      )}
    >
      {children}
    </FailureGuard>
  );
}
