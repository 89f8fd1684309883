import { vi } from 'vitest';

/**
 * How long a test waits for an expected event. A busy machine is slow but not wrong, so the limit is only for events
 * that never come.
 */
const PATIENCE_MS = 120_000;

// Vitest has a setting for `expect.poll`, but these two would give up after one second.
const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));

function patient(options: Parameters<typeof waitFor>[1] = {}) {
  return typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };
}
