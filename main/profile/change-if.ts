import type { ProfileDocument, ProfileStore } from './profile-document.ts';

const UNCHANGED = new Error('Nothing is to be written.');

/** Changes the profile unless `change` returns false, which means that the newest document needs no change. */
export async function changeIf(
  mutate: ProfileStore['mutate'],
  change: (profile: ProfileDocument) => boolean,
): Promise<boolean> {
  try {
    await mutate((profile) => {
      if (!change(profile)) throw UNCHANGED;
    });
    return true;
  } catch (error) {
    if (error === UNCHANGED) return false;
    throw error;
  }
}
