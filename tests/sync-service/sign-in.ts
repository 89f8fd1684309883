import {
  isDeviceName,
  isEmailForm,
  isKeyText,
  isRevision,
  isText,
  isTrue,
  MalformedRequest,
  oneOf,
  orNull,
  Refusal,
  readForm,
} from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { type DataKeys, dataKeyOf } from './data-key.ts';
import { storeRevision } from './revisioned-record.ts';
import { isSealedCopy, serverCopy } from './server-copy.ts';
import type { Session, Users } from './users.ts';

type Dependencies = { users: Users; features: DataKeys & { dataGenerations: boolean; webOrigin: string } };

/** Sign-in, registration, recovery and the list of signed-in devices. */
export function signInChapter({ users, features }: Dependencies): Chapter {
  type Support = { managedDataKeySupport?: true; dataGenerationSupport?: true };
  function signInReply({ user, token, deviceId, expiresAt }: Session, support: Support) {
    const { id, email, data } = user;
    const managedDataKeys = (features.managedDataKeys && support.managedDataKeySupport) || undefined;
    const dataGeneration =
      features.dataGenerations && support.dataGenerationSupport ? data.generation : undefined;
    const reply = { token, user: { id, email }, expiresAt, deviceId };
    return { ...reply, managedDataKeys, dataGeneration, dataKey: dataKeyOf(user) };
  }

  function logIn(body: unknown) {
    const form = readForm(
      body,
      { email: isEmailForm, password: isKeyText, credentialVersion: oneOf(2), deviceName: isDeviceName },
      { managedDataKeySupport: isTrue, keyRecovery: isTrue, dataGenerationSupport: isTrue },
    );
    const user = users.findUser(form.email);
    if (user?.credentialVersion === 1) throw new Refusal(409, 'legacy_credentials');
    if (user?.credential !== form.password) throw new Refusal(401, 'wrong_credentials');
    if (!form.keyRecovery) throw new Refusal(409, 'recovery_client_update_required');
    return signInReply(users.openSession(user, form.deviceName), form);
  }

  /** Signs in to an old account, where the service receives the password itself instead of derived credentials. */
  function logInWithPassword(body: unknown) {
    const form = readForm(body, { email: isEmailForm, password: isText, credentialVersion: oneOf(1) });
    const user = users.findUser(form.email);
    if (user?.credentialVersion !== 1 || user.credential !== form.password) {
      throw new Refusal(401, 'wrong_credentials');
    }
    return signInReply(users.openSession(user), {});
  }

  return {
    open: {
      'POST /v1/auth/login': ({ body }) =>
        (body as { credentialVersion?: unknown } | undefined)?.credentialVersion === 1
          ? logInWithPassword(body)
          : logIn(body),

      'POST /v1/auth/register'({ body }) {
        const form = readForm(body, {
          email: isEmailForm,
          password: isKeyText,
          credentialVersion: oneOf(2),
          deviceName: isDeviceName,
          managedDataKeySupport: isTrue,
        });
        const user = users.addUser({ email: form.email, credential: form.password });
        return signInReply(users.openSession(user, form.deviceName), form);
      },

      'GET /v1/auth/registration': () => ({ webOrigin: features.webOrigin }),

      'POST /v1/auth/recovery/request'({ body }) {
        readForm(body, { email: isEmailForm });
        return {};
      },
    },
    signedIn: {
      'POST /v1/auth/upgrade'({ user, session, body }) {
        const form = readForm(body, {
          password: isKeyText,
          baseRevision: isRevision,
          payload: orNull(isSealedCopy),
          deviceName: isDeviceName,
          managedDataKeySupport: isTrue,
        });
        if (user.credentialVersion !== 1) throw new Refusal(409, 'already_upgraded');
        const { baseRevision, payload } = form;
        if (payload !== null) storeRevision(serverCopy(user), { baseRevision, payload }, isSealedCopy);
        else if (serverCopy(user).payload !== null) throw new MalformedRequest('payload forgets the copy');
        Object.assign(user, { credential: form.password, credentialVersion: 2 });
        users.endSession(session);
        const { revision } = serverCopy(user);
        return { ...signInReply(users.openSession(user, form.deviceName), form), revision };
      },

      'POST /v1/session/renew'({ session, body }) {
        users.renew(session, readForm(body, { deviceName: isDeviceName }).deviceName);
        const { deviceId, expiresAt } = session;
        return { deviceId, expiresAt };
      },

      'DELETE /v1/session'({ session }) {
        users.endSession(session);
      },

      'GET /v1/devices': ({ user, session }) => ({
        devices: users.sessionsOf(user).map(({ deviceId, name, expiresAt }) => {
          return { id: deviceId, name, current: deviceId === session.deviceId, expiresAt };
        }),
      }),

      'DELETE /v1/devices/{id}'({ user, params }) {
        const device = users.sessionsOf(user).find(({ deviceId }) => deviceId === params.id);
        if (!device) throw new Refusal(404, 'device_not_found');
        users.endSession(device);
      },
    },
  };
}
