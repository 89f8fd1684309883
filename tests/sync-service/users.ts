import { randomBytes, randomUUID } from 'node:crypto';
import { Refusal } from '../stand-ins/forms.ts';

/** The maximum number of sessions kept for a person, the newest first. */
const MAX_SESSIONS = 100;
const SESSION_MS = 30 * 24 * 60 * 60 * 1000;

export type User = {
  id: string;
  email: string;
  /** The expected `password` at sign-in: the derived credential, or with version 1 the password itself. */
  credential: string;
  credentialVersion: 1 | 2;
  /** All of the person's stored data belongs to this object, see `perUser`. A reset replaces it. */
  data: { generation: string };
};
export type Session = { token: string; user: User; deviceId: string; name: string; expiresAt: number };
type NewUser = Pick<User, 'email' | 'credential'> & { credentialVersion?: 1 | 2 };

/** 43 characters of base64url. */
export const newToken = () => randomBytes(32).toString('base64url');

/** One chapter's data for each person, created at the first use and dropped by a reset. */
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
    /** Opens a session as after a sign-in. The oldest ones are dropped if there are too many. */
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
    /** Deletes all of the person's data and begins a new generation. */
    resetData(user: User) {
      user.data = { generation: randomUUID() };
      directory.endSessions(user);
    },
  };
  return directory;
}
export type Users = ReturnType<typeof createUsers>;
