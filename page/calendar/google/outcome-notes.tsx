/*
 * Shows the error and the status line independently, so both can appear at once; while busy, the
 * progress text takes the notice's place.
 */
import { InlineError } from '../../kit/controls/inline-error.tsx';

type Props = { isBusy: boolean; error: string; notice: string };

/** Explains a change that Google has not confirmed. */
export function OutcomeNotes({ isBusy, error, notice }: Props) {
  return (
    <>
      {error && <InlineError>{error}</InlineError>}
      {(isBusy || notice) && (
        <p className="note" role="status">
          {isBusy ? 'Проверяем состояние события…' : notice}
        </p>
      )}
    </>
  );
}
