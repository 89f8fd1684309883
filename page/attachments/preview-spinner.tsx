/*
 * Shows a turning icon beside a text that screen readers announce.
 */
import { LoaderCircle } from 'lucide-react';

export function PreviewSpinner({ children }: { children: string }) {
  return (
    <p className="preview-spinner" role="status">
      <LoaderCircle className="spin" />
      {children}
    </p>
  );
}
