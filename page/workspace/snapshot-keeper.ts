import type { AppearancePreferences } from '../../shared/appearance/appearance.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { takeFirstState } from '../kit/first-needs.ts';
import { hasCustomAppearance, type LocalAppearance, portableAppearance } from '../model/appearance.ts';
import type { Toasts } from './toasts.ts';
import type { WorkspaceCore } from './workspace-core.ts';

/** What the page learns without asking: from its own saves, and as the main process tells it. */
const PATCHED = [
  'savedSearches',
  'accountGroups',
  'externalImagePreferences',
  'mailMutations',
  'sync',
] as const;

export type SnapshotKeeper = ReturnType<typeof createSnapshotKeeper>;

/**
 * Keeps the page's picture of the profile, and the appearance in step with the one that the main process stores.
 * Answers come in any order: only the newest is taken, and none overwrites what was saved since it was asked for.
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

  /** The picture once the answer that is on its way has come. */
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

  /** Hands a customised appearance over once, when the main process has none yet. */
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

  /** Takes over what is known without asking; an older snapshot won't undo it. */
  function patchSnapshot(change: Partial<StateSnapshot>): void {
    for (const field of PATCHED) if (change[field]) revisions[field] = (revisions[field] ?? 0) + 1;
    set({ snapshot: { ...get().snapshot, ...change } });
  }

  return { refreshStateSnapshot, awaitSnapshot, initializeMainAppearance, changeAppearance, patchSnapshot };
}

/** The new facts with the old objects wherever nothing changed, so that nothing is drawn anew for them. */
function withoutCopies<Facts extends object>(known: Facts, reply: Facts): Facts {
  const before = new Map<string, unknown>(Object.entries(known));
  const fields = Object.entries(reply).map(([name, value]) => {
    const old = before.get(name);
    return [name, JSON.stringify(old) === JSON.stringify(value) ? old : value] as const;
  });
  const isSame = fields.length === before.size && fields.every(([name, value]) => value === before.get(name));
  return isSame ? known : (Object.fromEntries(fields) as Facts);
}
