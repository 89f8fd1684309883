import { createSyncService, type SyncService } from './sync-service.ts';
import { newToken } from './users.ts';

const WITHOUT_CONTENT_TYPE = /^\/v1\/(?:workspace|contacts|shared-drafts|calendar|mail-rules|mail-reminders)/;

/**
 * Sends a request as the program does. Returns the status together with the members of the reply, whose own `status`
 * takes precedence.
 */
export function client({ fetch, origin }: SyncService, token?: string) {
  return async (route: string, body?: unknown, more: Record<string, string> = {}) => {
    const [method = '', path = ''] = route.split(' ');
    const isBytes = body instanceof Uint8Array;
    const headers: Record<string, string> = { ...more };
    if (body !== undefined || !WITHOUT_CONTENT_TYPE.test(path)) headers['Content-Type'] = 'application/json';
    if (isBytes) headers['Content-Type'] = 'application/octet-stream';
    if (path.startsWith('/v1/mail-connections')) headers['X-Velmora-Mail-Methods'] = '1';
    if (token) headers.Authorization = `Bearer ${token}`;
    const content = isBytes ? Buffer.from(body) : JSON.stringify(body);
    const reply = await fetch(origin + path, {
      method,
      headers,
      ...(body !== undefined && { body: content }),
    });
    const { status } = reply;
    const type = reply.headers.get('content-type');
    if (type === 'application/octet-stream') return { status, bytes: await reply.bytes() };
    return { status, ...(type === 'application/json' ? await reply.json() : {}) };
  };
}

/** Creates a service with one person and a client that is signed in as them. */
export function askSignedIn(email = 'anna@example.org') {
  const service = createSyncService();
  const user = service.addUser({ email, credential: newToken() });
  return { service, user, ask: client(service, service.openSession(user).token) };
}
export type SignedIn = ReturnType<typeof askSignedIn>;
