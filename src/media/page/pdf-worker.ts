// The renderer of PDFs beside the page, within limits.

import './pdf-limits.ts';
import 'pdfjs-dist/build/pdf.worker.min.mjs';
