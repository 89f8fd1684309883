import {
  type AppearancePreferences,
  normalizeAppearancePatch,
  DEFAULT_APPEARANCE as PORTABLE_DEFAULTS,
} from '../../shared/appearance/appearance.ts';
import { isRecord } from '../../shared/records.ts';
import { readStored, readStoredJson, store } from '../kit/process/page-storage.ts';

/** The scale belongs to this computer's screen, so it never travels to other devices. */
export type LocalAppearance = AppearancePreferences & { scale: number };
type Theme = AppearancePreferences['theme'];
type Accent = AppearancePreferences['accent'];

export const APPEARANCE_STORAGE_KEY = 'velmora-appearance';
const LEGACY_THEME_STORAGE_KEY = 'velmora-theme';
export const SCALE_MIN = 80;
export const SCALE_MAX = 125;
export const SCALE_STEP = 5;

export const DEFAULT_APPEARANCE: LocalAppearance = { ...PORTABLE_DEFAULTS, scale: 100 };

export const APPEARANCE_THEMES: readonly { id: Theme; label: string }[] = [
  { id: 'cosmos', label: 'Космос' },
  { id: 'dark', label: 'Тёмная' },
  { id: 'classic', label: 'Обычная' },
  { id: 'light', label: 'Светлая' },
  { id: 'gray', label: 'Серая' },
];

export const APPEARANCE_ACCENTS: readonly { id: Accent; label: string; swatch: string }[] = [
  { id: 'blue', label: 'Синий', swatch: '#2563eb' },
  { id: 'yellow', label: 'Жёлтый', swatch: '#d9a800' },
  { id: 'red', label: 'Красный', swatch: '#d84247' },
  { id: 'orange', label: 'Оранжевый', swatch: '#e77832' },
  { id: 'green', label: 'Зелёный', swatch: '#29bb65' },
  { id: 'purple', label: 'Фиолетовый', swatch: '#9360f4' },
  { id: 'pink', label: 'Розовый', swatch: '#ca46ad' },
  { id: 'slate', label: 'Серый', swatch: '#7a879e' },
];

export function isDarkTheme(theme: Theme): boolean {
  return theme === 'cosmos' || theme === 'dark' || theme === 'classic';
}

export function effectiveTheme(appearance: LocalAppearance, systemDark: boolean): Theme {
  if (!appearance.followSystem) return appearance.theme;
  return systemDark ? 'dark' : 'light';
}

export function portableAppearance({ scale: _, ...preferences }: LocalAppearance): AppearancePreferences {
  return preferences;
}

export function hasCustomAppearance(preferences: Partial<LocalAppearance>): boolean {
  const fields = Object.keys(preferences) as (keyof LocalAppearance)[];
  return fields.some((field) => preferences[field] !== DEFAULT_APPEARANCE[field]);
}

export function loadAppearance(): LocalAppearance {
  const appearance = { ...DEFAULT_APPEARANCE };
  if (readStored(LEGACY_THEME_STORAGE_KEY) === 'dark') appearance.theme = 'dark';
  const stored = readStoredJson(APPEARANCE_STORAGE_KEY);
  if (!isRecord(stored)) return appearance;
  return { ...appearance, ...normalizeAppearancePatch(stored), scale: sanitizeScale(stored.scale) };
}

function sanitizeScale(scale: unknown): number {
  if (typeof scale !== 'number' || !Number.isFinite(scale)) return DEFAULT_APPEARANCE.scale;
  return Math.min(SCALE_MAX, Math.max(SCALE_MIN, Math.round(scale / SCALE_STEP) * SCALE_STEP));
}

export function saveAppearance(appearance: LocalAppearance): void {
  store(APPEARANCE_STORAGE_KEY, JSON.stringify(appearance));
}

/** The style sheet chooses its palette by these attributes. */
export function applyAppearance(appearance: LocalAppearance, systemDark: boolean): void {
  const root = document.documentElement;
  const theme = effectiveTheme(appearance, systemDark);
  root.dataset.theme = isDarkTheme(theme) ? 'dark' : 'light';
  root.dataset.appearanceTheme = theme;
  root.dataset.appearanceAccent = appearance.accent;
  root.dataset.appearanceScale = String(appearance.scale);
  root.toggleAttribute('data-workspace-focus', appearance.focus);
  root.toggleAttribute('data-bright-calendar', appearance.brightCalendar);
  if (window.velmora?.setInterfaceScale) {
    window.velmora.setInterfaceScale(appearance.scale);
    return;
  }
  const scaled = appearance.scale !== 100;
  root.toggleAttribute('data-browser-interface-scale', scaled);
  if (scaled) root.style.setProperty('--interface-scale', String(appearance.scale / 100));
  else root.style.removeProperty('--interface-scale');
}
