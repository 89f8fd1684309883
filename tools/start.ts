import { buildPageIfOlder, servePage } from './build-page.ts';

/** With "dev", the page follows every change of its sources. */
if (process.argv[2] === 'dev') process.env.VELMORA_DEV_URL = await servePage();
else await buildPageIfOlder();
if (process.platform === 'linux') await import('../main/main.ts');
else await import('./start-electron.ts');
