/**
 * Calls `connect` with the port that the page sends to this frame. Every other frame in the window could send one too, and
 * so reach what is shown here.
 */
export function receivePagePort(connect: (port: MessagePort) => void): void {
  window.addEventListener('message', ({ source, ports: [port] }) => {
    if (port && source === window.parent) connect(port);
  });
}
