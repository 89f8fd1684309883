import { createServer } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { deserialize, serialize } from 'node:v8';
import { createCertificate } from '../../tests/mail-servers/certificate.ts';
import { type Dovecot, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { freePort } from '../../tests/mail-servers/free-port.ts';
import { serveLocally } from '../../tests/serve-locally.ts';

/** The result of one test with Node for Windows. */
export type TestOutcome = {
  name: string;
  state: 'passed' | 'failed' | 'skipped';
  /** The reasons why it failed or was skipped. */
  problems: string[];
};

/** Requests from the tests under wine to the Linux side. */
export type Errand =
  | { nextFile: { runner: string } }
  | { report: { runner: string; tests: TestOutcome[] } }
  | { createCertificate: true }
  | { freePort: true }
  | { startDovecot: Parameters<typeof startDovecot>[0] }
  | { dovecot: number; method: keyof Dovecot; values: unknown[] };

type TestFiles = {
  next(runner: string): string | undefined;
  report(runner: string, tests: TestOutcome[]): void;
};

/** Hands out the test files, and starts and controls the mail servers, which don't run on Windows. */
export async function doErrands(files: TestFiles) {
  const servers: Dovecot[] = [];

  async function answer(errand: Errand): Promise<unknown> {
    if ('nextFile' in errand) return files.next(errand.nextFile.runner);
    if ('report' in errand) return files.report(errand.report.runner, errand.report.tests);
    if ('createCertificate' in errand) return createCertificate();
    if ('freePort' in errand) return freePort();
    if ('startDovecot' in errand) {
      const server = await startDovecot(errand.startDovecot);
      const { host, port, certificate } = server;
      return { id: servers.push(server) - 1, host, port, certificate };
    }
    const method = servers[errand.dovecot]?.[errand.method];
    if (typeof method !== 'function') throw new Error(`A mail server has no ${String(errand.method)}`);
    return Reflect.apply(method, undefined, errand.values);
  }

  const service = createServer(async (request, response) => {
    try {
      response.end(serialize(await answer(deserialize(await buffer(request)))));
    } catch (error) {
      response.writeHead(500).end(String(error));
    }
  });
  const { port, close } = await serveLocally(service);
  return {
    address: `http://127.0.0.1:${port}/`,
    async close() {
      await close();
      await Promise.all(servers.map((server) => server.close()));
    },
  };
}
