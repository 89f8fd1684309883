import { readStored, store } from '../kit/process/page-storage.ts';

export type PaneName = 'rail' | 'folders' | 'messages';
type PaneRule = { min: number; max: number; storageKey: string; label: string };

export const PANE_WIDTHS: Readonly<Record<PaneName, PaneRule>> = {
  rail: { min: 56, max: 248, storageKey: 'velmora-account-rail-width', label: 'Ширина левой панели' },
  folders: { min: 172, max: 360, storageKey: 'velmora-folder-sidebar-width', label: 'Ширина панели папок' },
  messages: { min: 248, max: 600, storageKey: 'velmora-message-list-width', label: 'Ширина списка писем' },
};

const RAIL_DEFAULT_WIDTH = 160;
/** Width that the reading pane keeps beside the message list. */
const READER_RESERVE = 300;
/** In a narrower workspace the folders cover the list instead of standing beside it. */
const FOLDER_PANE_BREAKPOINT = 850;
/** In a narrower workspace the list and the reader take turns. */
const LIST_PANE_BREAKPOINT = 680;

export type SavedWidths = Partial<Record<PaneName, number>>;
export type PaneLayout = Record<PaneName, { width: number; max: number; visible: boolean }>;

/** Limits a width to the pane's range. In a narrow window `max` may be below the pane's minimum, and wins. */
export function clampPaneWidth(pane: PaneName, width: number, max = PANE_WIDTHS[pane].max): number {
  return Math.min(max, Math.max(PANE_WIDTHS[pane].min, Math.round(width)));
}

/**
 * Divides a workspace among its panes. Saved widths that don't fit are only shown smaller, so they return when the
 * window grows.
 */
export function computePaneLayout(workspace: number, saved: SavedWidths): PaneLayout {
  const { rail, folders, messages } = PANE_WIDTHS;
  const foldersVisible = workspace > FOLDER_PANE_BREAKPOINT;
  const listVisible = workspace > LIST_PANE_BREAKPOINT;
  const folderReserve = foldersVisible ? folders.min : 0;
  const listReserve = listVisible ? messages.min : 0;
  const room = listVisible ? workspace - READER_RESERVE : workspace;

  const railCap = Math.max(rail.min, Math.min(rail.max, Math.floor(workspace * 0.33)));
  const railMax = (others: number) => Math.min(railCap, Math.max(rail.min, room - others));
  const folderMax = (others: number) => Math.min(folders.max, room - others);
  const listMax = (others: number) => Math.min(messages.max, room - others);

  const railWidth = clampPaneWidth(
    'rail',
    saved.rail ?? RAIL_DEFAULT_WIDTH,
    railMax(folderReserve + listReserve),
  );
  const folderWidth = foldersVisible
    ? clampPaneWidth(
        'folders',
        saved.folders ?? defaultFolderWidth(workspace),
        folderMax(railWidth + listReserve),
      )
    : 0;
  const listWidth = listVisible
    ? clampPaneWidth(
        'messages',
        saved.messages ?? defaultListWidth(workspace),
        listMax(railWidth + folderWidth),
      )
    : 0;
  return {
    rail: { width: railWidth, max: railMax(folderWidth + listWidth), visible: true },
    folders: { width: folderWidth, max: folderMax(railWidth + listWidth), visible: foldersVisible },
    messages: { width: listWidth, max: listMax(railWidth + folderWidth), visible: listVisible },
  };
}

function defaultFolderWidth(workspace: number): number {
  if (workspace >= 1500) return 238;
  if (workspace > 1200) return 226;
  return workspace > 1000 ? 200 : 184;
}

function defaultListWidth(workspace: number): number {
  if (workspace >= 1500) return 380;
  if (workspace > 1200) return 344;
  return workspace > 1000 || workspace <= FOLDER_PANE_BREAKPOINT ? 310 : 294;
}

export function readSavedWidths(): SavedWidths {
  const saved: SavedWidths = {};
  for (const pane of ['rail', 'folders', 'messages'] as const) {
    const width = readStoredPaneWidth(pane);
    if (width !== undefined) saved[pane] = width;
  }
  return saved;
}

function readStoredPaneWidth(pane: PaneName): number | undefined {
  const stored = readStored(PANE_WIDTHS[pane].storageKey);
  const width = stored ? Number(stored) : Number.NaN;
  return Number.isFinite(width) ? clampPaneWidth(pane, width) : undefined;
}

export function storePaneWidth(pane: PaneName, width: number): void {
  store(PANE_WIDTHS[pane].storageKey, String(width));
}

/** The width in CSS pixels of the page, independent of its zoom. */
export function measureWorkspaceWidth(): number {
  const width = Number.parseFloat(getComputedStyle(document.body).width);
  return Number.isNaN(width) ? document.documentElement.clientWidth : width;
}

/** Whether the list and the reader take turns instead of standing side by side. */
export function isNarrowLayout(): boolean {
  return measureWorkspaceWidth() <= LIST_PANE_BREAKPOINT;
}
