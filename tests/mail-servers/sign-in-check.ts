import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';
import { serveLocally } from '../serve-locally.ts';
import type { MailUser } from './dovecot.ts';

/** Answers the mail server's question whether a user's password or access token is right. */
export async function startSignInCheck(users: ReadonlyMap<string, MailUser>) {
  const server = createServer(async (request, response) => {
    // Dovecot asks about both in the same words.
    const asked = new URLSearchParams(await text(request));
    const user = users.get(asked.get('username') ?? '');
    const secret = asked.get('password') ?? '';
    const right = user && (secret === user.password || user.accessTokens?.accept(secret));
    response.writeHead(right ? 200 : 401, { 'Content-Type': 'application/json' });
    const granted = { active: 'true', username: user?.email, access_token: 'x', expires_in: 3600 };
    response.end(JSON.stringify(right ? granted : { error: 'invalid_grant' }));
  });
  const { port, close } = await serveLocally(server);
  return { address: `http://127.0.0.1:${port}/`, close };
}
