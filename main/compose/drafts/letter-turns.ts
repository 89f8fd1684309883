/** Where a letter is now. Without a revision it is on this computer, otherwise on the sync service. */
export type Whereabouts = { id: string; revision?: number };

export type LetterTurns = ReturnType<typeof createLetterTurns>;

/**
 * Serialises all work on a letter except saves, and follows letters whose id has changed while a composer was open on them.
 */
export function createLetterTurns() {
  const turns = new Map<string, Promise<void>>();
  const moves = new Map<string, Whereabouts>();

  function follow(id: string, isOnService: boolean, known: Whereabouts = { id }): Whereabouts {
    const next = moves.get(id);
    if (!next || (isOnService && next.revision === undefined)) return known;
    return next.id === id ? next : follow(next.id, isOnService, next);
  }

  return {
    /** `seen` is the revision in a composer. Without one it shows a local draft, which may have moved since. */
    whereIs: (id: string, seen?: number) => (seen === undefined ? follow(id, false) : { id, revision: seen }),
    /** Follows only letters that are on the service: the text on this computer may have become another letter. */
    whereOnService: (id: string) => follow(id, true),
    /** A turn taken under the old id also holds for the new one. */
    moved(id: string, to: Whereabouts): void {
      moves.set(id, to);
      const turn = turns.get(id);
      if (turn) turns.set(to.id, turn);
    },

    isFree: (id: string) => !turns.has(id),
    /** Settles when all the work that runs now has ended. */
    async allEnded(): Promise<void> {
      await Promise.all(turns.values());
    },

    /** Runs `work` after all earlier work on the letter. A function finds a letter that may move while this waits. */
    async take<Result>(
      letter: string | (() => Whereabouts),
      work: (now: Whereabouts) => Promise<Result>,
    ): Promise<Result> {
      const find = typeof letter === 'string' ? () => ({ id: letter }) : letter;
      while (turns.has(find().id)) await turns.get(find().id);
      const now = find();
      const { promise, resolve } = Promise.withResolvers<void>();
      turns.set(now.id, promise);
      try {
        return await work(now);
      } finally {
        for (const [id, turn] of turns) if (turn === promise) turns.delete(id);
        resolve();
      }
    },
  };
}
