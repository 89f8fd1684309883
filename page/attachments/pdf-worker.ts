// A file of our own, so that the built worker is called .js like every other script of the page.
import 'pdfjs-dist/build/pdf.worker.min.mjs';
