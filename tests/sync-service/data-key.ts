import { decryptSyncPayload } from '../../main/sync/sealing/sync-payload-envelope.ts';
import { isDataKey, Refusal, readForm } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { serverCopy } from './server-copy.ts';
import { newToken, perUser, type User } from './users.ts';

export type DataKeys = {
  /** Whether the service issues and keeps data keys. */
  managedDataKeys: boolean;
};
type KeyState = {
  /** The key kept by the service. */
  managed?: string | undefined;
  /** Set if the key derived from the password doesn't decrypt the data, as after a change of the password. */
  sealed?: { status: 'wrapped'; envelope: string } | { status: 'locked' } | undefined;
};

/** Tests may set its members. */
export const keyState = perUser<KeyState>(() => ({}));

export function dataKeyOf(user: User) {
  const { managed, sealed } = keyState(user);
  return managed === undefined ? sealed : { status: 'managed' };
}

/** The key to a person's data, which the service keeps once a client has handed it over. */
export function dataKeyChapter({ managedDataKeys }: DataKeys): Chapter {
  const requireManagedKeys = () => {
    if (!managedDataKeys) throw new Refusal(404, 'not_found');
  };
  return {
    signedIn: {
      'GET /v1/account': ({ user }) => ({
        managedDataKeys: managedDataKeys || undefined,
        user: { id: user.id },
        dataKey: dataKeyOf(user),
      }),

      'POST /v1/account/data-key'({ user, body }) {
        requireManagedKeys();
        readForm(body, {});
        const state = keyState(user);
        const hasData = serverCopy(user).payload !== null || state.sealed !== undefined;
        if (state.managed === undefined && hasData) throw new Refusal(423, 'recovery_data_locked');
        state.managed ??= newToken();
        return { vaultKey: state.managed };
      },

      async 'PUT /v1/account/data-key'({ user, body }) {
        requireManagedKeys();
        const { vaultKey } = readForm(body, { vaultKey: isDataKey });
        const opens = await opensCopy(user, vaultKey);
        const state = keyState(user);
        if (!opens || (state.managed ?? vaultKey) !== vaultKey) {
          throw new Refusal(409, 'recovery_data_key_mismatch');
        }
        state.managed = vaultKey;
        return { vaultKey };
      },
    },
  };
}

async function opensCopy(user: User, vaultKey: string): Promise<boolean> {
  const { payload } = serverCopy(user);
  return (
    payload === null ||
    decryptSyncPayload(payload, vaultKey).then(
      () => true,
      () => false,
    )
  );
}
