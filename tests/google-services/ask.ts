import type { GoogleServices } from './google-services.ts';

const BASES = {
  gmail: 'https://gmail.googleapis.com/gmail/v1/users/me',
  calendar: 'https://www.googleapis.com/calendar/v3',
};

/** Parameters that every client sends, unless the test sets its own. */
const USUAL: readonly [RegExp, string, string][] = [
  [/^GET |\/(?:modify|trash|untrash)/, 'fields', '*'],
  [/^GET .*\/(?:messages|history|events|calendarList)(?:\?|$)/, 'maxResults', '25'],
  [/^GET .*\/(?:messages|threads)\/[^/]+(?:\?|$)/, 'format', 'full'],
];

function withUsual(route: string, path: string): string {
  const [place, query] = path.split('?');
  const parameters = new URLSearchParams(query);
  for (const [pattern, name, value] of USUAL) {
    if (pattern.test(route) && !parameters.has(name)) parameters.set(name, value);
  }
  return parameters.size > 0 ? `${place}?${parameters}` : path;
}

/**
 * Sends a request as the program does. Returns the status together with the members of the reply, whose own `status`
 * takes precedence.
 */
export function client({ fetch }: GoogleServices, service: keyof typeof BASES, accessToken: string) {
  return async (route: string, body?: object, more: Record<string, string> = {}) => {
    const [method = '', path = ''] = route.split(' ');
    const headers = { Authorization: `Bearer ${accessToken}`, Accept: 'application/json', ...more };
    const content = body && {
      body: JSON.stringify(body),
      headers: { ...headers, 'Content-Type': 'application/json' },
    };
    const reply = await fetch(BASES[service] + withUsual(route, path), { method, headers, ...content });
    const { status } = reply;
    return status === 204 ? { status } : { status, ...(await reply.json()) };
  };
}
