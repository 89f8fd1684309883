import type { OperationTable } from '../../shared/bridge/operations.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { writePortableAppearance } from './portable-appearance.ts';

export function createAppearanceOperations({ mutate }: { mutate: ProfileStore['mutate'] }) {
  return {
    async setAppearance(input) {
      const { preferences, initialize = false } = input ?? {};
      if (!isRecord(preferences) || typeof initialize !== 'boolean') {
        throw new UserError('Некорректные настройки оформления.');
      }
      return mutate((profile) => writePortableAppearance(profile, preferences, initialize));
    },
  } satisfies Partial<OperationTable>;
}
