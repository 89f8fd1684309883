import { LoaderCircle } from 'lucide-react';

/** What a dialog is busy with. */
export function ProgressLine({ children }: { children: string }) {
  return (
    <p className="progress-line" role="status">
      <LoaderCircle className="spin" />
      {children}
    </p>
  );
}
