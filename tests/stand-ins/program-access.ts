import dns from 'node:dns';
import { type NetConnectOpts, Socket } from 'node:net';

/** The ways in which a separate program reaches the stand-ins without loading them. */

/** The path to which a program reports pages that it opens in the browser. No real service has such a path. */
export const BROWSER_PATH = '/browser';

/** Lets the person answer a sign-in page. False if it belongs to none of these stand-ins. */
export async function isAnsweredBy(origins: readonly string[], address: string): Promise<boolean> {
  for (const origin of origins) {
    if ((await fetch(origin + BROWSER_PATH, { method: 'POST', body: address })).ok) return true;
  }
  return false;
}

/** Sends all of this process's requests to Google to the stand-in, with the real host in the path. */
export function askGoogleAt(origin: string): void {
  const ordinary = globalThis.fetch;
  globalThis.fetch = (input, options) => {
    const address = new URL(input instanceof Request ? input.url : input);
    if (!address.hostname.endsWith('.googleapis.com')) return ordinary(input, options);
    const local = `${origin}/${address.host}${address.pathname}${address.search}`;
    return ordinary(input instanceof Request ? new Request(local, input) : local, options);
  };
}

/** Makes this process resolve every server of the domain to this computer. */
export function findHere(domain: string): void {
  const ordinary = dns.lookup;
  const lookup = (host: string, ...rest: unknown[]) =>
    Reflect.apply(ordinary, dns, [host.endsWith(`.${domain}`) ? 'localhost' : host, ...rest]);
  dns.lookup = lookup as typeof dns.lookup;
}

/** The local ports of servers by their public names, as "host:port". */
export type ServersHere = Record<string, number>;

/** Makes this process connect to these servers on this computer. Certificates are still checked. */
export function connectHere(servers: ServersHere): void {
  const ordinary = Socket.prototype.connect;
  function connect(this: Socket, ...input: unknown[]) {
    // `net.connect` passes its arguments as a list, `tls.connect` one by one.
    const [target, ...rest] = Array.isArray(input[0]) ? input[0] : input;
    const { host, port } = Object(target);
    const local = servers[`${host}:${port}`];
    const here = { ...(target as NetConnectOpts), host: 'localhost', port: local };
    return Reflect.apply(ordinary, this, local === undefined ? input : [here, ...rest]);
  }
  Socket.prototype.connect = connect as typeof ordinary;
}
