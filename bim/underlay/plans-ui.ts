/// A PDF with a plan on each page becomes a building: each page gets its level and its scale, its walls are shown on it
/// as they are found, and all pages are made in one step, each over the one below.

import { arcOf, pointOfArc } from '../../base/arcs';
import { distance, mix, type Point } from '../../base/plane';
import { busy } from '../../shell/busy/busy';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { layOver, type FoundWall } from '../../engines/tracing';
import { levelName } from '../building/level-changes';
import type { HalvynContext } from '../core/state';
import { lenMark, parseLen } from '../core/units';
import type { DrawKit } from '../plan/draw/kit';
import { readWalls } from '../walls/wall-model';
import { drawingOfPage, DRAWING_MIME, MM_PER_POINT, packDrawing, PER_POINT, readRatio, scaleOnPage } from './drawings';
import type { ReadPlan } from './find-plan';
import { LIMITS, type Picture } from './pictures';
import type { PageLines } from './pdf/page-lines';
import { closePdf, pageVector, pdfInfo, renderRegion } from './pdf/pdf-host';
import { prepare, toBase64 } from './prepare';
import { drawingRequest, found, scanRequest } from './read-plan';
import { countOf } from './trace-ui';
import { tracePages, type TracedPage } from './trace';
import './underlay.css';

const MOST_PAGES = 60;
const NONE = '';
const NEW = 'new';
const VIEW = { w: 460, h: 380 }; // px of the preview
const FOUND = { wall: '#1a6fd9b0', door: '#e08a1eb0', window: '#2fa36bb0' };
const DRAGGED = 12; // pixels of the preview
const MARGIN = 2500; // mm round a plan, for its title
const BETWEEN = 1500; // mm between two plans on a page, at least
const PLAN_WALLS = 4; // with a door: what has fewer is an elevation, a section or a table

/**
 * One row of the table. The object itself is the identity, not `n`: when a sheet holds several
 * plans, split makes further objects with the same `n`, and the maps of rows are keyed by object.
 */
interface PlanPage {
  n: number;
  level: string | null; // GlobalId, NEW or NONE; null until the page has been read
  name: string; // of a new level
  elevation: number; // mm
  scale: number; // 50 for 1 : 50, 0 while nobody knows it
  part: Part | null; // of the page; the whole of it without one
  /**
   * What the last reading gave, kept with the scale and part it was made at. isNow compares these
   * with the page's present ones, so a change of either makes the reading stale without anything
   * having to clear it.
   */
  read: { scale: number; part: Part | null; plan: ReadPlan } | null;
  failed: boolean;
}

/// A rectangle of a page, points.
type Part = readonly [x0: number, y0: number, x1: number, y1: number];

/**
 * Opens the dialog, reads the pages in the background while it is open, and makes the levels once
 * it closes with "make". State lives in `pages`, `chosen` and `picks`; the handlers change these
 * first, then call fill, paint or work to follow.
 */
export async function plansOfPdf(app: HalvynContext, kit: DrawKit, file: string, bytes: Uint8Array): Promise<void> {
  const { t } = app;
  const { levels } = kit.S;
  // Remembered so that it can be compared after each long wait at the end: if app.cur() has become
  // another by then, nothing is committed to it.
  const entry = app.cur();
  // The same object goes to each call of the PDF host and to closePdf at the end, so pass this one
  // on and not a copy.
  const record = { bytes };
  const { pages: count, sizes } = await pdfInfo(record);
  const pages = Array.from({ length: Math.min(count, MOST_PAGES) }, (_, i): PlanPage => ({ n: i + 1, level: null, name: '', elevation: 0, scale: 0, part: null, read: null, failed: false }));
  const gone = new AbortController();
  let chosen = pages[0];
  // Kept in points, counted from the lower left corner of the page, so they don't depend on the
  // size of the preview.
  let picks: Point[] = []; // points of the page

  const sizeOf = ({ n }: PlanPage) => sizes[n - 1] ?? { w: 595, h: 842 };
  const linesOf = ({ groups }: PageLines) => groups.some(({ segs }) => segs.length > 0);
  // The part is compared by identity. Each drag makes a new array, so even an equal rectangle is
  // read again, while going back to the scale of the last reading makes that reading valid at
  // once.
  const isNow = ({ read, scale, part }: PlanPage) => read?.scale === scale && scale > 0 && read.part === part;
  const anyScale = () => pages.find(({ scale }) => scale > 0)?.scale ?? 0; // most sets are drawn at one
  const made = () => pages.filter((page) => page.level && isNow(page) && page.read!.plan.plan.walls.length > 0);

  // Reading

  /// As a picture lies under a plan, with its middle at the origin.
  const lain = (w: number, high: number, mmPerPx: number) => ({ w, h: high, x: 0, y: 0, mmPerPx, angle: 0, layersOff: [], locked: false });
  // Segments lie flat in one array, four numbers each: x, y, x, y. One is kept if both its ends
  // are inside the part, so a line that crosses the edge goes as a whole. With the part [0, 0,
  // 100, 100], the segment 0,0,10,0 stays and 5,5,200,5 is dropped.
  const linesIn = async ({ n, part }: PlanPage): Promise<PageLines> => {
    const lines = await pageVector(record, n);
    if (!part) return lines;
    const inside = (x: number, y: number) => x >= part[0] && x <= part[2] && y >= part[1] && y <= part[3];
    const kept = (segs: readonly number[]) => segs.flatMap((_, i) => (i % 4 || !inside(segs[i], segs[i + 1]) || !inside(segs[i + 2], segs[i + 3]) ? [] : segs.slice(i, i + 4)));
    return { ...lines, groups: lines.groups.map((group) => ({ ...group, segs: kept(group.segs) })), texts: lines.texts.filter(({ x, y }) => inside(x, y)) };
  };
  const scanOf = async (page: PlanPage) => {
    const { w, h: high } = sizeOf(page);
    // At most 4 pixels a point, and no side longer than LIMITS.pixels. A page of 595 by 842 points
    // gets 4, since 5000 / 842 is 5.9; one that is 3370 high gets 1.48.
    const k = Math.min(4, LIMITS.pixels / Math.max(w, high));
    const canvas = await renderRegion(record, page.n, { scale: k, w, h: high });
    if (page.part) {
      const [x0, y0, x1, y1] = page.part;
      const ctx = canvas.getContext('2d')!;
      // Wipes what lies outside the part but leaves the canvas as large as the page. The middle of
      // the canvas thus stays the middle of the page, on which the places of walls, preview and
      // picture all rest. The rectangle is turned over because a page counts y from below and a
      // canvas from above.
      ctx.globalCompositeOperation = 'destination-in';
      ctx.fillRect(x0 * k, (high - y1) * k, (x1 - x0) * k, (y1 - y0) * k);
    }
    // Divides by the width that the canvas really has instead of by `k`, so rounding to whole
    // pixels does no harm. At 1 : 50, 595 points on 2380 pixels give 12.5 times MM_PER_POINT.
    return { canvas, mmPerPx: (w * MM_PER_POINT * page.scale) / canvas.width };
  };
  const readPage = async (page: PlanPage) => {
    const { part } = page;
    const lines = await linesIn(page);
    // A scale that is set already wins, then the one written on the page, then that of the first
    // page that has one. If there is none, the page stays unread and its row asks for a scale.
    page.scale ||= scaleOnPage(lines.texts) ?? anyScale();
    // Scale and part are noted before the wait for the reading, as the user may change them
    // meanwhile. The result is stored with the values it was made from, so isNow finds it stale
    // and work takes the page up again.
    const { scale } = page;
    if (!scale || isNow(page)) return;
    let request;
    if (linesOf(lines)) {
      const drawing = drawingOfPage(lines);
      request = drawingRequest(lain(drawing.w, drawing.h, (MM_PER_POINT * scale) / PER_POINT), drawing);
    } else {
      const { canvas, mmPerPx } = await scanOf(page);
      request = scanRequest(lain(canvas.width, canvas.height, mmPerPx), canvas);
    }
    const plan = await found(request, gone.signal);
    // A page is split when nobody has chosen its level or part yet. After a split nothing is
    // stored here: work then reads each part on its own, this page's included.
    if (page.level === null && !part && split(page, plan)) return;
    page.read = { scale, part, plan };
    // Must come after `read` is set, since levelOf counts the walls and doors in it.
    if (page.level === null) page.level = levelOf(page, lines);
  };
  /// Several plans on a page get a row each. They are plans of one house, so that they fit over each other.
  const split = (page: PlanPage, { plan }: ReadPlan): boolean => {
    // Small groups such as a legend or a detail are left out, and so get no row and have no say in
    // whether the page is split.
    const groups = apart(plan.walls).filter(({ walls }) => walls.length >= PLAN_WALLS);
    const [first, ...others] = groups.map(({ walls }) => cornersOf(walls));
    // One group that doesn't fit over the first is enough to leave the page whole.
    if (!others.length || others.some((corners) => !layOver(corners, first))) return false;
    const { w, h: high } = sizeOf(page);
    const k = 1 / (MM_PER_POINT * page.scale);
    const parts = groups.map(({ box: [x0, y0, x1, y1] }): Part => {
      // Half the gap to the nearest plan on the left or right, at most MARGIN, so that neighbours
      // don't take each other's lines. A gap of 3000 gives 1500, one of 8000 gives 2500. Plans
      // that overlap in x, and the plan itself, yield negative gaps, which are filtered out; with
      // no gap left, it is MARGIN.
      const beside = Math.min(...groups.flatMap(({ box }) => [x0 - box[2], box[0] - x1].filter((gap) => gap > 0)), MARGIN * 2) / 2;
      // From millimetres round the middle of the page back to points from its lower left corner.
      // Below the plan the whole MARGIN is taken, where a title may stand.
      return [(x0 - beside) * k + w / 2, (y0 - MARGIN) * k + high / 2, (x1 + beside) * k + w / 2, (y1 + beside) * k + high / 2];
    });
    page.part = parts[0];
    // The copies take over the scale found for the page, and a level of null, by which work finds
    // them and levelOf later gives each its own.
    const added = parts.slice(1).map((part): PlanPage => ({ ...page, part }));
    // Put right behind their page, because the order of `pages` decides which level is guessed
    // next and which plan is laid first.
    pages.splice(pages.indexOf(page) + 1, 0, ...added);
    added.forEach(addRow);
    // Appending a row that is in the table already moves it, so this puts all rows in the order of
    // `pages`.
    body.append(...pages.map((each) => rows.get(each)!));
    return true;
  };
  /// The level that a plan names, or the one after that of the plan before it.
  const levelOf = ({ read }: PlanPage, { texts }: PageLines): string => {
    const { w, d } = countOf(read!.plan.plan);
    // Too few walls or no door means that it is no plan; a plan that repeats one already read is
    // left out as well. The page can't be compared with itself, as its own level is still null
    // here.
    if (w < PLAN_WALLS || !d || pages.some((other) => other.level && isNow(other) && repeats(read!.plan, other.read!.plan))) return NONE;
    const taken = pages.flatMap(({ level }) => level || []);
    // The largest lettering comes first, as a title is likelier to name the level than a note is.
    // If that level is taken, the page gets none instead of a second plan on the same level.
    const named = texts.flatMap(({ s, h: high }) => levels.filter(({ name }) => words(s).includes(words(name))).map(({ guid }) => ({ guid, high }))).sort((a, b) => b.high - a.high);
    if (named.length) return taken.includes(named[0].guid) ? NONE : named[0].guid;
    // Without a name, the level after the last one taken is used. If none is taken yet, it begins
    // with the level now shown, and past the end of the list, or once a page is new, further pages
    // become new levels.
    const last = levels.findLastIndex(({ guid }) => taken.includes(guid));
    const next = taken.includes(NEW) ? undefined : last < 0 ? (kit.level ?? levels[0]) : levels[last + 1];
    return next?.guid ?? NEW;
  };
  const beNew = (page: PlanPage) => {
    const others = pages.filter((each) => each !== page && each.level === NEW && each.name);
    const names = [...levels, ...others.map(({ name }) => ({ name }) as (typeof levels)[number])];
    page.name = levelName(names, names.length);
    const top = Math.max(...levels.map(({ elevation, height }) => elevation + height), 0);
    // The first new level stands on top of the highest one there is, each further one a storey
    // above the highest new one. If the last level lies at 2800 and is 2800 high, they come at
    // 5600 and 8400.
    page.elevation = others.length ? Math.max(...others.map(({ elevation }) => elevation)) + (levels.at(-1)?.height ?? 3000) : top;
  };
  let working = false;
  // One loop at a time, so pages are read one after the other. A call while it runs returns at
  // once, which loses nothing: the loop looks for the next page anew after each reading and so
  // meets whatever has changed.
  const work = async () => {
    if (working) return;
    working = true;
    const tried = new Set<string>();
    // Keeps the loop from taking a page without a scale again and again. The key holds the scale
    // that the page would get, so page 1, tried in vain as "1 0", is tried again as "1 50" once
    // another page has brought 1 : 50.
    const attempt = ({ n, scale, part }: PlanPage) => `${n} ${scale || anyScale()} ${part?.join()}`;
    const next = () => pages.find((page) => page.level !== NONE && !isNow(page) && !page.failed && !tried.has(attempt(page)));
    for (let page = next(); page && !gone.signal.aborted; page = next()) {
      tried.add(attempt(page));
      fill(page, t('plans.reading'));
      // A page that fails is marked and passed over, and the rest are still read. The mark stays
      // until a new scale or a drag clears it.
      await readPage(page).catch((error: unknown) => {
        if (!gone.signal.aborted) console.warn(`Page ${page.n} of ${file} could not be read.`, error);
        page.failed = true;
      });
      // Runs for a page that has just become a new level. A name that is there already, perhaps
      // typed by the user, is kept when the page is read again.
      if (page.level === NEW && !page.name) beNew(page);
      if (!gone.signal.aborted) fill(page);
    }
    working = false;
  };

  // The table

  const body = h('tbody', null);
  const rows = new Map<PlanPage, HTMLElement>();
  const notes = new Map<PlanPage, HTMLElement>();
  const addRow = (page: PlanPage) => {
    rows.set(page, h('tr', { onclick: () => show(page) }));
    notes.set(page, h('td', { colSpan: 3, class: 'muted' }));
  };
  pages.forEach(addRow);
  const sum = h('p', { role: 'status' });
  // Builds the cells of a row anew from the page, so whatever a field should keep has to be
  // written to the page first. It also renews the sum of all pages, and the preview if this page
  // is the one shown.
  const fill = (page: PlanPage, said = '') => {
    const level = h(
      'select',
      { class: 'select', 'aria-label': t('plans.level', { n: page.n }), onchange: (event) => {
        page.level = (event.target as HTMLSelectElement).value;
        if (page.level === NEW) beNew(page);
        fill(page);
        void work();
      } },
      page.level === null && h('option', { value: '?', selected: true }, '…'),
      h('option', { value: NONE, selected: page.level === NONE }, t('plans.none')),
      levels.map((each) => h('option', { value: each.guid, selected: page.level === each.guid }, each.title ?? each.name)),
      h('option', { value: NEW, selected: page.level === NEW }, t('plans.new')),
    );
    const name = h('input', { class: 'input', value: page.name, 'aria-label': t('plans.new.name'), onchange: () => void (page.name = name.value.trim() || page.name) });
    const height = h('input', { class: 'input', value: lenMark(page.elevation, kit.units), 'aria-label': t('plans.new.elevation'), onchange: () => {
      page.elevation = parseLen(height.value, kit.units) ?? page.elevation;
      height.value = lenMark(page.elevation, kit.units);
    } });
    const scale = h('input', { class: 'input', value: page.scale ? `1 : ${Math.round(page.scale * 100) / 100}` : '', placeholder: '1 : 50', 'aria-label': t('plans.scale', { n: page.n }), onchange: () => {
      rescale(page, readRatio(scale.value));
    } });
    const note = notes.get(page)!;
    // The first reason that applies is shown. A note fills the three columns of the counts, so a
    // row has either a note or numbers.
    note.textContent = said || (page.failed ? t('plans.failed') : page.level === NONE ? '' : !page.scale ? t('plans.unscaled') : !isNow(page) ? t('plans.waits') : '');
    const { w, d, n } = isNow(page) ? countOf(page.read!.plan.plan) : { w: 0, d: 0, n: 0 };
    const counted = !note.textContent && page.level !== NONE;
    rows.get(page)!.replaceChildren(
      h('td', { class: 'number' }, String(page.n)),
      h('td', null, level, page.level === NEW && h('div', { class: 'plans-level' }, name, height)),
      h('td', null, scale),
      ...(counted ? [w, d, n].map((value) => h('td', { class: 'number' }, String(value))) : [note]),
    );
    const all = made();
    const total = all.map(({ read }) => countOf(read!.plan.plan)).reduce(both, { w: 0, d: 0, n: 0 });
    sum.textContent = all.length ? t('plans.will', { ...total, l: all.length }) : t('plans.will.none');
    if (page === chosen) void paint();
  };
  // A scale goes to this page and to those that have none; pages with another scale keep theirs.
  // An entry that is no scale changes nothing, and filling the rows again brings back the old
  // value. Clearing `failed` lets work try once more.
  const rescale = (page: PlanPage, scale: number) => {
    if (scale > 0) for (const each of pages) if (each === page || !each.scale) Object.assign(each, { scale, failed: false });
    pages.forEach((each) => fill(each));
    void work();
  };

  // The preview

  const canvas = h('canvas', { class: 'plans-view', width: VIEW.w * 2, height: VIEW.h * 2 });
  const length = h('input', { class: 'input', disabled: true, onchange: () => {
    const mm = parseLen(length.value, kit.units) ?? 0;
    // The true length by the length on paper: 4000 mm over a line that is 80 mm long on the sheet
    // makes 1 : 50.
    if (picks.length === 2 && mm > 0) rescale(chosen, mm / (distance(picks[0], picks[1]) * MM_PER_POINT));
  } });
  // Holds the promise, not the finished sheet, so several paints during one rendering share it.
  // The key is the page's number, so the parts of one page share it too.
  const look = new Map<number, Promise<OffscreenCanvas>>(); // of the last page only
  // Canvas pixels a point, so that the whole page fits. For 595 by 842 points it is the lesser of
  // 920 / 595 and 760 / 842, so 0.90.
  const fit = () => Math.min((VIEW.w * 2) / sizeOf(chosen).w, (VIEW.h * 2) / sizeOf(chosen).h);
  const show = (page: PlanPage) => {
    if (page !== chosen) picks = [];
    chosen = page;
    for (const [each, row] of rows) row.setAttribute('aria-selected', String(each === chosen));
    void paint();
  };
  const paint = async () => {
    const page = chosen;
    const k = fit();
    const { w, h: high } = sizeOf(page);
    if (!look.has(page.n)) {
      look.clear();
      look.set(page.n, renderRegion(record, page.n, { scale: k, w, h: high }));
    }
    const sheet = await look.get(page.n)!.catch(() => null);
    // Another page may have been chosen while the sheet was being rendered; its own paint draws
    // then, and this one must not draw over it.
    if (page !== chosen || gone.signal.aborted) return;
    const ctx = canvas.getContext('2d')!;
    ctx.fillStyle = '#fff';
    ctx.fillRect(0, 0, canvas.width, canvas.height);
    if (sheet) ctx.drawImage(sheet, 0, 0);
    if (page.level !== NONE && isNow(page)) {
      const { plan, turn } = page.read!.plan;
      const px = k / (MM_PER_POINT * page.scale); // pixels a millimetre
      ctx.save();
      // From here on the walls are drawn in their own millimetres, with the origin in the middle
      // of the page and y upwards. The plan was turned by `turn` against the sheet; as y is
      // flipped after the rotation, a positive angle turns it back. The order of the three calls
      // matters.
      ctx.translate((w / 2) * k, (high / 2) * k);
      ctx.rotate((turn * Math.PI) / 180);
      ctx.scale(px, -px);
      for (const { a, b, t: thick, bulge, openings } of plan.walls) {
        const round = arcOf(a, b, bulge);
        const whole = round?.len ?? distance(a, b);
        // A point so many millimetres along the wall from `a`. On a curved wall the same share of
        // the arc's angle is taken.
        const at = (mm: number): Point => (round ? pointOfArc(round, round.a0 + (round.theta * mm) / whole) : mix(a, b, mm / whole));
        const stroke = (from: number, to: number, color: string) => {
          ctx.strokeStyle = color;
          // Widths are in millimetres here, too. Thin walls get at least two pixels of the canvas,
          // so that they can still be seen.
          ctx.lineWidth = Math.max(thick, 2 / px);
          ctx.beginPath();
          const steps = round ? 24 : 1;
          // The first lineTo of an empty path acts as a moveTo, so no start is needed. A straight
          // stretch takes one step, a curved one 24.
          for (let i = 0; i <= steps; i++) ctx.lineTo(...at(from + ((to - from) * i) / steps));
          ctx.stroke();
        };
        // Walks along the wall and changes colour at each opening, which needs them in order of
        // their offset. In a wall of 5000 with a door of 900 at 1000, the strokes run 0 to 1000,
        // 1000 to 1900 and 1900 to 5000.
        let from = 0;
        for (const { offset, width, kind } of openings) {
          stroke(from, offset, FOUND.wall);
          from = offset + width;
          stroke(offset, from, FOUND[kind]);
        }
        stroke(from, whole, FOUND.wall);
      }
      ctx.restore();
    }
    if (page.part) {
      const [x0, y0, x1, y1] = page.part;
      ctx.strokeStyle = '#666';
      ctx.setLineDash([8, 6]);
      ctx.strokeRect(x0 * k, (high - y1) * k, (x1 - x0) * k, (y1 - y0) * k);
      // The dashes lie outside save and restore, and would otherwise carry over to the crosses
      // below.
      ctx.setLineDash([]);
    }
    ctx.strokeStyle = '#d33';
    ctx.lineWidth = 2;
    ctx.beginPath();
    const at = picks.map(([x, y]) => [x * k, (high - y) * k]);
    for (const [x, y] of at) {
      for (const [dx, dy] of [[12, 0], [0, 12]]) {
        ctx.moveTo(x - dx, y - dy);
        ctx.lineTo(x + dx, y + dy);
      }
    }
    if (at.length === 2) {
      ctx.moveTo(at[0][0], at[0][1]);
      ctx.lineTo(at[1][0], at[1][1]);
    }
    ctx.stroke();
    length.disabled = picks.length < 2;
  };
  // The canvas may be shown at another size than its number of pixels, so the position goes
  // through the box's size first, then through fit, and y is turned over.
  const pointAt = ({ clientX, clientY }: MouseEvent): Point => {
    const box = canvas.getBoundingClientRect();
    const k = fit();
    return [((clientX - box.left) * canvas.width) / box.width / k, sizeOf(chosen).h - ((clientY - box.top) * canvas.height) / box.height / k];
  };
  const pick = (point: Point) => {
    // A third click starts a new measurement.
    picks = picks.length < 2 ? [...picks, point] : [point];
    // Waits for paint, which enables the field once there are two points; a disabled field can't
    // take the focus.
    void paint().then(() => {
      if (picks.length < 2) return;
      length.value = chosen.scale ? lenMark(distance(picks[0], picks[1]) * MM_PER_POINT * chosen.scale, kit.units) : '';
      length.focus();
      length.select();
    });
  };
  let from: Point | null = null;
  canvas.onpointerdown = (event) => {
    from = pointAt(event);
    // With the pointer captured, a drag that ends outside the canvas still arrives here.
    canvas.setPointerCapture(event.pointerId);
  };
  canvas.onpointerup = (event) => {
    if (!from) return;
    const [[ax, ay], [bx, by]] = [from, pointAt(event)];
    from = null;
    // Less than DRAGGED pixels of the canvas between press and release is a click and picks a
    // point.
    if (distance([ax, ay], [bx, by]) * fit() < DRAGGED) return pick([bx, by]);
    // a drag names the part of the page that its plan lies in
    Object.assign(chosen, { part: [Math.min(ax, bx), Math.min(ay, by), Math.max(ax, bx), Math.max(ay, by)], failed: false, level: chosen.level || null });
    fill(chosen);
    void work();
  };

  const keep = h('input', { type: 'checkbox', class: 'switch', checked: true });
  body.append(...rows.values());
  pages.forEach((page) => fill(page));
  const { closed } = openDialog({
    title: t('plans.title', { name: file }),
    size: 'wide',
    class: 'plans',
    content: h(
      'div',
      { class: 'stack' },
      h('p', { class: 'muted' }, t('plans.note')),
      h(
        'div',
        { class: 'plans-desk' },
        h('div', { class: 'plans-list' }, h('table', { class: 'table' }, h('thead', null, h('tr', null, (['page', 'is', 'drawn', 'walls', 'doors', 'windows'] as const).map((each, i) => h('th', { class: i === 1 || i === 2 ? '' : 'number' }, t(`plans.head.${each}`))))), body)),
        h('div', { class: 'stack' }, canvas, h('label', { class: 'field' }, h('span', null, t('plans.length')), length)),
      ),
      count > MOST_PAGES && h('p', { class: 'muted' }, t('plans.many', { n: MOST_PAGES })),
      h('label', { class: 'field check' }, keep, h('span', null, t('plans.keep'))),
      sum,
    ),
    buttons: [{ id: 'make', label: t('plans.make') }],
    accept: () => made().length > 0,
  });
  show(chosen);
  void work();
  try {
    if ((await closed) !== 'make' || app.cur() !== entry) return;
    const sheets = await busy({ title: t('plans.making', { name: file }) }, laid);
    if (app.cur() !== entry) return;
    const done = kit.commit(tracePages(sheets), { label: file, verb: t('model.verb.made') });
    if (!done) return;
    const total = made().map(({ read }) => countOf(read!.plan.plan)).reduce(both);
    app.status([t('pic.trace.done', { ...total, rooms: done.rooms, named: done.named }), done.skipped && t('pic.trace.skipped', { n: done.skipped })].filter(Boolean).join(' '), done.skipped > 0);
  } finally {
    // Aborted before the PDF is closed, so that a reading still under way ends without a warning
    // about its page.
    gone.abort(new DOMException('The dialog was closed.', 'AbortError'));
    closePdf(record).catch(() => {});
  }

  /// The pages one over the other, and over what stands already.
  async function laid(): Promise<TracedPage[]> {
    const w = kit.writer();
    // Ends of all walls that stand already, on whatever level. Each page laid adds its own, so a
    // later page can fit over an earlier one.
    const onto = readWalls(w).flatMap(({ a, b }): Point[] => [a, b]);
    const sheets: TracedPage[] = [];
    let by: Point | null = null;
    for (const page of made()) {
      const { plan: { walls }, labels, turn } = page.read!.plan;
      const corners = cornersOf(walls);
      // By how much the plan is shifted: as its corners fit over what is there, else as the page
      // before it. A part of a page skips that, since its place on the sheet says nothing about
      // the others. Last, lower left goes onto lower left: from -5000, -3000 to 1000, 2000 is a
      // shift of 6000, 5000. With no walls yet, the plan starts at the origin.
      by = layOver(corners, onto) ?? (page.part ? null : by) ?? lowerLeft(onto).map((value, axis) => value - lowerLeft(corners)[axis]) as Point;
      const moved = ([x, y]: Point): Point => [x + by![0], y + by![1]];
      onto.push(...corners.map(moved));
      // The walls were counted from the middle of the page, so the shift itself is where the
      // middle of the picture goes, and `turn` is its angle.
      sheets.push({
        level: page.level === NEW ? { name: page.name, elevation: page.elevation } : page.level!,
        walls: walls.map((wall) => ({ ...wall, a: moved(wall.a), b: moved(wall.b) })),
        labels: labels.map((label) => ({ ...label, at: moved(label.at) })),
        ...(keep.checked && { picture: await pictureOf(page, { x: by[0], y: by[1], angle: turn }) }),
      });
    }
    return sheets;
  }

  async function pictureOf(page: PlanPage, place: Pick<Picture, 'x' | 'y' | 'angle'>): Promise<NonNullable<TracedPage['picture']>> {
    const lines = await linesIn(page);
    const given = { name: t('plans.picture', { name: file.replace(/\.\w+$/, ''), n: page.n }), opacity: 0.4, scaled: true, ...place };
    if (linesOf(lines)) {
      const drawing = drawingOfPage(lines);
      const packed = packDrawing(drawing);
      // A drawing that is too large when packed isn't refused but goes on below as a scan.
      if (packed.length <= LIMITS.drawingBytes) return { given: { ...given, mime: DRAWING_MIME, w: drawing.w, h: drawing.h, mmPerPx: (MM_PER_POINT * page.scale) / PER_POINT }, base64: toBase64(packed) };
    }
    const { canvas: scan, mmPerPx } = await scanOf(page);
    const ready = await prepare(await scan.convertToBlob({ type: 'image/png' }));
    if ('error' in ready) throw new Error(t(ready.error, { name: file }));
    // The picture may have become smaller in prepare, so the size of a pixel is worked out from
    // the whole width: 2380 pixels of 5 mm become 1190 of 10 mm.
    return { given: { ...given, mime: ready.mime, w: ready.w, h: ready.h, mmPerPx: (mmPerPx * scan.width) / ready.w }, base64: toBase64(ready.bytes) };
  }
}

const both = (a: ReturnType<typeof countOf>, b: typeof a) => ({ w: a.w + b.w, d: a.d + b.d, n: a.n + b.n });

const cornersOf = (walls: readonly FoundWall[]): Point[] => walls.flatMap(({ a, b }): Point[] => [a, b]);

/// Whether a plan shows a level once more, as a ceiling plan does: the same rooms with few of the doors.
function repeats({ plan, labels }: ReadPlan, other: ReadPlan): boolean {
  // Compared further if it has fewer than half the doors of the other and at least two labels.
  // Against 8 doors, 3 are few enough and 4 are not.
  const by = countOf(plan).d < countOf(other.plan).d / 2 && labels.length > 1 ? layOver(cornersOf(plan.walls), cornersOf(other.plan.walls)) : null;
  // The same name within BETWEEN of the same place, after the shift. `by` can be asserted because
  // the line below calls this after checking it.
  const known = (name: string, [x, y]: Point) => other.labels.some((each) => each.name === name && distance(each.at, [x + by![0], y + by![1]]) < BETWEEN);
  return !!by && labels.filter(({ name, at }) => known(name, at)).length > labels.length / 2;
}

/// Walls by the plans that they belong to, which lie apart.
function apart(walls: readonly FoundWall[]): { walls: FoundWall[]; box: Part }[] {
  let groups = walls.map((wall) => {
    const [[ax, ay], [bx, by]] = [wall.a, wall.b];
    return { walls: [wall], box: [Math.min(ax, bx), Math.min(ay, by), Math.max(ax, bx), Math.max(ay, by)] as Part };
  });
  // Repeated until a pass joins nothing, as a box that has grown may now reach a group it was
  // clear of before. Each join leaves one group less, so it ends.
  for (let joined = true; joined; ) {
    joined = false;
    const next: typeof groups = [];
    for (const group of groups) {
      const [x0, y0, x1, y1] = group.box;
      // Boxes no more than BETWEEN apart in both directions belong together: one that ends at
      // 10000 takes in a wall from 11400, but not one from 11600.
      const near = next.find(({ box }) => box[0] <= x1 + BETWEEN && box[2] >= x0 - BETWEEN && box[1] <= y1 + BETWEEN && box[3] >= y0 - BETWEEN);
      if (!near) {
        next.push(group);
        continue;
      }
      near.walls.push(...group.walls);
      near.box = [Math.min(near.box[0], x0), Math.min(near.box[1], y0), Math.max(near.box[2], x1), Math.max(near.box[3], y1)];
      joined = true;
    }
    groups = next;
  }
  // From left to right, which becomes the order of the rows when split makes pages of them.
  return groups.sort((a, b) => a.box[0] - b.box[0]);
}

/**
 * The corner of the box round the points, which need not be one of them. Without points it is the
 * origin, as Infinity would spoil the shift reckoned from it.
 */
const lowerLeft = (points: readonly Point[]): Point => (points.length ? ([0, 1].map((axis) => points.reduce((least, p) => Math.min(least, p[axis]), Infinity)) as Point) : [0, 0]);

/// Words alone, so that a name is found in a title but not in a longer word.
const words = (text: string) => ` ${text.toLowerCase().replace(/[^\p{L}\d]+/gu, ' ').trim()} `;
