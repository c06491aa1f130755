/// Reads PDF files: how many pages they have and how large, a page's lines and texts, and a page as a picture. The
/// reader is loaded with the first file. What was read of a file is kept as long as its record, so that a page which a
/// preview and a tracer both want is read once; a failure is not kept.

import type { PDFDocumentProxy } from 'pdfjs-dist';
import { pageLines, viewMatrix, type PageLines } from './page-lines';

export interface PdfRecord {
  readonly bytes: Uint8Array;
}

export interface PdfInfo {
  pages: number;
  sizes: { w: number; h: number }[]; // points, as the pages are shown
  layers: { id: string; name: string; on: boolean }[];
}

/// Layers by their ids; an empty choice means what the file says itself.
export type LayerChoice = Readonly<Record<string, boolean>>;

const MOST_SIZES = 500;
const LONGEST_NAME = 120;

type Reader = typeof import('pdfjs-dist');
let reader: Promise<Reader> | null = null;

function loadReader(): Promise<Reader> {
  const loading = (reader ??= Promise.all([import('pdfjs-dist'), import('./pdf-files')]).then(([made, files]) => {
    made.GlobalWorkerOptions.workerSrc = files.pdfWorker();
    return made;
  }));
  loading.catch(() => (reader = null));
  return loading;
}

/// Shares the answer among all who ask for the same, and forgets a failed one.
function kept<T>(make: (record: PdfRecord, key: string) => Promise<T>): (record: PdfRecord, key?: string) => Promise<T> {
  const answers = new WeakMap<PdfRecord, Map<string, Promise<T>>>();
  return (record, key = '') => {
    const own = answers.get(record) ?? new Map<string, Promise<T>>();
    answers.set(record, own);
    const known = own.get(key);
    if (known) return known;
    const made = make(record, key);
    own.set(key, made);
    made.catch(() => own.delete(key));
    return made;
  };
}

export const openPdf = kept(async ({ bytes }): Promise<PDFDocumentProxy> => {
  const { getDocument } = await loadReader();
  const { pdfAddresses } = await import('./pdf-files');
  return getDocument({ data: bytes.slice(), isEvalSupported: false, enableXfa: false, verbosity: 0, ...pdfAddresses() }).promise;
});

/// Lets go of a file that nobody asks about any more; its worker ends.
export const closePdf = async (record: PdfRecord): Promise<void> => (await openPdf(record)).loadingTask.destroy();

export const pdfInfo = kept(async (record): Promise<PdfInfo> => {
  const file = await openPdf(record);
  const sizes: PdfInfo['sizes'] = [];
  for (let n = 1; n <= Math.min(file.numPages, MOST_SIZES); n++) {
    const { width, height } = (await file.getPage(n)).getViewport({ scale: 1 });
    sizes.push({ w: width, h: height });
  }
  const config = await file.getOptionalContentConfig().catch(() => null);
  const layers = [...(config ?? [])].map(([id, { name, visible }]) => ({ id, name: String(name || id).slice(0, LONGEST_NAME), on: visible !== false }));
  return { pages: file.numPages, sizes, layers };
});

async function contentOf(record: PdfRecord, choice: LayerChoice) {
  const config = await (await openPdf(record)).getOptionalContentConfig().catch(() => null);
  for (const [id, on] of Object.entries(choice)) config?.setVisibility(id, on);
  return config;
}

const choiceKey = (choice: LayerChoice) => JSON.stringify(Object.entries(choice).sort(([a], [b]) => (a < b ? -1 : 1)));

const vectors = kept(async (record, key): Promise<PageLines> => {
  const [n, choice] = JSON.parse(key) as [number, string];
  const { OPS } = await loadReader();
  const page = await (await openPdf(record)).getPage(n);
  const config = await contentOf(record, Object.fromEntries(JSON.parse(choice) as [string, boolean][]));
  const names = new Map([...(config ?? [])].map(([id, { name }]) => [id, String(name || id)]));
  const shown = (group: { id?: string }) => {
    try {
      return config?.isVisible(group) ?? true;
    } catch {
      return true;
    }
  };
  const { items } = await page.getTextContent();
  const [x0, y0, x1, y1] = page.view;
  return pageLines(await page.getOperatorList(), OPS, {
    view: viewMatrix([x0, y0, x1, y1], page.rotate),
    size: page.getViewport({ scale: 1 }),
    layer: (group) => (shown(group) ? (names.get(group.id ?? '') ?? '') : null),
    texts: items.flatMap((item) => ('str' in item ? [item] : [])),
  });
});

/// The lines and texts of a page, counted from 1.
export const pageVector = (record: PdfRecord, n: number, layers: LayerChoice = {}): Promise<PageLines> => vectors(record, JSON.stringify([n, choiceKey(layers)]));

export interface Region {
  scale: number; // pixels a point
  x0?: number; // of its lower left corner, points
  y0?: number;
  w: number;
  h: number;
  layers?: LayerChoice;
}

/// A part of a page as a picture without a background.
export async function renderRegion(record: PdfRecord, n: number, { scale, x0 = 0, y0 = 0, w, h, layers = {} }: Region): Promise<OffscreenCanvas> {
  const page = await (await openPdf(record)).getPage(n);
  const canvas = new OffscreenCanvas(Math.max(1, Math.ceil(w * scale)), Math.max(1, Math.ceil(h * scale)));
  const { height } = page.getViewport({ scale });
  const viewport = page.getViewport({ scale, offsetX: -x0 * scale, offsetY: -(height - (y0 + h) * scale) });
  const chosen = Object.keys(layers).length ? contentOf(record, layers).then((config) => config ?? undefined) : undefined;
  await page.render({
    canvas: null,
    canvasContext: canvas.getContext('2d') as unknown as CanvasRenderingContext2D,
    viewport,
    background: 'rgba(0,0,0,0)',
    annotationMode: 0,
    optionalContentConfigPromise: chosen as never,
  }).promise;
  return canvas;
}
