import { setGlobalProxyFromEnv } from 'node:http';

const LOOPBACK = ['localhost', '127.0.0.1', '::1'];
const PROXY = /^https?_proxy$/i;

/**
 * Where the web is reached only through a proxy, the desktop names it in the environment. From now on all requests of this
 * process go there, except to this computer. Gives back what ends that.
 */
export function followEnvironmentProxy(env: NodeJS.ProcessEnv): () => void {
  const proxies = Object.fromEntries(
    Object.entries(env).filter(([name, value]) => PROXY.test(name) && value),
  );
  if (Object.keys(proxies).length === 0) return () => {};
  const excepted = [env.no_proxy || env.NO_PROXY, ...LOOPBACK].filter(Boolean).join(',');
  try {
    return setGlobalProxyFromEnv({ ...proxies, no_proxy: excepted });
  } catch (error) {
    // The program starts all the same, and tells what it can't reach.
    console.error('The proxy that the environment names is of no use:', error);
    return () => {};
  }
}
