/** Where a letter is now. With a revision it is on the sync service, as this computer has last seen or written it there. */
export type Whereabouts = { id: string; revision?: number };

export type LetterTurns = ReturnType<typeof createLetterTurns>;

/**
 * Lets one thing at a time be done with a letter, saves excepted, and knows where the letters are that somebody began to
 * write under another id.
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
    /** A composer that has `seen` no revision began with a draft of this computer, which may have moved since. */
    whereIs: (id: string, seen?: number) => (seen === undefined ? follow(id, false) : { id, revision: seen }),
    /** The letter of the service under this id: what became of its text here may be another letter. */
    whereOnService: (id: string) => follow(id, true),
    /** A turn that was taken under the old id also holds for the new one. */
    moved(id: string, to: Whereabouts): void {
      moves.set(id, to);
      const turn = turns.get(id);
      if (turn) turns.set(to.id, turn);
    },

    isFree: (id: string) => !turns.has(id),
    /** Settles when nothing is done any more with any letter with which something is done now. */
    async allEnded(): Promise<void> {
      await Promise.all(turns.values());
    },

    /** Does something with the letter once everybody before has done. */
    async take<Result>(
      find: () => Whereabouts,
      work: (now: Whereabouts) => Promise<Result>,
    ): Promise<Result> {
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
