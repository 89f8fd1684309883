/** The filters of a listing after the days were turned into instants. */
export type ListingFilters = { from: string; since?: Date; before?: Date; attachmentsOnly: boolean };

export function hasFilters(filters: ListingFilters | undefined): boolean {
  return Boolean(filters && (filters.from || filters.since || filters.before || filters.attachmentsOnly));
}
