export const isMacPlatform = navigator.platform.startsWith('Mac');
export const isWindowsPlatform = navigator.platform.startsWith('Win');

/** How the keyboard calls the key of a shortcut. */
export const SHORTCUT_MODIFIER_LABEL = isMacPlatform ? '⌘' : 'Ctrl';
