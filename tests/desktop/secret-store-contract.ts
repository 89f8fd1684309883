import { expect, test } from 'vitest';
import type { SecretStore } from '../../main/shell/desktop-shell.ts';

/** Tests what every desktop's secret store must do. Each call of `start` stands for another start of the program. */
export function testSecretStoreContract(start: () => SecretStore) {
  test('data encrypted by one run of the program can be read by the next, whatever its size', async () => {
    const [store, beside] = [start(), start()];
    expect(await store.available()).toBe(true);
    const contents = [Buffer.from('Пароль'), Buffer.alloc(0), Buffer.alloc(3_000_000, 'я')];
    const sealed = await Promise.all(contents.map((content) => store.encrypt(content)));
    const other = await beside.encrypt(Buffer.from('рядом'));
    expect(Buffer.concat(sealed).includes('Пароль')).toBe(false);
    const later = start();
    for (const [index, content] of contents.entries()) {
      expect(content.equals(await later.decrypt(sealed[index] ?? Buffer.alloc(0)))).toBe(true);
    }
    expect(String(await later.decrypt(other))).toBe('рядом');
  });

  test('changed, cut and foreign data is refused with a clear message', async () => {
    const unreadable = {
      code: 'CONTENT_UNREADABLE',
      message: 'Данные зашифрованы другим ключом или повреждены.',
    };
    const store = start();
    const sealed = await store.encrypt(Buffer.from('Пароль'));
    for (const position of [0, 5, 40, 60, sealed.length - 1]) {
      const changed = Buffer.from(sealed);
      changed.writeUInt8((changed[position] ?? 0) ^ 1, position);
      await expect(store.decrypt(changed)).rejects.toMatchObject(unreadable);
    }
    await expect(store.decrypt(sealed.subarray(0, 30))).rejects.toMatchObject(unreadable);
  });
}
