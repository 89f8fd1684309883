import { type MessagePlace, PROVISIONAL } from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import { folderJobs, oldPathOf, pathAfter } from './folder-paths.ts';
import type { MailMutationJob, QueuedMessage } from './mail-mutation.ts';
import { isProvisional } from './numbering.ts';
import { isPending } from './queued-jobs.ts';

/** Identifies a message by its place. A provisional UID is unique, even if its folder is renamed. */
export function placeKey({ folder, uidValidity, uid, methodEpoch }: MessagePlace): string {
  if (uidValidity === PROVISIONAL) return `${PROVISIONAL}:${uid}`;
  return `${uidValidity}:${uid}:${methodEpoch ?? 0}:${folder}`;
}

export function unknownPlace(): UserError {
  return new UserError('Почтовый сервер не подтвердил новый адрес письма. Обновите папку.', {
    code: 'MAIL_MUTATION_REFERENCE',
  });
}

/**
 * Returns a function that finds the current place on the server of a message shown by the page, even if the page has
 * an older place. A queued move hasn't happened yet; for an applied one, the new place was recorded. If the server
 * never reported the new UID, the result only gives the folder (see `isProvisional`). `latest` translates older names of
 * folders; see `latestPath`.
 */
export function createPlaceFinder(
  jobs: readonly MailMutationJob[],
  latest = (folder: string) => folder,
): (ref: MessagePlace) => MessagePlace {
  const { bySource, byTarget } = indexMoves(jobs);
  const latestPaths = new Map<string, string>();
  const renames = jobs.flatMap((job, position) =>
    job.folderChange && isPending(job) ? [{ job, position }] : [],
  );

  function withLatestPath(ref: MessagePlace): MessagePlace {
    const folder = latestPaths.get(ref.folder) ?? latest(ref.folder);
    latestPaths.set(ref.folder, folder);
    return { ...ref, folder };
  }

  function moveFrom(place: MessagePlace, after: number): Move | undefined {
    const moves = bySource.get(placeKey(place));
    return moves?.find(({ position }) => position > after);
  }

  /** The page may use the message's provisional place while a later move uses the place reported by the server. */
  function moveFromReal(place: MessagePlace, after: number): Move | undefined {
    const brought = isProvisional(place) ? byTarget.get(placeKey(place))?.at(-1) : undefined;
    const real = brought?.message.real;
    return brought && real && moveFrom(withLatestPath(real), Math.max(after, brought.position));
  }

  /** Returns the place under which listings show the message after all jobs. */
  function lastPlace(ref: MessagePlace): MessagePlace {
    let place = withLatestPath(ref);
    let position = -1;
    for (;;) {
      const move = moveFrom(place, position) ?? moveFromReal(place, position);
      if (!move) return place;
      position = move.position;
      place = move.lastPlace;
    }
  }

  return (ref) => {
    let place = lastPlace(ref);
    let end = jobs.length;
    for (;;) {
      const move = byTarget.get(placeKey(place))?.findLast(({ position }) => position < end);
      const start = move?.position ?? -1;
      const rename = renames.findLast(
        ({ job, position }) =>
          position < end && position > start && oldPathOf(job, place.folder) !== undefined,
      );
      if (rename) {
        end = rename.position;
        place = { ...place, folder: oldPathOf(rename.job, place.folder) ?? place.folder };
      } else if (move?.message.real) {
        return { ...place, ...move.message.real };
      } else if (move && isPending(move.job)) {
        end = move.position;
        place = move.message.source;
      } else {
        return place;
      }
    }
  };
}

type Move = {
  position: number;
  job: MailMutationJob;
  message: QueuedMessage;
  /** The target with the name that its folder has after all jobs. */
  lastPlace: MessagePlace;
};

function indexMoves(jobs: readonly MailMutationJob[]) {
  const bySource = new Map<string, Move[]>();
  const byTarget = new Map<string, Move[]>();
  // Applied jobs use the server's current folder names. Pending ones use the names from when they were queued.
  const folderChanges = folderJobs(jobs).filter(isPending);
  for (const [position, job] of jobs.entries()) {
    if (job === folderChanges[0]) folderChanges.shift();
    const atTheEnd = (ref: MessagePlace) => ({ ...ref, folder: pathAfter(folderChanges, ref.folder) });
    for (const message of job.messages ?? []) {
      const { source, target } = message;
      if (!target) continue;
      const move = { position, job, message, lastPlace: atTheEnd(target) };
      addTo(bySource, placeKey(atTheEnd(source)), move);
      addTo(byTarget, placeKey(target), move);
    }
  }
  return { bySource, byTarget };
}

function addTo(moves: Map<string, Move[]>, key: string, move: Move): void {
  const known = moves.get(key);
  if (known) known.push(move);
  else moves.set(key, [move]);
}
