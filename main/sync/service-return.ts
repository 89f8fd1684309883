/** The same `fetch`, which tells when the service answers again, or for the first time. */
export function noticingReturn(fetchImpl: typeof fetch, onReturn: () => void): typeof fetch {
  let answers = false;
  function note(isWell: boolean) {
    const hasReturned = isWell && !answers;
    answers = isWell;
    if (hasReturned) onReturn();
  }
  return async (...request) => {
    try {
      const response = await fetchImpl(...request);
      note(response.status < 500);
      return response;
    } catch (error) {
      note(false);
      throw error;
    }
  };
}
