import type { AppearancePreferences } from '../../shared/appearance/appearance.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { takeFirstState } from '../kit/process/first-needs.ts';
import { hasCustomAppearance, type LocalAppearance, portableAppearance } from '../model/appearance.ts';
import type { Toasts } from './toasts.ts';
import type { WorkspaceCore } from './workspace-core.ts';

/** Members that the page learns without a request: from its own saves and from the main process's events. */
const PATCHED = [
  'savedSearches',
  'accountGroups',
  'externalImagePreferences',
  'mailMutations',
  'sync',
] as const;

export type SnapshotKeeper = ReturnType<typeof createSnapshotKeeper>;

/**
 * Keeps the page's copy of the profile, and the appearance in step with the stored one. Answers may arrive out of
 * order: only the newest is used, and it never overwrites a member that was saved after the request.
 */
export function createSnapshotKeeper({ get, set, reporting }: WorkspaceCore & Toasts) {
  const seed = portableAppearance(get().appearance);
  const revisions: Partial<Record<(typeof PATCHED)[number], number>> = {};
  let lastRequest = 0;
  let lastSave = 0;
  let saves = Promise.resolve();
  let appearanceStored = false;
  let seeding: Promise<AppearancePreferences> | undefined;
  let refreshing: Promise<unknown> = Promise.resolve();

  function refreshStateSnapshot(): Promise<StateSnapshot> {
    const refresh = askForSnapshot();
    refreshing = refresh.catch(() => {});
    return refresh;
  }

  /** The snapshot after the pending request, if there is one. */
  async function awaitSnapshot(): Promise<StateSnapshot> {
    await refreshing;
    return get().snapshot;
  }

  async function askForSnapshot(): Promise<StateSnapshot> {
    lastRequest += 1;
    const request = lastRequest;
    const save = lastSave;
    const before = { ...revisions };
    await saves;
    const reply = await (takeFirstState() ?? requireDesktopBridge().getState());
    if (request !== lastRequest) return reply;
    const { snapshot } = get();
    const saved = PATCHED.filter((field) => revisions[field] !== before[field]);
    const kept = Object.fromEntries(saved.map((field) => [field, snapshot[field]]));
    set({ snapshot: withoutCopies(snapshot, { ...reply, ...kept }) });
    if (save !== lastSave) return reply;
    const stored = reply.appearance ?? (await initializeMainAppearance());
    if (stored && request === lastRequest && save === lastSave) {
      appearanceStored = true;
      const { appearance } = get();
      set({ appearance: withoutCopies(appearance, { ...appearance, ...stored }) });
    }
    return reply;
  }

  /** Stores the page's customised appearance once, if the main process has none yet. */
  async function initializeMainAppearance(): Promise<AppearancePreferences | undefined> {
    if (appearanceStored || !window.velmora || !hasCustomAppearance(seed)) return undefined;
    seeding ??= requireDesktopBridge().setAppearance({ preferences: seed, initialize: true });
    try {
      return await seeding;
    } catch (failure) {
      seeding = undefined;
      throw failure;
    }
  }

  function changeAppearance(change: Partial<LocalAppearance>): void {
    set({ appearance: { ...get().appearance, ...change } });
    const { scale, ...preferences } = change;
    if (Object.keys(preferences).length === 0 || !window.velmora) return;
    lastSave += 1;
    const save = lastSave;
    const step = saves.then(async () => {
      await initializeMainAppearance();
      await requireDesktopBridge().setAppearance({ preferences });
      appearanceStored = true;
    });
    saves = step.catch(() => {});
    void reporting(
      step.then(async () => {
        if (save === lastSave) await refreshStateSnapshot();
      }),
    );
  }

  /** Applies changes that need no request. An older answer doesn't undo them. */
  function patchSnapshot(change: Partial<StateSnapshot>): void {
    for (const field of PATCHED) if (change[field]) revisions[field] = (revisions[field] ?? 0) + 1;
    set({ snapshot: { ...get().snapshot, ...change } });
  }

  return { refreshStateSnapshot, awaitSnapshot, initializeMainAppearance, changeAppearance, patchSnapshot };
}

/** Reuses the old objects for equal values, so that React redraws only real changes. */
function withoutCopies<Facts extends object>(known: Facts, reply: Facts): Facts {
  const before = new Map<string, unknown>(Object.entries(known));
  const fields = Object.entries(reply).map(([name, value]) => {
    const old = before.get(name);
    return [name, JSON.stringify(old) === JSON.stringify(value) ? old : value] as const;
  });
  const isSame = fields.length === before.size && fields.every(([name, value]) => value === before.get(name));
  return isSame ? known : (Object.fromEntries(fields) as Facts);
}
