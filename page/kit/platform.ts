export const isMacPlatform = navigator.platform.startsWith('Mac');
export const isWindowsPlatform = navigator.platform.startsWith('Win');

/** The label of the modifier key for shortcuts. */
export const SHORTCUT_MODIFIER_LABEL = isMacPlatform ? '⌘' : 'Ctrl';
