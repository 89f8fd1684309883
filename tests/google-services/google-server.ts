import { startLocalServer } from '../stand-ins/local-server.ts';
import { createGoogleServices } from './google-services.ts';
import { SIGN_IN_PAGE } from './sign-in.ts';

/** Starts all of Google's hosts behind one local address, whose paths begin with the host name. */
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
