/**
 * Names the installed program to the system. Windows shows its notices only when the installer has given its entry in the
 * Start menu the same name.
 */
export const INSTALLED_APP_ID = 'ru.velmora.mail';
