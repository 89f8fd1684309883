/**
 * Reports when the service answers for the first time or again. For `fetch`, an error status counts as a failure; for
 * `syncFetch` only a lost connection does, because sync requests may be refused for other reasons.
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
