import { UserError } from '../../../shared/user-error.ts';

/** Allows one browser sign-in at a time, which can be cancelled at any moment. */
export function createSignInAttempts(texts: { alreadyOpen: string; cancelled: () => UserError }) {
  let pending: AbortController | undefined;

  return {
    cancel() {
      pending?.abort(texts.cancelled());
    },

    async run<Result>(signIn: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
      if (pending) throw new UserError(texts.alreadyOpen);
      const attempt = new AbortController();
      pending = attempt;
      try {
        return await signIn(attempt.signal);
      } catch (error) {
        // After a cancel, the error of the interrupted step is replaced by the cancellation.
        attempt.signal.throwIfAborted();
        throw error;
      } finally {
        pending = undefined;
      }
    },
  };
}
