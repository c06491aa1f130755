/// Asks for the file that is to lie under the plan, and for what it doesn't say itself: which page of a PDF, and at
/// which scale it was drawn.

import type { Point } from '../../base/plane';
import { busy } from '../../shell/busy/busy';
import { openDialog } from '../../shell/dialogs/dialog';
import { resolveUnit } from '../../shell/dialogs/unit-question';
import type { HostFile } from '../../shell/files/host-file';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { cadReader } from './cad-reader';
import { drawingOfPage, DRAWING_MIME, MM_PER_POINT, packDrawing, PER_POINT, readRatio, scaleOnPage } from './drawings';
import { LIMITS, type Picture } from './pictures';
import type { PdfRecord } from './pdf/pdf-host';
import { prepare } from './prepare';

/// A picture ready to be laid; its place only where the file names one.
export interface Chosen {
  picture: Partial<Picture>;
  bytes: Uint8Array;
  left?: number; // lines beyond those that are kept
  /**
   * Set in place of the picture's x and y, not beside them.
   */
  onMap?: Point; // its middle, where it counts from a map's origin, mm
  without?: string; // what else of it isn't laid, in words
}

/// A PDF whose pages are all to become levels.
interface Plans {
  plans: Uint8Array;
}

const FAR = 1e6; // mm from the origin, beyond which a drawing's own place is that of a map
const MOST_NAMED = 8;
const ENDINGS = ['.pdf', '.dwg', '.dxf', '.png', '.jpg', '.jpeg'];

/**
 * Null stands for a closed dialog as well as for a refused file; a refusal has already been told
 * in the status by then.
 */
export async function chooseFile(app: HalvynContext): Promise<{ file: HostFile; chosen: Chosen | Plans } | null> {
  const { t } = app;
  const [file] = await app.host.openFile([{ description: t('pic.files'), extensions: ENDINGS }]);
  if (!file) return null;
  const refused = (key: string) => {
    app.status(t(key, { name: file.name }), true);
    return null;
  };
  // The ending decides, in either case: "Plan.PDF" gives "pdf". Other names give undefined and are
  // read as pictures.
  const kind = file.name.match(/\.(pdf|dwg|dxf)$/i)?.[1].toLowerCase();
  try {
    const chosen = kind === 'pdf' ? await fromPdf(app, file) : kind ? await fromCad(app, file, kind as 'dwg' | 'dxf') : await prepare(await file.file());
    if (!chosen) return null;
    if ('error' in chosen) return refused(chosen.error);
    // What `prepare` returns has neither key, so it goes on to be wrapped below.
    if ('picture' in chosen || 'plans' in chosen) return { file, chosen };
    const { bytes, mime, w, h: high } = chosen;
    return { file, chosen: { bytes, picture: { mime, w, h: high } } };
  } catch (error) {
    console.warn(`${file.name} could not be read.`, error);
    return refused('pic.err.damaged');
  }
}

type Answer = Chosen | Plans | { error: string } | null;

/**
 * The limit applies to the packed bytes, not to the number of lines. Fields of `picture` come last
 * and would win over those set here.
 */
function packed(drawing: Parameters<typeof packDrawing>[0], picture: Partial<Picture>, left: number): Answer {
  const bytes = packDrawing(drawing);
  return bytes.length > LIMITS.drawingBytes ? { error: 'pic.err.big' } : { bytes, left, picture: { mime: DRAWING_MIME, w: drawing.w, h: drawing.h, ...picture } };
}

async function fromPdf(app: HalvynContext, file: HostFile): Promise<Answer> {
  const reader = await import('./pdf/pdf-host');
  const record = { bytes: await file.bytes() };
  try {
    // The await matters: without it, `finally` would close the PDF while its dialog is still open.
    return await pageOf(app, file, record, reader);
  } finally {
    reader.closePdf(record).catch(() => {}); // one that never opened
  }
}

async function pageOf(app: HalvynContext, file: HostFile, record: PdfRecord, { pageVector, pdfInfo, renderRegion }: typeof import('./pdf/pdf-host')): Promise<Answer> {
  const { t } = app;
  const info = await busy({ title: t('pic.reading', { name: file.name }) }, () => pdfInfo(record));
  const page = h('input', { class: 'input', type: 'number', min: '1', max: String(info.pages), value: '1' });
  const scale = h('input', { class: 'input', placeholder: '1 : 50' });
  const look = h('select', { class: 'select' }, (['lines', 'image'] as const).map((each) => h('option', { value: each }, t(`pic.pdf.${each}`))));
  const note = h('p', { class: 'muted' });
  // Kept within the pages: of five, "7" gives 5, "2.6" gives 3, and an empty field gives 1.
  const chosenPage = () => Math.max(1, Math.min(info.pages, Math.round(Number(page.value)) || 1));
  const field = (label: string, input: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), input);
  // Once a scale has been typed, changing the page no longer overwrites it.
  let typed = false;
  scale.oninput = () => (typed = true);
  const follow = async () => {
    const n = chosenPage();
    const { groups, texts } = await pageVector(record, n);
    // The page may have changed during the wait; a late answer for the earlier one must not fill
    // the fields.
    if (n !== chosenPage()) return;
    const lines = groups.reduce((sum, { segs }) => sum + segs.length / 4, 0);
    const named = scaleOnPage(texts);
    if (!typed) scale.value = named ? `1 : ${named}` : '';
    if (!lines) look.value = 'image'; // a scan has none
    note.textContent = lines ? t('pic.pdf.holds', { n: lines }) : t('pic.pdf.scan');
  };
  page.onchange = () => void follow();
  // Awaited before the dialog opens, so that it shows the first page's scale and look from the
  // start.
  await follow();
  const ratio = () => readRatio(scale.value);
  const answer = await openDialog({
    title: file.name,
    size: 'small',
    content: h('div', { class: 'stack' }, info.pages > 1 && field('pic.pdf.page', page), field('pic.pdf.look', look), field('pic.pdf.scale', scale), note),
    buttons: info.pages > 1 ? [{ id: 'plans', label: t('pic.pdf.plans') }, { id: 'lay', label: t('pic.pdf.lay') }] : [{ id: 'lay', label: t('pic.pdf.lay') }],
    // An empty scale is accepted and leaves the size of a pixel unset; one that is filled in has
    // to give a ratio above 0. Making levels of all pages needs no scale here.
    accept(button) {
      if (button === 'plans') return true;
      const good = !scale.value.trim() || ratio() > 0;
      if (!good) app.status(t('pic.err.scale'), true);
      return good;
    },
  }).closed;
  if (answer === 'plans') return { plans: record.bytes };
  if (answer !== 'lay') return null;
  const n = chosenPage();
  const known = ratio();
  if (look.value === 'lines') {
    const lines = await pageVector(record, n);
    // At 1 : 50 a point is 17.64 mm of the plan, and with 100 pixels to a point each pixel is
    // 0.1764 mm.
    return packed(drawingOfPage(lines), known ? { mmPerPx: (MM_PER_POINT * known) / PER_POINT, scaled: true } : {}, lines.left);
  }
  const { w, h: high } = info.sizes[n - 1] ?? { w: 595, h: 842 };
  // At most four pixels a point, fewer where the longer side would exceed the limit: 595 by 842
  // points become 2380 by 3368 pixels if the limit allows it.
  const perPoint = Math.min(4, LIMITS.pixels / Math.max(w, high));
  const canvas = await busy({ title: t('pic.reading', { name: file.name }) }, () => renderRegion(record, n, { scale: perPoint, w, h: high }));
  const ctx = canvas.getContext('2d')!;
  // Paints beneath what is already there, so clear parts turn white and the page's content stays
  // uncovered.
  ctx.globalCompositeOperation = 'destination-over';
  ctx.fillStyle = '#fff';
  ctx.fillRect(0, 0, canvas.width, canvas.height);
  const made = await prepare(await canvas.convertToBlob({ type: 'image/png' }));
  if ('error' in made) return made;
  // Divided by the width that `prepare` returned, which needn't be the canvas's. For 595 points at
  // 1 : 50 and 2380 pixels, a pixel is 4.41 mm.
  return { bytes: made.bytes, picture: { mime: made.mime, w: made.w, h: made.h, ...(known && { mmPerPx: (w * MM_PER_POINT * known) / made.w, scaled: true }) } };
}

async function fromCad(app: HalvynContext, file: HostFile, kind: 'dwg' | 'dxf'): Promise<Answer> {
  const [{ compileDrawing }, { drawingOfSpace, leftOut, MM_OF_UNIT, MM_PER_PIXEL }] = await Promise.all([import('../../shell/drawing/compile'), import('./cad-drawing')]);
  // `cadReader.read` has to be filled in before this runs.
  const model = await busy({ title: app.t('pic.reading', { name: file.name }) }, () => cadReader.read!(file, kind));
  const { spaces: [space], layers, notes } = compileDrawing(model);
  const off = new Set(layers.filter((layer) => layer.off).map(({ name }) => name));
  const size = Math.max(space.bounds.maxX - space.bounds.minX, space.bounds.maxY - space.bounds.minY);
  // A header unit of 6 gives 1000 mm without a question; a missing or unlisted one leads to the
  // question. The size passed along is still in the drawing's own units.
  const unit = MM_OF_UNIT[Number(model.header.INSUNITS)] ?? (await askUnit(file, size));
  if (!unit) return null;
  const made = drawingOfSpace(space, unit, off);
  if (!made) return { error: 'pic.err.empty' };
  // A middle at (3000, 4000) mm is 5000 from the origin and is kept as x and y. One at a million
  // or more goes into `onMap`, and the picture gets no place.
  const isFar = Math.hypot(made.x, made.y) >= FAR;
  const own = isFar ? {} : { x: made.x, y: made.y };
  const answer = packed(made.drawing, { mmPerPx: MM_PER_PIXEL, scaled: true, ...own }, made.left);
  const without = leftOut(space, off, model.blocks, notes);
  // Counts of 0 and empty lists add no words, so `without` is an empty text when nothing was left
  // out.
  const listed = (['off', 'tone', 'pictures'] as const).flatMap((kind) => (without[kind] ? [app.t(`pic.without.${kind}`, { n: without[kind] })] : []));
  const named = (['xrefs', 'others'] as const).flatMap((kind) => (without[kind].length ? [app.t(`pic.without.${kind}`, { list: without[kind].slice(0, MOST_NAMED).join(', ') })] : []));
  return answer && 'picture' in answer ? { ...answer, without: [...listed, ...named].join(', '), ...(isFar && { onMap: [made.x, made.y] }) } : answer;
}

const UNITS: readonly (readonly [id: string, mm: number])[] = [['m', 1000], ['mm', 1], ['cm', 10], ['ft', 304.8], ['in', 25.4]];

/**
 * The suggestion rests on size alone: a drawing 12000 units across suggests mm, one 12 across
 * suggests m. Null when no known unit was chosen.
 */
async function askUnit({ name }: HostFile, size: number): Promise<number | null> {
  const answer = await resolveUnit({ file: name, format: name.split('.').at(-1)!.toUpperCase(), choices: UNITS.map(([id]) => id), suggest: size > 1000 ? 'mm' : 'm' });
  return UNITS.find(([id]) => id === answer?.unit)?.[1] ?? null;
}
