/**
 * Detects the system once at load, for the shortcut label.
 */
export const isMacPlatform = navigator.platform.startsWith('Mac');
export const isWindowsPlatform = navigator.platform.startsWith('Win');

export const SHORTCUT_MODIFIER_LABEL = isMacPlatform ? '⌘' : 'Ctrl';
