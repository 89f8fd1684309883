import { startLocalServer } from '../stand-ins/local-server.ts';
import { createSyncService } from './sync-service.ts';

export const startSyncServer = (options: Parameters<typeof createSyncService>[0] = {}) =>
  startLocalServer((origin) => {
    const service = createSyncService({ ...options, origin });
    return {
      service,
      answer: (path, request) => service.fetch(origin + path, request),
      openPage: service.answerSignInPage,
    };
  });
