import { cp, glob, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { transformWithOxc } from 'vite';

const COPIED = ['main', 'shared', 'server', 'tests', 'tools/windows-tests', 'package.json'];
/** These modules are replaced by stand-ins that use the mail servers outside wine. */
const STAND_INS = ['certificate.ts', 'dovecot.ts', 'free-port.ts'];

/**
 * Copies the sources for Node for Windows as plain JavaScript: that Node doesn't know `using`, and it takes long to
 * load its TypeScript translator in every thread.
 */
export async function copySources(root: string, target: string): Promise<void> {
  await rm(target, { recursive: true, force: true });
  for (const name of COPIED) await cp(join(root, name), join(target, name), { recursive: true });
  for (const name of STAND_INS) {
    const content = `export * from '../../tools/windows-tests/windows/${name}';`;
    await writeFile(join(target, 'tests/mail-servers', name), content);
  }
  for await (const path of glob(`${target}/**/*.ts`)) {
    const { code, map } = await transformWithOxc(await readFile(path, 'utf8'), path, { target: 'es2023' });
    const script = code.replace(/\.ts(?=['"`])/g, '.js');
    const lines = Buffer.from(JSON.stringify(map)).toString('base64');
    const note = `//# sourceMappingURL=data:application/json;base64,${lines}`;
    await writeFile(path.replace(/ts$/, 'js'), `${script}\n${note}\n`);
    await rm(path);
  }
}
