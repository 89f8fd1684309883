import { MalformedRequest } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';

export type Announcement = { title: string; body: string; url: string | null };

const PAGE = 50;

/** News of the makers, the same for everybody, and the sign that the service is well. */
export function announcementsChapter(announcements: readonly Announcement[]): Chapter {
  return {
    open: { 'GET /health': () => ({ status: 'ok' }) },
    signedIn: {
      'GET /v1/announcements'({ query }) {
        const after = query.get('after') ?? '';
        if (!/^\d{1,15}$/.test(after)) throw new MalformedRequest('after is no announcement id');
        const all = announcements.map((announcement, index) => ({ id: index + 1, ...announcement }));
        return { announcements: all.slice(Number(after)).slice(0, PAGE) };
      },
    },
  };
}
