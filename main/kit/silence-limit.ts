/**
 * Ends a request when nothing has come for so long. What keeps flowing is never cut off, however slow the line: call
 * `onData` whenever something arrives, and `end` when all is there.
 */
export function silenceLimit(milliseconds: number, cancellation: AbortSignal | undefined) {
  const silence = new AbortController();
  const tooLate = new DOMException('The operation was aborted due to timeout', 'TimeoutError');
  const timer = setTimeout(() => silence.abort(tooLate), milliseconds);
  return {
    signal: cancellation ? AbortSignal.any([silence.signal, cancellation]) : silence.signal,
    onData: () => void timer.refresh(),
    end: () => clearTimeout(timer),
  };
}
