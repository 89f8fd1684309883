import type { ServerResponse } from 'node:http';

export const MAIL_SIGN_IN_CONFIRMED =
  'Вход подтверждён. Вернитесь в Velmora Mail, чтобы проверить подключение почты.';

const HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store',
  'Content-Security-Policy': "default-src 'none'; base-uri 'none'; frame-ancestors 'none'",
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
  Connection: 'close',
};

/**
 * Shows a page in the browser after a sign-in. `text` must be one of this program's own sentences, never part of a request.
 */
export function sendResultPage(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, HEADERS).end(
    `<!doctype html>
<html lang="ru">
<head><meta charset="utf-8"><title>Velmora Mail</title></head>
<body><h1>Velmora Mail</h1><p>${text}</p></body>
</html>
`,
  );
}
