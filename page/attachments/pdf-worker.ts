// A file of our own, so that the built worker is called .js like every other script of the page.
import 'pdfjs-dist/build/pdf.worker.min.mjs';

type Reader = { initializeFromPort(port: MessagePort): void };
const { pdfjsWorker } = self as unknown as { pdfjsWorker: { WorkerMessageHandler: Reader } };

// Whoever draws the file speaks to this worker directly.
self.addEventListener('message', ({ ports: [port] }) => {
  if (!port) return;
  pdfjsWorker.WorkerMessageHandler.initializeFromPort(port);
  port.start();
});
