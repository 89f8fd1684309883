// Does what `npm start` does, for a click in the desktop's menu. Nobody reads a terminal there, so windows tell what takes
// long or has failed. This is plain JavaScript, because every start would wait for Node's TypeScript translator.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { delimiter, dirname } from 'node:path';

const { env, execPath } = process;
/** A quick look at what is installed takes less, so that this window opens only after an update. */
const NOTHING_TO_INSTALL = 1_000;

const preparation = spawn(execPath, ['tools/prepare.mjs', 'start'], {
  stdio: ['ignore', 'inherit', 'inherit'],
  // npm runs in the first Node that it finds here, and an older one would leave out packages.
  env: { ...env, PATH: dirname(execPath) + delimiter + env.PATH },
});
const ended = once(preparation, 'exit');
let progress;
const late = setTimeout(() => {
  progress = show('Программа обновляется и через несколько минут откроется сама.', ended);
}, NOTHING_TO_INSTALL);
const [code] = await ended;
clearTimeout(late);
await progress;
if (code === 0) {
  process.execve(execPath, [execPath, '--import', './tools/compiled-code.mjs', 'tools/start.ts'], env);
}
await show(
  `Программа обновилась, но не смогла установить всё, что ей теперь нужно. Откройте терминал в папке ${process.cwd()} и введите: npm start`,
  new Promise(() => {}),
);
process.exitCode = 1;

async function show(text, dismissed) {
  const { showErrorWindow } = await import('../main/shell/linux/error-window.ts');
  await showErrorWindow({ title: 'Velmora Mail', text, env, dismissed });
}
