/**
 * Tells when the service answers again, or for the first time. An error status of a request through `fetch` says that it is
 * not well. `syncFetch` is for the synchronisation, which may be refused for other reasons: there only a lost line counts.
 */
export function watchServiceReturn(fetchImpl: typeof fetch, onReturn: () => void) {
  let answers = false;
  function note(isWell: boolean) {
    const hasReturned = isWell && !answers;
    answers = isWell;
    if (hasReturned) onReturn();
  }
  const syncFetch: typeof fetch = async (...request) => {
    try {
      return await fetchImpl(...request);
    } catch (error) {
      note(false);
      throw error;
    }
  };
  return {
    syncFetch,
    fetch: (async (...request) => {
      const response = await syncFetch(...request);
      note(response.status < 500);
      return response;
    }) satisfies typeof fetch,
  };
}
