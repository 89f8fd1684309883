/** Asks before a step that loses something. One place, so that every question looks and behaves alike. */
export function confirmStep(question: string): boolean {
  return window.confirm(question);
}
