const MAX_LENGTH = 120;

/** Returns the trimmed name for recipients. Undefined if missing, null if it is not allowed in a header. */
export function normalizeSenderDisplayName(value: unknown): string | null | undefined {
  if (value === undefined) return undefined;
  const isAcceptable =
    typeof value === 'string' &&
    value.length <= MAX_LENGTH &&
    value.isWellFormed() &&
    !/[\u0000-\u001f\u007f-\u009f\u2028\u2029]/.test(value);
  return isAcceptable ? value.trim() : null;
}
