/** What the page keeps between two starts of the program. Without storage, or with damaged contents, there is nothing. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? 'null');
  } catch {
    return null;
  }
}

/** Without storage a setting lasts until the window closes. */
export function store(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {}
}
