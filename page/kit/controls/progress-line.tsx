/*
 * Shows a spinner beside a text that screen readers announce without interrupting.
 */
import { LoaderCircle } from 'lucide-react';

export function ProgressLine({ children }: { children: string }) {
  return (
    <p className="progress-line" role="status">
      <LoaderCircle className="spin" />
      {children}
    </p>
  );
}
