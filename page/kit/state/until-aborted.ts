/** Waits for an answer until `signal` is aborted. */
export async function untilAborted<Answer>(answer: Promise<Answer>, signal: AbortSignal): Promise<Answer> {
  const { promise: interrupted, reject } = Promise.withResolvers<never>();
  const abort = () => reject(signal.reason);
  signal.addEventListener('abort', abort);
  // A signal that was aborted earlier fires no further event, so reject here.
  if (signal.aborted) abort();
  try {
    return await Promise.race([answer, interrupted]);
  } finally {
    // Otherwise a long-lived signal would gather one listener per call.
    signal.removeEventListener('abort', abort);
  }
}
