/** What a search looks for, as it is stored: empty fields are absent and a flag is there only when it is true. */
export type SearchCriteria = {
  folder: string;
  accountId?: string;
  groupId?: string;
  exactFolder?: true;
  allFolders?: true;
  unreadOnly?: true;
  attachmentsOnly?: true;
  query?: string;
  from?: string;
  since?: string;
  until?: string;
  recentDays?: 7;
};

export type SavedSearch = { id: string; name: string; criteria: SearchCriteria };
