/** The address when it leads to one of these pages of a provider, and carries nothing that could hide where it leads. */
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
