import { AsyncLocalStorage } from 'node:async_hooks';
import { copyJson, withoutCopies } from '../kit/input/json-document.ts';
import { runEach } from '../kit/waiting/run-each.ts';
import { createSerialQueue } from '../kit/waiting/serial-queue.ts';
import type { ProfileDocument, ProfileStore } from './profile-document.ts';

/** The features' parts in loading and changing the document. */
type Dependencies = {
  vault: { read(): Promise<ProfileDocument>; write(document: ProfileDocument): Promise<unknown> };
  /** Prepares a document that was just read. If this fails, the next call reads it again. */
  restore?: (stored: ProfileDocument) => ProfileDocument | Promise<ProfileDocument>;
  /** Keep every stored profile consistent. Each edits the document in place. */
  rules?: readonly ((profile: ProfileDocument) => void)[];
  /** Run after a stored change, in this order. Their failures don't affect the change. */
  followers?: readonly ProfileFollower[];
};

export type ProfileFollower = (before: ProfileDocument, after: ProfileDocument) => unknown;

export type QueuedProfileStore = ProfileStore & {
  /** Runs a step that must not overlap with a write of the profile. */
  serializeWrites<Result>(step: () => Result | Promise<Result>): Promise<Result>;
};

/** Holds the decrypted profile in memory. All changes go through here. */
export function createProfileStore({ vault, restore, rules = [], followers = [] }: Dependencies) {
  const currentStep = new AsyncLocalStorage<{ ended: boolean } | undefined>();
  const inTurn = createSerialQueue();
  const { promise: opened, resolve: noteOpened } = Promise.withResolvers<void>();
  let committed: ProfileDocument | undefined;
  let reading: Promise<ProfileDocument> | undefined;

  async function load(): Promise<ProfileDocument> {
    if (committed) return committed;
    reading ??= vault
      .read()
      .then((stored) => restore?.(stored) ?? stored)
      .then((profile) => {
        committed = profile;
        noteOpened();
        return profile;
      })
      .finally(() => {
        reading = undefined;
      });
    return reading;
  }

  async function serializeWrites<Result>(step: () => Result | Promise<Result>): Promise<Result> {
    const outer = currentStep.getStore();
    if (outer && !outer.ended) {
      throw new Error('A profile change must not start another one: it would wait for itself for ever.');
    }
    const mark = { ended: false };
    return inTurn(async () => {
      try {
        return await currentStep.run(mark, step);
      } finally {
        mark.ended = true;
      }
    });
  }

  const mutate: ProfileStore['mutate'] = (change, onFailure) =>
    serializeWrites(async () => {
      const before = await load();
      const changed = copyJson(before);
      let after: ProfileDocument;
      let result: Awaited<ReturnType<typeof change>>;
      try {
        result = await change(changed);
        for (const tidy of rules) tidy(changed);
        after = withoutCopies(before, changed);
        await vault.write(after);
      } catch (error) {
        await onFailure?.();
        throw error;
      }
      committed = after;
      // Followers may queue changes, so they run outside the context that forbids nested ones.
      await currentStep.run(undefined, () => runEach(followers.map((follow) => () => follow(before, after))));
      return result;
    });

  return {
    load,
    /** The stored profile, or undefined before it was read. */
    current: () => committed,
    mutate,
    serializeWrites,
    /** Resolves when the profile has been read for the first time. */
    opened,
  } satisfies QueuedProfileStore & { opened: Promise<void>; current(): ProfileDocument | undefined };
}
