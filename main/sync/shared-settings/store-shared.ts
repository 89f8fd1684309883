import { sameJson } from '../../kit/input/json-document.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { ALL_SETTINGS } from '../settings/synced-settings.ts';

/** The profile members that hold shared settings. */
const SHARED_MEMBERS = [
  'accounts',
  ...ALL_SETTINGS.flatMap(({ name, only }) => (only === 'copy' ? [] : [name])),
];
export const isSharedAlike = (one: ProfileDocument, other: ProfileDocument) =>
  SHARED_MEMBERS.every((name) => sameJson(membersOf(one)[name], membersOf(other)[name]));
