import { execFile } from 'node:child_process';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { openAddress } from './open-address.ts';

const SIGN_IN = 'https://accounts.example.com/sign-in?state=secret';

/** Creates a desktop whose browser only records its arguments. */
async function startDesktop() {
  const { path, remove } = temporaryFolder('browser');
  const note = join(path, 'opened');
  await writeFile(join(path, 'xdg-open'), `#!/bin/sh\nprintf %s "$*" > '${note}'\n`, { mode: 0o755 });
  return {
    env: { PATH: `${path}:${process.env.PATH}` },
    opened: () => readFile(note, 'utf8'),
    [Symbol.asyncDispose]: remove,
  };
}

const follow = (address: string) => fetch(address, { redirect: 'manual' });

test('a sign-in page can be opened once, and its address is in no command line', async () => {
  await using desktop = await startDesktop();
  await openAddress('https://example.com/news', desktop.env);
  expect(await desktop.opened()).toBe('https://example.com/news');

  await openAddress(SIGN_IN, desktop.env, { isSecret: true });
  const address = await desktop.opened();
  expect(address).not.toContain('secret');
  expect((await follow(new URL('/', address).href)).status).toBe(404);
  expect((await follow(address)).headers.get('location')).toBe(SIGN_IN);
  await expect(follow(address)).rejects.toThrow('fetch failed');
});

// Only an administrator can run a program as another user.
test.runIf(process.getuid?.() === 0)(
  'another user of the computer can neither read the sign-in address nor block it',
  async () => {
    await using desktop = await startDesktop();
    await openAddress(SIGN_IN, desktop.env, { isSecret: true });
    const address = await desktop.opened();
    const { port, pathname } = new URL(address);
    // The system lists the closed connection as the administrator's, with the same ports as the second one.
    const ask = `use IO::Socket::INET;
    sub connected { IO::Socket::INET->new(PeerAddr => '127.0.0.1', PeerPort => ${port}, ReuseAddr => 1, @_) or die $@ }
    my $closed = connected(LocalAddr => '127.0.0.2');
    my $taken = $closed->sockport;
    close $closed;
    my $second = connected(LocalAddr => '127.0.0.3', LocalPort => $taken);
    print $second "GET ${pathname} HTTP/1.1\\r\\nHost: a\\r\\n\\r\\n";
    print <$second>;
    my $hasty = connected();
    print $hasty "GET ${pathname} HTTP/1.1\\r\\nHost: a\\r\\n\\r\\n";`;
    const { stdout } = await promisify(execFile)('perl', ['-e', ask], { uid: 65_534, cwd: '/' });
    expect(stdout).toContain('404');
    expect(stdout).not.toContain('secret');
    expect((await follow(address)).headers.get('location')).toBe(SIGN_IN);
  },
);
