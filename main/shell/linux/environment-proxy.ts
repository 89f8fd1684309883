/** `fetch` knows the last one only in brackets. */
const LOOPBACK = ['localhost', '127.0.0.1', '::1', '[::1]'];
const PROXY = /^https?_proxy$/i;

/**
 * Where the web is reached only through a proxy, the desktop names it in the environment. From now on all requests of this
 * process go there, except to this computer. Gives back what ends that.
 */
export function followEnvironmentProxy(env: NodeJS.ProcessEnv): () => void {
  const proxies = Object.entries(env).flatMap(([name, value]) =>
    PROXY.test(name) && value ? [[name, withScheme(value)]] : [],
  );
  const excepted = env.no_proxy || env.NO_PROXY || '';
  // Beside other names the star would mean nothing.
  if (proxies.length === 0 || excepted.trim() === '*') return () => {};
  try {
    // Loaded only here: otherwise every window would open 15 ms later.
    const { setGlobalProxyFromEnv } = process.getBuiltinModule('node:http');
    return setGlobalProxyFromEnv({
      ...Object.fromEntries(proxies),
      no_proxy: [excepted, ...LOOPBACK].filter(Boolean).join(','),
    });
  } catch (error) {
    // The program starts all the same, and tells what it can't reach.
    console.error('The proxy that the environment names is of no use:', error);
    return () => {};
  }
}

/** Many write only "proxy.example.com:3128", which other programs understand. */
const withScheme = (proxy: string) => (proxy.includes('://') ? proxy : `http://${proxy}`);
