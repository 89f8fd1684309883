import { MalformedRequest } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';

type Announcement = { title: string; body: string; url: string | null };

export type News = {
  announcements: Announcement[];
  /** The newest version of the program, if it should be announced. */
  release: { latest?: { version: string; url: string } };
};

const PAGE = 50;

/** The announcements, which are the same for everybody, and the health check. */
export function announcementsChapter({ announcements, release }: News): Chapter {
  return {
    open: {
      'GET /health': () => ({ status: 'ok' }),
      'GET /v1/releases/latest': () => release.latest,
    },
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
