import { buildPageIfOlder } from './build-page.ts';

await buildPageIfOlder();
await import('../main/main.ts');
