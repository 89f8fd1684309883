import { isFolderPath, isUid, type MessageRef } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { isIdentifier, matches } from '../../shared/text.ts';

/** Checks a message reference from the page. Each operation checks the UIDVALIDITY as needed. */
export function validMessageRef(value: unknown): value is MessageRef {
  return (
    isRecord(value) &&
    isIdentifier(value.accountId) &&
    isFolderPath(value.folder) &&
    isUid(value.uid) &&
    (value.methodEpoch === undefined ||
      (Number.isSafeInteger(value.methodEpoch) && Number(value.methodEpoch) >= 0))
  );
}

/** Returns true for a valid reference whose UIDVALIDITY, if present, is a decimal number. */
export function isVersionedRef(ref: MessageRef): boolean {
  const { uidValidity = '' } = ref;
  return validMessageRef(ref) && matches(uidValidity, /^\d{0,20}$/);
}
