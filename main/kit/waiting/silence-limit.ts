/**
 * Aborts a request when no data has arrived for this long. A slow download is never cut off: call `onData` for each
 * part and `end` at the end.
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
