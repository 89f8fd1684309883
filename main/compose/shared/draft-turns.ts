import { UserError } from '../../../shared/user-error.ts';

export type DraftTurns = ReturnType<typeof createDraftTurns>;

/** Keeps what the user does with a local draft apart from its move to the service. */
export function createDraftTurns() {
  const running = new Map<string, number>();
  const moving = new Set<string>();
  const renamed = new Map<string, string>();

  return {
    /** The draft that somebody means who began to write on it under this id. */
    idOf: (id: string) => renamed.get(id) ?? id,
    rename: (id: string, newId: string) => void renamed.set(id, newId),
    /** From now on another draft of this computer has the id. */
    reuse: (id: string) => void renamed.delete(id),

    isFree: (id: string) => !running.has(id) && !moving.has(id),

    async local<Result>(id: string | undefined, work: () => Promise<Result>): Promise<Result> {
      if (id === undefined) return work();
      if (moving.has(id)) {
        throw new UserError('Черновик переносится в Velmora Sync. Откройте его из обновлённого списка.');
      }
      running.set(id, (running.get(id) ?? 0) + 1);
      try {
        return await work();
      } finally {
        const left = (running.get(id) ?? 1) - 1;
        if (left > 0) running.set(id, left);
        else running.delete(id);
      }
    },

    async move<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
      moving.add(id);
      try {
        return await work();
      } finally {
        moving.delete(id);
      }
    },
  };
}
