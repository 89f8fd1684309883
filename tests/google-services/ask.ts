import type { GoogleServices } from './google-services.ts';

const BASES = {
  gmail: 'https://gmail.googleapis.com/gmail/v1/users/me',
  calendar: 'https://www.googleapis.com/calendar/v3',
};

/** Asks as the program does, and gives the status together with the members of the reply, whose own `status` wins. */
export function client({ fetch }: GoogleServices, service: keyof typeof BASES, accessToken: string) {
  return async (route: string, body?: object, more: Record<string, string> = {}) => {
    const [method = '', path] = route.split(' ');
    const headers = { Authorization: `Bearer ${accessToken}`, Accept: 'application/json', ...more };
    const content = body && {
      body: JSON.stringify(body),
      headers: { ...headers, 'Content-Type': 'application/json' },
    };
    const reply = await fetch(BASES[service] + path, { method, headers, ...content });
    const { status } = reply;
    return status === 204 ? { status } : { status, ...(await reply.json()) };
  };
}
