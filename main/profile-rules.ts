import { externalImagePreferencesForAccounts } from '../shared/mail/external-images.ts';
import { keepAccountPreferences } from './compose/drafts/compose-preferences.ts';
import { keepSignatureImages } from './compose/drafts/draft-signature.ts';
import type { ProfileDocument } from './profile/profile-document.ts';

/** Rules that keep every stored profile consistent. Each edits the document in place. */
export const PROFILE_RULES: readonly ((profile: ProfileDocument) => void)[] = [
  keepAccountPreferences,
  keepSignatureImages,
  function keepImagePolicies(profile) {
    if (!profile.externalImagePreferences) return;
    profile.externalImagePreferences = externalImagePreferencesForAccounts(profile);
  },
];
