export type DraftTurns = ReturnType<typeof createDraftTurns>;

type Turn = { end: Promise<unknown>; allowsWriting: boolean };

/** Keeps what the user does with a local draft apart from its move to the service. */
export function createDraftTurns() {
  const running = new Map<string, number>();
  const moving = new Map<string, Turn>();
  const renamed = new Map<string, string>();
  const idOf = (id: string) => renamed.get(id) ?? id;

  async function whileHere<Result>(id: string, work: (id: string) => Promise<Result>): Promise<Result> {
    running.set(id, (running.get(id) ?? 0) + 1);
    try {
      return await work(id);
    } finally {
      const left = (running.get(id) ?? 1) - 1;
      if (left > 0) running.set(id, left);
      else running.delete(id);
    }
  }

  return {
    /** The draft that somebody means who began to write on it under this id. */
    idOf,
    rename: (id: string, newId: string) => void renamed.set(id, newId),
    /** From now on another draft of this computer has the id. */
    reuse: (id: string) => void renamed.delete(id),

    isFree: (id: string) => !running.has(id) && !moving.has(id),

    /** The work waits for the end of a move, and is given the id that the draft has then. */
    async local<Result>(id: string, work: (id: string) => Promise<Result>): Promise<Result> {
      for (let turn = moving.get(idOf(id)); turn; turn = moving.get(idOf(id))) await turn.end;
      return whileHere(idOf(id), work);
    },

    /** What is typed while large files travel to the service is stored here at once, and follows them. */
    async write<Result>(id: string, work: (id: string) => Promise<Result>): Promise<Result> {
      for (let turn = moving.get(idOf(id)); turn && !turn.allowsWriting; turn = moving.get(idOf(id))) {
        await turn.end;
      }
      return whileHere(idOf(id), work);
    },

    async move<Result>(id: string, work: () => Promise<Result>, allowsWriting = false): Promise<Result> {
      const { promise: end, resolve } = Promise.withResolvers<void>();
      const turn = { end, allowsWriting };
      moving.set(id, turn);
      try {
        return await work();
      } finally {
        if (moving.get(id) === turn) moving.delete(id);
        resolve();
      }
    },
  };
}
