import type { OperationTable } from '../../shared/bridge/operations.ts';
import { UserError } from '../../shared/user-error.ts';
import { inputText } from '../kit/input/input-text.ts';
import type { OpenAddress } from '../shell/desktop-shell.ts';

/** Opens web links from letters in the default browser. Other addresses could start a program. */
export function createWebLinks({ openAddress }: { openAddress: OpenAddress }) {
  return {
    async openExternal(address) {
      const url = URL.parse(inputText(address, 'Ссылка', 4096));
      const isWebLink = url && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password;
      if (!isWebLink) throw new UserError('Разрешены только веб-ссылки.');
      await openAddress(url.href);
    },
  } satisfies Partial<OperationTable>;
}
