/** The parsed address if it is one of these pages of the provider and has no parts that could disguise its target. */
export function parseProviderPage(address: unknown, origin: string, paths: readonly string[]): URL | null {
  const url = typeof address === 'string' ? URL.parse(address) : null;
  const isPage =
    url?.origin === origin &&
    paths.includes(url.pathname) &&
    url.username === '' &&
    url.password === '' &&
    !url.href.includes('#');
  return isPage ? url : null;
}
