/*
 * Checks how `verifyAuthenticode` treats the answer of PowerShell, which a shell script replaces
 * here; Windows itself judges no signature.
 */
import { expect, test } from 'vitest';
import { installPowerShellStandIn } from '../../tests/desktop/windows-powershell.ts';
import { verifyAuthenticode } from './authenticode.ts';

test('the signature check returns what Windows reports about the file', async () => {
  // The script returns the variable as the product name, which shows that a path with an
  // apostrophe arrives unchanged.
  await using windows = await installPowerShellStandIn(
    `printf '{"certificate":"AB","version":"1.2.3","productName":"%s"}' "$VELMORA_UPDATE_FILE"`,
  );
  expect(await verifyAuthenticode("/O'Нил/setup.exe", windows.systemRoot)).toEqual({
    certificate: 'AB',
    version: '1.2.3',
    productName: "/O'Нил/setup.exe",
  });
});

// In turn: a failing exit code, text that is no JSON, JSON that is no record, and a record that
// doesn't count because the exit code is 1.
test.each(['exit 3', 'echo Valid', 'echo null', 'echo "{}"; exit 1'])(
  'if the check runs "%s", the signature is refused',
  async (script) => {
    await using windows = await installPowerShellStandIn(script);
    await expect(verifyAuthenticode('setup.exe', windows.systemRoot)).rejects.toThrow(
      'Windows не подтвердила подпись установщика.',
    );
  },
);
