import { isFolderPath, isUid, type MessageRef } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { isIdentifier, matches } from '../../shared/text.ts';

/** A reference as the page sends it. Which UIDVALIDITY it needs is for each operation to say. */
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

/** A reference whose UIDVALIDITY, where it names one, is decimal text. */
export function isVersionedRef(ref: MessageRef): boolean {
  const { uidValidity = '' } = ref;
  return validMessageRef(ref) && matches(uidValidity, /^\d{0,20}$/);
}
