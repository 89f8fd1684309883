import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';
import { serveLocally } from '../serve-locally.ts';
import type { MailUser } from './dovecot.ts';

/** Answers the mail server's question whether a user's password or access token is right. */
export async function startSignInCheck(users: ReadonlyMap<string, MailUser>) {
  const server = createServer(async (request, response) => {
    const asked = new URLSearchParams(await text(request));
    // From version 2.4 on Dovecot asks about an access token without saying who signs in.
    const token = asked.get('token') ?? '';
    const user = token
      ? [...users.values()].find(({ accessTokens }) => accessTokens?.accept(token))
      : users.get(asked.get('username') ?? '');
    const secret = asked.get('password') ?? token;
    const right = user && (secret === user.password || user.accessTokens?.accept(secret));
    // It takes any other answer to a wrong password for a fault of this service.
    response.writeHead(200, { 'Content-Type': 'application/json' });
    const account = { username: user?.email ?? '', access_token: 'x', expires_in: 3600 };
    response.end(JSON.stringify({ active: String(Boolean(right)), ...account }));
  });
  const { port, close } = await serveLocally(server);
  return { address: `http://127.0.0.1:${port}/`, close };
}
