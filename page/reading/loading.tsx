/*
 * Shows a spinner with a short text for a letter being loaded.
 */
import { LoaderCircle } from 'lucide-react';

export function Loading() {
  return (
    <p className="reader-loading">
      <LoaderCircle className="spin" />
      Загружаем письмо…
    </p>
  );
}
