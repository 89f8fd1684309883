/** `fetch` recognises the IPv6 address only in brackets. */
const LOOPBACK = ['localhost', '127.0.0.1', '::1', '[::1]'];
const PROXY = /^https?_proxy$/i;

/**
 * Sends all requests of this process through the proxy named in the environment, except those to this computer.
 * Returns a function that ends this.
 */
export function followEnvironmentProxy(env: NodeJS.ProcessEnv): () => void {
  const proxies = Object.entries(env).flatMap(([name, value]) =>
    PROXY.test(name) && value ? [[name, withScheme(value)]] : [],
  );
  const excepted = env.no_proxy || env.NO_PROXY || '';
  // The asterisk means "no proxy for any host", but only if it stands alone.
  if (proxies.length === 0 || excepted.trim() === '*') return () => {};
  try {
    // Loaded only here, because it would delay every window by 15 ms.
    const { setGlobalProxyFromEnv } = process.getBuiltinModule('node:http');
    return setGlobalProxyFromEnv({
      ...Object.fromEntries(proxies),
      no_proxy: [excepted, ...LOOPBACK].filter(Boolean).join(','),
    });
  } catch (error) {
    // The program starts without the proxy and reports what it can't reach.
    console.error('The proxy that the environment names is of no use:', error);
    return () => {};
  }
}

/** Many people write only "proxy.example.com:3128", which other programs accept. */
const withScheme = (proxy: string) => (proxy.includes('://') ? proxy : `http://${proxy}`);
