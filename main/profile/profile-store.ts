import { AsyncLocalStorage } from 'node:async_hooks';
import { copyJson, withoutCopies } from '../kit/json-document.ts';
import { createSerialQueue } from '../kit/serial-queue.ts';
import { profileDrafts } from '../sync/sync-profiles.ts';
import { restoreSyncState } from '../sync/sync-session.ts';
import { consequencesOf, type ProfileConsequences } from './profile-consequences.ts';
import type { ProfileDocument, ProfileStore } from './profile-document.ts';
import { PROFILE_RULES } from './profile-rules.ts';
import type { Vault } from './vault.ts';

type Dependencies = ProfileConsequences & { vault: Vault; syncOrigin: string };

export type QueuedProfileStore = ProfileStore & {
  /** Runs a step that must not overlap with any write of the profile. Settles when all earlier ones have. */
  serializeWrites<Result>(step: () => Result | Promise<Result>): Promise<Result>;
};

/** Keeps the one decrypted profile in memory and is the only way to change it. */
export function createProfileStore(dependencies: Dependencies) {
  const { vault } = dependencies;
  const currentStep = new AsyncLocalStorage<{ ended: boolean } | undefined>();
  const inTurn = createSerialQueue();
  const { promise: opened, resolve: noteOpened } = Promise.withResolvers<void>();
  let committed: ProfileDocument | undefined;
  let reading: Promise<ProfileDocument> | undefined;

  async function load(): Promise<ProfileDocument> {
    if (committed) return committed;
    reading ??= readProfile(dependencies)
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
        for (const tidy of PROFILE_RULES) tidy(changed);
        after = withoutCopies(before, changed);
        await vault.write(after);
      } catch (error) {
        await onFailure?.();
        throw error;
      }
      committed = after;
      // What follows may queue changes of its own, so it runs outside the mark of this step.
      await currentStep.run(undefined, () => runEach(consequencesOf(before, after, dependencies)));
      return result;
    });

  return {
    load,
    mutate,
    serializeWrites,
    /** Settles when the profile has been read for the first time. */
    opened,
  } satisfies QueuedProfileStore & { opened: Promise<void> };
}

async function readProfile({ vault, syncOrigin, draftAttachments }: Dependencies): Promise<ProfileDocument> {
  const stored: ProfileDocument = await vault.read();
  const origin = stored.syncProfileOrigin ?? stored.sync?.serverUrl;
  const isForeign = Boolean(origin) && origin !== syncOrigin;
  const session = isForeign ? { email: stored.sync?.email, serverUrl: origin } : stored.sync;
  const profile: ProfileDocument = {
    ...stored,
    drafts: stored.drafts ?? [],
    ...(typeof origin === 'string' && { syncProfileOrigin: origin }),
    sync: restoreSyncState(session, syncOrigin),
  };
  await draftAttachments?.prune(profileDrafts(profile));
  return profile;
}

/** The change is stored: a failure of what follows must not report it as failed, or the user would repeat it. */
async function runEach(steps: (() => void | Promise<void>)[]): Promise<void> {
  for (const step of steps) {
    try {
      await step();
    } catch {}
  }
}
