import { randomBytes, randomUUID } from 'node:crypto';
import { Refusal } from '../stand-ins/forms.ts';

/** The newest sessions of a person that are listed and kept. */
const MAX_SESSIONS = 100;
const SESSION_MS = 30 * 24 * 60 * 60 * 1000;

export type User = {
  id: string;
  email: string;
  /** What `password` must be at sign-in: the derived credential, or with version 1 the password itself. */
  credential: string;
  credentialVersion: 1 | 2;
  /** Everything stored for this person hangs on this object, see `perUser`. A reset replaces it. */
  data: { generation: string };
};
export type Session = { token: string; user: User; deviceId: string; name: string; expiresAt: number };
type NewUser = Pick<User, 'email' | 'credential'> & { credentialVersion?: 1 | 2 };

/** 43 characters of base64url. */
export const newToken = () => randomBytes(32).toString('base64url');

/** One chapter's records of a person, made when they are first asked for and gone with a reset of the data. */
export function perUser<Value>(create: () => Value): (user: User) => Value {
  const values = new WeakMap<User['data'], Value>();
  return ({ data }) => {
    const value = values.get(data) ?? create();
    values.set(data, value);
    return value;
  };
}

export function createUsers(now: () => number) {
  const users = new Map<string, User>();
  const sessions = new Map<string, Session>();

  const directory = {
    addUser({ email, credential, credentialVersion = 2 }: NewUser): User {
      if (users.has(email)) throw new Refusal(409, 'account_exists');
      const data = { generation: randomUUID() };
      const user: User = { id: `user_${randomUUID()}`, email, credential, credentialVersion, data };
      users.set(email, user);
      return user;
    },
    allUsers: () => [...users.values()],
    findUser: (email: string) => users.get(email),
    user(email: string): User {
      const user = users.get(email);
      if (!user) throw new Error(`The sync service knows no ${email}`);
      return user;
    },
    /** A new session, as after a sign-in. The oldest ones make room. */
    openSession(user: User, name = 'Computer'): Session {
      const deviceId = `device_${randomUUID()}`;
      const session = { token: newToken(), user, deviceId, name, expiresAt: now() + SESSION_MS };
      sessions.set(session.token, session);
      for (const old of directory.sessionsOf(user).slice(0, -MAX_SESSIONS)) sessions.delete(old.token);
      return session;
    },
    renew(session: Session, name: string) {
      Object.assign(session, { name, expiresAt: now() + SESSION_MS });
    },
    sessionsOf: (user: User) =>
      [...sessions.values()].filter((session) => session.user === user && session.expiresAt > now()),
    findSession(token: string): Session | undefined {
      const session = sessions.get(token);
      return session && session.expiresAt > now() ? session : undefined;
    },
    endSession(session: Session) {
      sessions.delete(session.token);
    },
    endSessions(user: User) {
      for (const session of directory.sessionsOf(user)) sessions.delete(session.token);
    },
    /** Everything stored for the person is deleted, and a new generation of data begins. */
    resetData(user: User) {
      user.data = { generation: randomUUID() };
      directory.endSessions(user);
    },
  };
  return directory;
}
export type Users = ReturnType<typeof createUsers>;
