import { mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { DEBIAN_VERSIONS, debianRoot, NODE_VERSIONS, nodeFolder } from './debian.ts';
import { firstCommands } from './first-commands.ts';
import { createMachine, type Machine, type User } from './machine.ts';

/**
 * Runs a newcomer's first commands on fresh machines: each Debian, as each user, with each Node. If a command shows what
 * the administrator is to type, exactly this is typed once.
 */
const { values } = parseArgs({
  options: {
    debian: { type: 'string', default: DEBIAN_VERSIONS.join() },
    user: { type: 'string', default: 'root,person,guest' },
    node: { type: 'string', default: NODE_VERSIONS.join() },
    run: { type: 'string', default: 'start,sandbox,test,test' },
    folder: { type: 'string', default: '/var/tmp/velmora-machines' },
  },
});
const folder = resolve(values.folder);
const results = join(folder, 'results');
mkdirSync(results, { recursive: true });

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1));

for (const debian of values.debian.split(',')) {
  for (const node of values.node.split(',')) {
    for (const user of values.user.split(',')) await play(debian, node, user as User);
  }
}

async function play(debian: string, node: string, user: User): Promise<void> {
  const name = `Debian ${debian}, Node ${node}, ${user}`;
  const machine = await createMachine({
    folder,
    debian: debianRoot(folder, debian),
    node: nodeFolder(folder, node),
    user,
  });
  for (const [index, command] of values.run.split(',').entries()) {
    const log = join(results, `${name}, ${index + 1} ${command}.log`.replaceAll(/[ ,/]+/g, '-'));
    writeFileSync(log, '');
    const since = performance.now();
    const shown = await playCommand(machine, command, log);
    const seconds = Math.round((performance.now() - since) / 1000);
    console.log(`${name}: ${command} ${shown ?? `FAILED, see ${log}`} (${seconds} s)`);
    if (!shown) process.exitCode = 1;
  }
  machine.remove();
}

async function playCommand(machine: Machine, command: string, log: string): Promise<string | undefined> {
  const run = firstCommands[command];
  if (!run) throw new Error(`There are ${Object.keys(firstCommands).join(', ')} to run.`);
  const { shown, output } = await run(machine, log);
  const [request] = output.match(/(?<=^ {2})(sudo|su -) .+$/gm)?.slice(-1) ?? [];
  if (shown || !request) return shown;
  await machine.start(request, { log, as: 'root' }).ended;
  return (await run(machine, log)).shown;
}
