import { RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { FailureGuard } from '../kit/failure-guard.tsx';
import { useWorkspaceValue, type Workspace } from '../workspace/workspace.ts';
import './guarded-part.css';

type Props = {
  children: ReactNode;
  /** What is drawn. When that is something else, it is tried again without being asked. */
  shown?: (workspace: Workspace) => unknown;
};

/** A part of the window that can't be drawn says so, and leaves the others as they are. */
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
