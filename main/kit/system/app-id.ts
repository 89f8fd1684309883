/**
 * Identifies the installed program to the system. Windows shows its notices only if the installer gave the same id to
 * the Start menu entry.
 */
export const INSTALLED_APP_ID = 'ru.velmora.mail';

/**
 * The product name in the portable program. Windows shows notices only for programs with a Start menu entry, so the
 * shell creates one under this name. The installed program's entry stays unchanged.
 */
export const PORTABLE_NAME = 'Velmora Mail Portable';
