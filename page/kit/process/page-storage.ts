/** Reads a value that survives restarts. Null if the storage is unavailable or damaged. */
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

/** Without storage the setting lasts until the window closes. */
export function store(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {}
}
