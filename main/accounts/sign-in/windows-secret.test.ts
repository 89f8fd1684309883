import { expect, test } from 'vitest';
import { installPowerShellStandIn } from '../../../tests/desktop/windows-powershell.ts';
import { decryptYandexClientSecret } from './windows-secret.ts';

// On Windows a shell script can't replace PowerShell.
test.skipIf(process.platform === 'win32')(
  'a sealed secret is opened by the PowerShell of the Windows directory, and by no other',
  async () => {
    await using windows = await installPowerShellStandIn('printf "opened %s" "$(cat)"');
    expect(await decryptYandexClientSecret('AQAA', windows.systemRoot)).toBe('opened AQAA');
    expect(await decryptYandexClientSecret('AQAA', 'windows')).toBeUndefined();
  },
);
