/// Where the PDF reader's helpers stand: its worker, character maps, fonts, decoders and colour profiles. It finds them
/// by their names, so the build keeps those (`vite.config.ts`).

import worker from 'pdfjs-dist/build/pdf.worker.min.mjs?url&no-inline';

const maps = import.meta.glob<string>('../../../node_modules/pdfjs-dist/cmaps/*.bcmap', { eager: true, query: '?url&no-inline', import: 'default' });
const fonts = import.meta.glob<string>('../../../node_modules/pdfjs-dist/standard_fonts/*.{pfb,ttf}', { eager: true, query: '?url&no-inline', import: 'default' });
const decoders = import.meta.glob<string>('../../../node_modules/pdfjs-dist/wasm/*.{wasm,js}', { eager: true, query: '?url&no-inline', import: 'default' });
const profiles = import.meta.glob<string>('../../../node_modules/pdfjs-dist/iccs/*.icc', { eager: true, query: '?url&no-inline', import: 'default' });

const whole = (path: string) => new URL(path, import.meta.url).href;
const folder = (files: Record<string, string>) => new URL('.', whole(Object.values(files)[0])).href;

export const pdfWorker = (): string => whole(worker);

export const pdfAddresses = () => ({
  cMapUrl: folder(maps),
  cMapPacked: true,
  standardFontDataUrl: folder(fonts),
  wasmUrl: folder(decoders),
  iccUrl: folder(profiles),
});
