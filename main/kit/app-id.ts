/**
 * Names the installed program to the system. Windows shows its notices only when the installer has given its entry in the
 * Start menu the same name.
 */
export const INSTALLED_APP_ID = 'ru.velmora.mail';

/**
 * The product name inside the portable program's file. Windows shows notices only of programs in its Start menu, so the
 * shell makes an entry there, under this name: that of an installed program stays as it is.
 */
export const PORTABLE_NAME = 'Velmora Mail Portable';
