/** Returns a `fetch` that reports when the service answers for the first time, or again after a lost connection. */
export function watchServiceReturn(fetchImpl: typeof fetch, onReturn: () => void): typeof fetch {
  let answers = false;
  return async (...request) => {
    try {
      const response = await fetchImpl(...request);
      if (!answers) onReturn();
      answers = true;
      return response;
    } catch (error) {
      answers = false;
      throw error;
    }
  };
}
