import { startLocalServer } from '../stand-ins/local-server.ts';
import { createGoogleServices } from './google-services.ts';
import { SIGN_IN_PAGE } from './sign-in.ts';

/** All hosts of Google behind one local address, which names them at the start of its paths. */
export const startGoogleServer = (options: Parameters<typeof createGoogleServices>[0] = {}) =>
  startLocalServer(() => {
    const service = createGoogleServices(options);
    return {
      service,
      answer: (path, request) => service.fetch(`https:/${path}`, request),
      async openPage(address) {
        if (!address.startsWith(`${SIGN_IN_PAGE}?`)) return false;
        await service.openBrowser(address);
        return true;
      },
    };
  });
