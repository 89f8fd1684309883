import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';
import { serveLocally } from '../serve-locally.ts';
import type { MailUser } from './dovecot.ts';

/** Starts the service that the mail server asks whether a user's password or access token is valid. */
export async function startSignInCheck(users: ReadonlyMap<string, MailUser>) {
  const refused: string[] = [];
  const server = createServer(async (request, response) => {
    const asked = new URLSearchParams(await text(request));
    // Since version 2.4 Dovecot checks an access token without naming the user.
    const token = asked.get('token') ?? '';
    const user = token
      ? [...users.values()].find(({ accessTokens }) => accessTokens?.accept(token))
      : users.get(asked.get('username') ?? '');
    const secret = asked.get('password') ?? token;
    const right = user && (secret === user.password || user.accessTokens?.accept(secret));
    if (!right) refused.push(secret);
    // Dovecot takes any other status after a wrong password for a failure of this service.
    response.writeHead(200, { 'Content-Type': 'application/json' });
    const account = { username: user?.email ?? '', access_token: 'x', expires_in: 3600 };
    response.end(JSON.stringify({ active: String(Boolean(right)), ...account }));
  });
  const { port, close } = await serveLocally(server);
  return { address: `http://127.0.0.1:${port}/`, close, refused };
}
