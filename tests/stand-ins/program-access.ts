import dns from 'node:dns';

/** How a program that runs by itself reaches the stand-ins, without loading them. */

/** Where a program says which page it opens in the browser. No real service has such a path. */
export const BROWSER_PATH = '/browser';

/** Lets the person answer a sign-in page. False when it belongs to none of these stand-ins. */
export async function isAnsweredBy(origins: readonly string[], address: string): Promise<boolean> {
  for (const origin of origins) {
    if ((await fetch(origin + BROWSER_PATH, { method: 'POST', body: address })).ok) return true;
  }
  return false;
}

/** From now on all that this process asks of Google is asked of the stand-in, which finds the real host in the path. */
export function askGoogleAt(origin: string): void {
  const ordinary = globalThis.fetch;
  globalThis.fetch = (input, options) => {
    const address = new URL(input instanceof Request ? input.url : input);
    if (!address.hostname.endsWith('.googleapis.com')) return ordinary(input, options);
    const local = `${origin}/${address.host}${address.pathname}${address.search}`;
    return ordinary(input instanceof Request ? new Request(local, input) : local, options);
  };
}

/** From now on this process finds every server of the domain on this computer. */
export function findHere(domain: string): void {
  const ordinary = dns.lookup;
  const lookup = (host: string, ...rest: unknown[]) =>
    Reflect.apply(ordinary, dns, [host.endsWith(`.${domain}`) ? 'localhost' : host, ...rest]);
  dns.lookup = lookup as typeof dns.lookup;
}
