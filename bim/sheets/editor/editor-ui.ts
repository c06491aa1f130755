/// The sheet editor: one sheet as it will print, between the views that can be placed and what is said of the sheet.
/// It works on a copy; the project changes when the person saves.

import { ask, frame, show } from '../../../shell/dialogs/dialog';
import { menu } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { toSvg } from '../../../formats/pdf/svg';
import type { DrawItem } from '../../../formats/pdf/draw-list';
import { displayUnit } from '../../core/lengths';
import { askText } from '../../core/ask-ui';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { fmtPaper } from '../../../shell/units/display';
import type { DrawKit } from '../../plan/draw/kit';
import type { Operation } from '../../write/operation';
import type { ProjectViews } from '../../views/project-views';
import { MOST_SCALE } from '../../views/records/plan-settings';
import { readScale, scalesFor, scaleText } from '../../views/records/scales';
import { AXONOMETRY, placedViewTarget, readSheetPositions, saveSheet, saveSheetPositions, type PlacedView, type Sheet, type SheetPosition } from '../../views/records/sheets';
import { CORNERS } from '../drawing/axonometry';
import { arrange, boxesBut, freePlace, round, snapTo } from '../arrange';
import { moved, TITLE, type ComposedSheet, type ComposedView, type SheetBlock } from '../compose';
import type { SheetDesk } from '../desk';
import { isStanding, lyingKey, OWN, standingKey } from '../papers';
import { applyPosition, slotsOf } from '../positions';
import { writePdf } from '../print';
import { openFormats } from './formats-ui';
import { sheetParts } from './parts-ui';
import '../sheets.css';

/**
 * Shows and edits one sheet in a dialog that is built once and filled anew by each opening. Edits
 * are written straight into the copy in sheet and then shown by redraw, which has the desk compose
 * it and hands the result to paint. The last result stays in composed, from which drags take sizes
 * and places. The selection is a view's index in picked or a key in block, not both. Changes to
 * the project go through commit. Places are in millimetres from the lower left corner of the
 * sheet.
 */
export interface SheetEditor {
  /// Opens a saved sheet, with one of its views pointed out, or a new one.
  open(sheet: Sheet | Omit<Sheet, 'id'>, flash?: number): void;
}

const [smaller, whole, larger, placedMark] = iconNames('zoom-out', 'maximize', 'zoom-in', 'check');
const DRAGGED = 3; // px
const LARGEST = 8; // times the size at which the whole sheet shows

export function createSheetEditor(app: HalvynContext, views: ProjectViews, kit: () => DrawKit, desk: SheetDesk): SheetEditor {
  const { t } = app;
  // Has no value until the first opening, so whatever reads it must wait for that.
  let sheet: Sheet;
  // JSON text that changed compares with; it is taken at opening and after each save.
  let before = ''; // as it is saved
  let picked = -1; // a placed view
  let block = ''; // or something beside them
  // Null between an opening and the first paint. Handlers on placed elements can rely on it, as
  // paint sets it before it makes them.
  let composed: ComposedSheet | null = null;
  let zoom = 1;
  // Counts drawings. One that finds a higher number than its own has been overtaken.
  let run = 0;

  // The parts

  const list = h('div', { class: 'sheet-choices' });
  const page = h('div', { class: 'sheet-page', role: 'group', 'aria-label': t('sheet.title') });
  const stage = h('div', { class: 'sheet-stage' }, page);
  const status = h('span', { class: 'note', role: 'status' });
  const facts = h('div', { class: 'sheet-facts stack' });
  const say = (text: string, bad = false) => {
    status.textContent = text;
    status.classList.toggle('bad', bad);
  };
  const button = (label: string, act: () => unknown, kind = '', tip = '') => h('button', { type: 'button', class: `button ${kind}`, onclick: () => void act(), ...(tip && { 'data-tip': tip }) }, label);
  const tool = (name: string, label: string, act: () => void) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: act }, icon(name, 'small'));
  const zooms = h(
    'div',
    { class: 'sheet-zoom' },
    tool(smaller, t('sheet.zoom.out'), () => zoomTo(zoom / 1.5)),
    tool(whole, t('sheet.zoom.fit'), () => zoomTo(1)),
    tool(larger, t('sheet.zoom.in'), () => zoomTo(zoom * 1.5)),
  );
  const element = frame(
    t('sheet.title'),
    ['sheet-editor'],
    h('div', { class: 'sheet-desk' }, h('nav', { class: 'panel', 'aria-label': t('sheet.views') }, list), h('div', { class: 'sheet-middle' }, stage, zooms), h('div', { class: 'panel' }, facts)),
    h(
      'footer',
      null,
      status,
      h('button', { type: 'button', class: 'button', 'aria-haspopup': 'menu', 'data-tip': t('model.sp.tip'), onclick: (event) => places(event.currentTarget as HTMLElement) }, t('model.sp.places')),
      button(t('sheet.arrange'), () => arrangeAll(), '', t('sheet.arrange.tip')),
      button(t('sheet.print'), () => print(), '', t('sheet.print.tip')),
      button(t('sheet.close'), () => leave()),
      button(t('sheet.save'), () => save(), 'primary'),
    ),
  );
  document.body.append(element);
  const heading = element.querySelector('h2')!;
  // its own cross and Escape ask, too
  const cross = element.querySelector<HTMLButtonElement>('header > .icon-button')!;
  cross.onclick = () => void leave();
  element.addEventListener('cancel', (event) => {
    event.preventDefault();
    // Escape goes to the parts first; the editor asks to leave when they answer false.
    if (!parts.stop()) void leave();
  });
  element.addEventListener('keydown', (event) => {
    if (event.key.toLowerCase() !== 'p' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault(); // else the browser prints the page round the sheet
    void print();
  });
  // A closed dialog has no size to measure, so the page is fitted while it is open.
  new ResizeObserver(() => element.open && size()).observe(stage);

  // Saving and leaving

  const changed = () => JSON.stringify(sheet) !== before;
  const nameOf = () => [sheet.number, sheet.title].filter(Boolean).join(' ') || t('model.sh.untitled');
  /// Changes the project in what no view draws. The refusal in words, or nothing.
  const commit = <R extends object>(operation: Operation<R>, label: string, verb: string, done?: (result: R) => void): string | null => {
    // It is read right after the commit, so onError has to fill it before the commit returns.
    // Nothing made and no error given is told as being busy.
    let refused: string | null = null;
    const made = kit().commit(operation as Operation, { label, verb: t(verb), onError: (error) => (refused = wordsOf(error)) });
    if (!made) return refused ?? t('busy.wait');
    desk.sources.carryOver();
    done?.(made as unknown as R);
    return null;
  };
  const save = (): boolean => {
    // A new sheet goes in without an id and gets one in the callback, so a second save changes the
    // same sheet. The callback has run before the saved text is taken below, which therefore holds
    // the id.
    const refused = commit(saveSheet(sheet.id ? sheet : { ...sheet, id: undefined }), t('model.sh.what', { name: nameOf() }), sheet.id ? 'model.verb.changed' : 'model.verb.made', (made) => (sheet.id = made.sheet));
    if (refused) {
      say(refused, true);
      return false;
    }
    before = JSON.stringify(sheet);
    say(t('sheet.saved', { name: nameOf() }));
    return true;
  };
  const leave = async (): Promise<boolean> => {
    if (changed()) {
      const answer = await ask(t('sheet.leave.title'), t('sheet.leave'), [{ id: 'stay', label: t('sheet.leave.stay') }, { id: 'drop', label: t('sheet.leave.drop') }, { id: 'save', label: t('sheet.save') }]);
      // Leaves after drop, or after a save that went through. Any other answer stays, and so does
      // a refused save, whose message is then in the footer.
      if (answer !== 'drop' && !(answer === 'save' && save())) return false;
    }
    // Makes a composition still under way stale, so that it does not paint once the editor is
    // closed.
    run++;
    element.close();
    return true;
  };

  // Drawing

  /// Draws the sheet with what is there, then with what its views still need.
  const redraw = async () => {
    const own = ++run;
    const now = desk.composeNow(sheet);
    // A ratio of 0 stands for the scale that fits. Such a view goes through the full composing
    // even when its source is there.
    const ready = sheet.views.every((view) => view.ratio && desk.sources.has(view));
    paint(ready ? settled(now) : now);
    if (ready) return;
    page.classList.add('waits');
    try {
      const done = await desk.compose(sheet);
      // A view may have been moved or another sheet opened during the wait, and this result would
      // then paint over a newer one.
      if (own === run) paint(settled(done));
    } catch (error) {
      if (own === run) say(wordsOf(error), true);
    } finally {
      if (own === run) page.classList.remove('waits');
    }
  };
  let added: PlacedView | null = null; // it gets its place once its size is known
  const settled = (now: ComposedSheet): ComposedSheet => {
    const own = added;
    // Compared by the object itself, as the index may have shifted since the view was added.
    const ofOwn = ({ i }: ComposedView) => sheet.views[i] === own;
    const first = now.views.find(ofOwn);
    // When the new view is not composed yet, added stays set and the next drawing tries again.
    if (!own || !first) return now;
    // Cleared before the trials, so a view is placed by itself once and afterwards stays where the
    // person puts it.
    added = null;
    // The title stands below the drawing and needs room as well, so the box grows downwards.
    const titled = ([x0, y0, x1, y1]: ComposedView['box']) => [x0, y0 - TITLE, x1, y1] as const;
    const taken = [...boxesBut(now.views, first.i).map(titled), ...now.blocks.map(({ x, y, w, h: high }) => [x, y - high, x + w, y] as const)];
    const { ratio: chosen } = own;
    // in the scale that fits, or the next smaller ones, unless somebody chose one by now
    const smaller = chosen || first.cell.paper ? [] : scalesFor(displayUnit()).filter((ratio) => ratio > first.ratio).slice(0, 2);
    // With nothing else on the sheet no trial runs, and the view stays where add put it.
    for (const ratio of taken.length ? [chosen, ...smaller] : []) {
      own.ratio = ratio;
      // The ratio has to be in the sheet before this, as composeNow measures the box from there.
      const [x0, y0, x1, y1] = titled(desk.composeNow(sheet).views.find(ofOwn)!.box);
      const at = freePlace([x1 - x0, y1 - y0], now.area, taken);
      if (!at) continue;
      // The free place is for the corner of the box, so the view's own point moves by the same
      // distance: a box at 50 that finds room at 80 moves the view by 30.
      Object.assign(own, { x: round(own.x + at[0] - x0), y: round(own.y + at[1] - y0) });
      return desk.composeNow(sheet);
    }
    // No trial found room: the chosen ratio is put back, and the view stays where it was.
    own.ratio = chosen;
    return now;
  };
  const drawings = new WeakMap<readonly DrawItem[], SVGElement>();
  const picture = (w: number, hh: number, items: readonly DrawItem[]): SVGElement => {
    // the markup is made of numbers, clean colours and escaped texts
    const svg = new DOMParser().parseFromString(toSvg({ w, h: hh, items }), 'image/svg+xml').documentElement as unknown as SVGElement;
    // Without sizes of its own the picture follows its element at any zoom.
    svg.removeAttribute('width');
    svg.removeAttribute('height');
    svg.setAttribute('aria-hidden', 'true');
    return svg;
  };
  const paint = (now: ComposedSheet) => {
    composed = now;
    // Read before replaceChildren, which throws the focused element away. Its successor is found
    // by index or key and gets the focus back.
    const focused = (document.activeElement as HTMLElement | null)?.dataset ?? {};
    page.style.aspectRatio = `${now.w} / ${now.h}`;
    page.replaceChildren(picture(now.w, now.h, now.frame), ...now.views.map(placed), ...now.blocks.map(beside), ...(sheet.views.length || now.blocks.length ? [] : [h('p', { class: 'sheet-empty' }, t('sheet.empty'))]));
    if (focused.placed !== undefined) page.querySelector<HTMLElement>(`[data-placed="${focused.placed}"]`)?.focus({ preventScroll: true });
    if (focused.block !== undefined) page.querySelector<HTMLElement>(`[data-block="${focused.block}"]`)?.focus({ preventScroll: true });
    // Views whose source has not arrived yet are left out of this message.
    if (now.gone.some((i) => desk.sources.has(sheet.views[i]))) say(t('sheet.gone'), true);
    size();
  };
  const percent = (part: number, whole: number) => `${(part / whole) * 100}%`;
  // Sheet y runs up and CSS top runs down, hence high - y1: on a sheet 297 mm high, a box with its
  // top at 200 lies 97 mm or 32.7% down. With percentages, zooming needs no more than a new width
  // of the page.
  const put = (target: HTMLElement, { box: [x0, y0, x1, y1] }: Pick<ComposedView, 'box'>) => {
    const { w, h: high } = composed!;
    Object.assign(target.style, { left: percent(x0, w), top: percent(high - y1, high), width: percent(x1 - x0, w), height: percent(y1 - y0, high) });
  };
  const placed = (view: ComposedView): HTMLElement => {
    const [x0, y0, x1, y1] = view.box;
    let svg = drawings.get(view.items);
    if (!svg || svg.parentElement?.isConnected === true) {
      // The items are drawn round the view's point; this moves them so that the lower left corner
      // of the box is at 0.
      svg = picture(x1 - x0, y1 - y0, moved(view.items, view.x - x0, view.y - y0));
      drawings.set(view.items, svg);
    }
    const made = h('div', { class: 'placed', role: 'button', tabIndex: 0, 'data-placed': view.i, 'aria-label': [view.title, view.scale].filter(Boolean).join(', '), 'aria-pressed': view.i === picked }, svg as unknown as Node);
    if (sheet.views[view.i].locked) made.classList.add('locked');
    put(made, view);
    made.onpointerdown = (event) => drag(event, made, view);
    made.onkeydown = (event) => nudge(event, view.i);
    made.onfocus = () => pick(view.i);
    return made;
  };

  // Puts a block, which is no view, on the page. Its x and y are the upper left corner and its
  // items hang below 0, so they are raised by the height before they are drawn. Its new place goes
  // to the parts, not into the sheet's views.
  const beside = (part: SheetBlock): HTMLElement => {
    const { key, name, x, y, w, h: high } = part;
    const svg = picture(w, high, moved(part.items, 0, high));
    const made = h('div', { class: 'placed', role: 'button', tabIndex: 0, 'data-block': key, 'aria-label': name, 'aria-pressed': key === block }, svg as unknown as Node);
    put(made, { box: [x, y - high, x + w, y] });
    made.onpointerdown = (event) => {
      if (event.button) return;
      pickBlock(key);
      let at: [number, number] | null = null;
      // Millimetres to a pixel, at the zoom of this moment.
      const mm = composed!.w / page.clientWidth;
      follow(
        event,
        made,
        (to) => {
          // During the drag just the element moves; the parts get the last place at the end. After
          // a plain click this is still null and nothing is placed.
          at = [x + (to.clientX - event.clientX) * mm, y - (to.clientY - event.clientY) * mm];
          put(made, { box: [at[0], at[1] - high, at[0] + w, at[1]] });
        },
        () => at && parts.place(key, ...at),
      );
    };
    made.onfocus = () => pickBlock(key);
    made.onkeydown = (event) => {
      // A key that is neither an arrow, Delete nor Backspace returns before preventDefault, so Tab
      // still moves the focus.
      const way = WAYS[event.key];
      if (event.key === 'Delete' || event.key === 'Backspace') parts.remove(key);
      else if (way) parts.place(key, x + way[0] * stepOf(event), y + way[1] * stepOf(event));
      else return;
      event.preventDefault();
    };
    return made;
  };

  // Size on the screen

  const size = () => {
    if (!composed) return;
    const [w, high] = [stage.clientWidth - 48, stage.clientHeight - 48];
    // The tighter of two limits. With 1000 by 700 px free, a sheet of 420 by 297 mm is held by its
    // height: 700 × 420 / 297 makes it 990 px wide.
    const fits = Math.min(w, (high * composed.w) / composed.h);
    page.style.width = `${Math.max(100, fits * zoom)}px`;
  };
  // Zooms round a point of the screen, the middle of the stage if none is given. It notes which
  // part of the page lies there, changes the size and scrolls by as much as that part has moved.
  const zoomTo = (next: number, at?: { x: number; y: number }) => {
    const old = page.getBoundingClientRect();
    const point = at ?? { x: stage.getBoundingClientRect().left + stage.clientWidth / 2, y: stage.getBoundingClientRect().top + stage.clientHeight / 2 };
    // With the page's left edge at 0, a point at 250 of 1000 px is 0.25. On a page grown to 1500
    // px it lies at 375, so the stage scrolls by 125 to bring it back.
    const [fx, fy] = [(point.x - old.left) / old.width, (point.y - old.top) / old.height];
    zoom = Math.min(LARGEST, Math.max(1, next));
    // Has to come before the page is measured again.
    size();
    const now = page.getBoundingClientRect();
    stage.scrollBy(now.left + fx * now.width - point.x, now.top + fy * now.height - point.y);
  };
  stage.addEventListener(
    'wheel',
    (event) => {
      // Takes effect because the listener is not passive; otherwise the stage would scroll as
      // well.
      event.preventDefault();
      // Turning back by the same amount undoes the zoom, as the two factors multiply to 1. A
      // deltaY of -100 gives a factor of about 1.28.
      zoomTo(zoom * Math.exp(-event.deltaY / 400), { x: event.clientX, y: event.clientY });
    },
    { passive: false },
  );
  /// An empty place of the sheet takes the selection away, and moves the sheet when it is dragged.
  stage.onpointerdown = (event) => {
    // Placed elements have handlers of their own. The left and the middle button both move the
    // sheet.
    if ((event.target as Element).closest('.placed') || event.button > 1) return;
    // Read at the press, so each move is reckoned from the start and not from the move before.
    const [left, top] = [stage.scrollLeft, stage.scrollTop];
    const from = { x: event.clientX, y: event.clientY };
    follow(event, stage, (to) => stage.scrollTo(left + from.x - to.clientX, top + from.y - to.clientY), () => pick(-1));
  };
  // Follows one pointer from press to release. Moves are passed on once it has gone more than
  // DRAGGED px, and from then on even if it comes back. The end is called in any case, after a
  // plain click or a cancel too. The capture keeps events coming when the pointer leaves the
  // target.
  const follow = (event: PointerEvent, target: HTMLElement, move: (event: PointerEvent) => void, end: (wasMoved: boolean) => void) => {
    let far = false;
    target.setPointerCapture(event.pointerId);
    target.onpointermove = (to) => {
      far ||= Math.hypot(to.clientX - event.clientX, to.clientY - event.clientY) > DRAGGED;
      if (far) move(to);
    };
    target.onpointerup = target.onpointercancel = () => {
      // Taken off before the end is called, which may redraw and replace the target.
      target.onpointermove = target.onpointerup = target.onpointercancel = null;
      end(far);
    };
  };

  // Moving views

  const drag = (event: PointerEvent, target: HTMLElement, view: ComposedView) => {
    if (event.button) return;
    pick(view.i);
    // The view in the sheet, written when the drag ends; the composed one keeps the place where it
    // began.
    const own = sheet.views[view.i];
    const [x0, y0, x1, y1] = view.box;
    const mm = composed!.w / page.clientWidth;
    // the drawing has more room on one side for what stands beside it
    const off = [(x0 + x1) / 2 - view.x, (y0 + y1) / 2 - view.y];
    let at: [number, number] | null = null;
    follow(
      event,
      target,
      (to) => {
        // The new place stays null, so the end writes nothing.
        if (own.locked) return say(t('model.sp.locked'), true);
        const free: [number, number] = [view.x + (to.clientX - event.clientX) * mm + off[0], view.y - (to.clientY - event.clientY) * mm + off[1]];
        // Alt leaves the snapping out.
        const [x, y] = to.altKey ? free : snapTo(...free, x1 - x0, y1 - y0, [composed!.w, composed!.h], desk.marginOf(sheet), boxesBut(composed!.views, view.i));
        at = [x - off[0], y - off[1]];
        const [dx, dy] = [at[0] - view.x, at[1] - view.y];
        put(target, { box: [x0 + dx, y0 + dy, x1 + dx, y1 + dy] });
      },
      () => {
        // Still null after a plain click and for a locked view.
        if (!at) return;
        Object.assign(own, { x: round(at[0], 100), y: round(at[1], 100) });
        void redraw();
      },
    );
  };
  // Directions on the sheet, where y runs up.
  const WAYS: Record<string, [number, number]> = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, 1], ArrowDown: [0, -1] };
  // In mm. Shift wins when both keys are held.
  const stepOf = ({ shiftKey, altKey }: KeyboardEvent) => (shiftKey ? 10 : altKey ? 0.1 : 1);
  const nudge = (event: KeyboardEvent, i: number) => {
    const way = WAYS[event.key];
    const view = sheet.views[i];
    // Comes before the lock is looked at: a lock holds the place of a view, not its presence on
    // the sheet.
    if (event.key === 'Delete' || event.key === 'Backspace') return void (event.preventDefault(), remove(i));
    if (!way) return;
    // Keeps the arrows from scrolling the stage as well.
    event.preventDefault();
    if (view.locked) return say(t('model.sp.locked'), true);
    Object.assign(view, { x: round(view.x + way[0] * stepOf(event), 100), y: round(view.y + way[1] * stepOf(event), 100) });
    void redraw();
  };
  const pick = (i: number, key = '') => {
    // When paint gives the focus back, the same view is picked again; without this the facts would
    // be built anew each time.
    if (i === picked && key === block) return;
    [picked, block] = [i, key];
    // Set on the elements as they stand, since a redraw here would replace the one whose drag is
    // just beginning. A block has no placed index, so its number is NaN and equals no view's.
    for (const each of page.querySelectorAll<HTMLElement>('.placed')) each.setAttribute('aria-pressed', String(key ? each.dataset.block === key : Number(each.dataset.placed) === i));
    fillFacts();
  };
  const pickBlock = (key: string) => pick(-1, key);
  const add = (kind: string, ref: string) => {
    const [w, high] = desk.paperOf(sheet);
    const n = sheet.views.length;
    const area = composed?.area;
    // the first one stands in the middle of what the title block leaves
    const first = !n && area ? { x: round((area[0] + area[2]) / 2), y: round((area[1] + area[3]) / 2) + 3 } : null;
    // Steps in threes round the middle: the second view (n = 1) starts right there, the third 20
    // mm to the right and 10 below, the fourth 20 to the left and 10 above. From there settled
    // looks for a free place.
    sheet.views.push({ kind, ref, x: first?.x ?? w / 2 + ((n % 3) - 1) * 20, y: first?.y ?? high / 2 + 10 - (n % 3) * 10, ratio: 0 });
    // The very object in the sheet, as settled finds it by identity.
    added = sheet.views[n];
    [picked, block] = [n, ''];
    fill();
    void redraw();
  };
  const remove = (i: number) => {
    sheet.views.splice(i, 1);
    // Later views have moved down by one, so the old index would point at another view.
    picked = -1;
    fill();
    void redraw();
  };
  const arrangeAll = async () => {
    if (!sheet.views.length) return say(t('model.sh.empty'), true);
    const now = await desk.compose(sheet);
    const cells = sheet.views.flatMap((view, i) => {
      // Locked views stay where they are, and views without a cell are passed over.
      const cell = view.locked ? null : desk.cellOf(view);
      return cell ? [{ i, cell }] : [];
    });
    const { places, ratio, fits } = arrange(cells, now.area, displayUnit());
    for (const { i, ...place } of places) Object.assign(sheet.views[i], place);
    picked = -1;
    fillFacts();
    await redraw();
    const scale = scaleText(ratio, displayUnit());
    // Said after the drawing, whose own message would otherwise replace it.
    say(fits ? t('model.sh.arranged', { n: places.length, scale }) : t('model.sh.arranged.nofit', { scale }), !fits);
  };
  /// Places that other sheets have, and a name for those of this one.
  const places = (anchor: HTMLElement) => {
    const positions = readSheetPositions(views.writer()!);
    // Writes the whole list each time, so adding, replacing and deleting are the same operation.
    const keep = (list: readonly Partial<SheetPosition>[], name: string, verb: string) => commit(saveSheetPositions(list), name, verb);
    const apply = (position: SheetPosition, only?: { i: number; slot: number }) => {
      const { moves, skipped, off } = applyPosition(position, sheet, composed!, only);
      for (const { i, dx, dy } of moves) Object.assign(sheet.views[i], { x: round(sheet.views[i].x + dx), y: round(sheet.views[i].y + dy) });
      // The first part of the drawing runs at once, so what is said below comes after the message
      // of that first paint.
      void redraw();
      if (only && skipped) return say(t('model.sp.locked'), true);
      const said = only ? t('model.sp.moved', { name: position.name, n: only.slot + 1 }) : [t('model.sp.result', { name: position.name, n: moves.length, sheets: 1 }), skipped && t('model.sp.skipped', { n: skipped })].filter(Boolean).join(' ');
      say(off ? t('model.sp.off', { sheets: nameOf() }) : said, off);
    };
    const one = picked; // the view that goes to a place of its own
    menu(anchor, t('model.sp.places'), [
      ...positions.map((position) => ({ label: position.name, why: sheet.views.length ? undefined : t('model.sh.empty'), action: () => apply(position) })),
      ...(one < 0 ? [] : positions.flatMap((position) => position.slots.map((_, slot) => ({ label: t('model.sp.one', { name: position.name, n: slot + 1 }), line: !slot, action: () => apply(position, { i: one, slot }) })))),
      {
        label: t('model.sp.save'),
        icon: 'plus',
        line: true,
        why: sheet.views.length ? undefined : t('model.sh.empty'),
        // Saving under a name already in use replaces the old entry. The answer to the dialog is
        // the refusal, or null when the list was saved.
        action: () => askText({ title: t('model.sp.save'), label: t('model.sp.name'), longest: 80, cancel: t('shell.cancel'), yes: t('model.sp.keep'), take: (name) => (name ? keep([...positions.filter((each) => each.name !== name), { name, slots: slotsOf(sheet) }], name, 'model.verb.made') : t('model.err.co.name')) }),
      },
      ...positions.map((position) => ({ label: t('model.sp.delete', { name: position.name }), icon: 'trash', action: () => void keep(positions.filter((each) => each !== position), position.name, 'model.verb.deleted') })),
    ]);
  };
  const print = async () => {
    // The copy goes to paper as it stands, saved or not.
    const done = await desk.compose(sheet);
    await app.guard(async () => {
      const saved = await writePdf(app, [done], nameOf(), desk.printTable);
      if (saved) say(t('sheet.printed', { name: saved }));
    });
  };

  // What can be placed

  const unfolded = new Set(['plan', 'elevation', 'section', 'callout', 'drafting'].map((kind) => `model.vs.kind.${kind}`));
  const fillList = () => {
    const { levels, callouts, copies, dviews } = views.now;
    // Elevations and sections come in one list. Their keys are cut at the first colon: a:b:c gives
    // the kind a and the ref b:c.
    const upright = views.elevationViews();
    // A key for the title, then a row for each thing to place. Groups without rows are left out
    // below.
    const groups: [string, [kind: string, ref: string, name: string][]][] = [
      ['model.vs.kind.plan', levels.map(({ guid, name }) => ['plan', guid, name])],
      ['model.vs.kind.rcp', levels.map(({ guid, name }) => ['rcp', guid, name])],
      ...(['elevation', 'section'] as const).map((kind): [string, [string, string, string][]] => [
        `model.vs.kind.${kind}`,
        upright.filter((tab) => tab.kind === kind).map(({ key, name }) => [key.slice(0, key.indexOf(':')), key.slice(key.indexOf(':') + 1), name]),
      ]),
      ['model.vs.kind.callout', [...callouts, ...copies].filter(({ id }) => views.rootOf(`callout:${id}`)).map(({ id, name }) => ['callout', id, name])],
      ['model.vs.kind.drafting', dviews.map(({ id, name }) => ['drafting', id, name])],
      ['sheet.axo', CORNERS.map((corner) => [AXONOMETRY, corner, t(`sheet.axo.${corner}`)])],
      ['model.vs.kind.schedule', (app.ST.schedules?.list() ?? []).map(({ key, name }) => ['schedule', key, name])],
    ];
    const on = new Set(sheet.views.map(({ kind, ref }) => `${kind}:${ref}`));
    // Read before the list is replaced, which removes the focused button.
    const focused = list.contains(document.activeElement) ? (document.activeElement as HTMLElement).dataset.place : undefined;
    list.replaceChildren(
      ...groups
        .filter(([, all]) => all.length)
        .map(([title, all]) =>
          h(
            'details',
            { class: 'section', open: unfolded.has(title), ontoggle: (event) => void ((event.target as HTMLDetailsElement).open ? unfolded.add(title) : unfolded.delete(title)) },
            h('summary', null, t(title)),
            all.map(([kind, ref, name]) =>
              h(
                'button',
                { type: 'button', class: 'item', 'data-tip': t('sheet.views.tip'), 'data-place': `${kind}:${ref}`, onclick: () => add(kind, ref) },
                h('span', null, name),
                on.has(`${kind}:${ref}`) && h('i', { 'aria-label': t('sheet.views.on') }, icon(placedMark, 'small')),
              ),
            ),
          ),
        ),
      parts.list(),
    );
    // the keyboard goes on from the view that was just placed
    if (focused) list.querySelector<HTMLElement>(`[data-place="${CSS.escape(focused)}"]`)?.focus({ preventScroll: true });
  };

  // What is said of the sheet and of the view that is picked

  const field = (label: string, control: HTMLElement, note?: HTMLElement) => h('label', { class: 'field' }, h('span', null, label), control, note);
  // Each key press writes into the sheet at once, and the drawing follows through later.
  const typed = (label: string, value: string, longest: number, take: (text: string) => void, placeholder = '') =>
    field(label, h('input', { class: 'input', value, maxLength: longest, placeholder, autocomplete: 'off', oninput: (event) => (take((event.target as HTMLInputElement).value), later()) }));
  const choice = (label: string, value: string, all: readonly (readonly [string, string])[], take: (value: string) => void) =>
    field(label, h('select', { class: 'select', onchange: (event) => take((event.target as HTMLSelectElement).value) }, all.map(([key, name]) => h('option', { value: key, selected: key === value }, name))));
  let waiting = 0;
  /// Typing draws the title block once the person pauses.
  const later = () => {
    // The heading changes at once, while each key puts the drawing off by another 150 ms. A redraw
    // leaves the facts alone, so the field keeps its caret.
    heading.textContent = nameOf();
    clearTimeout(waiting);
    waiting = window.setTimeout(() => void redraw(), 150);
  };

  // Here a3 becomes A3; keys of another form are looked up as words.
  const paperName = (key: string) => (/^a\d$/.test(key) ? key.toUpperCase() : t(`res.sh.paper.${key}`));
  const setPaper = (key: string) => {
    // Read before the key changes, since paperOf goes by the sheet.
    const [w0, h0] = desk.paperOf(sheet);
    sheet.paper = key;
    const [w1, h1] = desk.paperOf(sheet);
    const places: { x?: number; y?: number }[] = [...sheet.views, ...(sheet.ownNotes ?? []), ...(sheet.calcBlocks ?? []), ...(sheet.symbolLegend ? [sheet.symbolLegend] : [])];
    // Everything keeps its share of the sheet: when 420 by 297 mm is turned to 297 by 420, a view
    // at 210, 148.5 goes to 148.5, 210. Locked views move along, and what has no place yet is
    // passed over.
    for (const place of places) if (place.x !== undefined && place.y !== undefined) Object.assign(place, { x: round((place.x * w1) / w0), y: round((place.y * h1) / h0) });
    void redraw();
  };
  const sheetFacts = () => {
    const { papers, formats } = desk.now;
    const unit = displayUnit();
    // The list of papers holds lying keys. A standing sheet is shown there by its lying key, and
    // the key that is chosen is turned back to standing.
    const standing = isStanding(sheet.paper);
    const usual = Object.keys(papers).filter((key) => !isStanding(key) && !key.startsWith(OWN));
    const own = formats.formats.filter(({ builtin }) => !builtin);
    // The title block, not the picked block that the outer variable of this name holds. Its fields
    // get inputs below, each with the value that would stand if nothing were typed as its
    // placeholder.
    const block = desk.blockOf(sheet);
    return [
      h('div', { class: 'fields' }, typed(t('sheet.number'), sheet.number, 40, (text) => (sheet.number = text.trim())), choice(t('sheet.block'), block.id, formats.titleBlocks.map(({ id, name, builtin }) => [id, builtin ? t(`sf.tb.${id}`) : name]), (id) => {
        sheet.titleBlock = id;
        // The fields belong to the block, so the facts are built again for the new one.
        fillFacts();
        void redraw();
      })),
      typed(t('sheet.name'), sheet.title, 200, (text) => (sheet.title = text.trim())),
      h(
        'div',
        { class: 'fields' },
        choice(
          t('sheet.paper'),
          lyingKey(sheet.paper),
          [...usual.map((key): [string, string] => [key, `${paperName(key)} · ${fmtPaper(...papers[key], unit)}`]), ...own.map(({ id, name, w, h: high }): [string, string] => [OWN + id, `${name} · ${fmtPaper(w, high, unit)}`])],
          (key) => setPaper(standing ? standingKey(key) : key),
        ),
        choice(t('sheet.turn'), standing ? 'standing' : 'lying', [['lying', t('sheet.turn.lying')], ['standing', t('sheet.turn.standing')]], (turn) => {
          // The paper goes first, as the facts read the new key.
          setPaper(turn === 'standing' ? standingKey(sheet.paper) : lyingKey(sheet.paper));
          fillFacts();
        }),
      ),
      h('div', { class: 'sheet-acts' }, button(t('sf.manage.more'), () => openFormats(app, desk, { commit, field }, () => (fillFacts(), void redraw()), desk.paperOf(sheet)), 'small')),
        h(
          'div',
          { class: 'fields' },
          desk.fieldsOf(block).map(({ key, label }) => typed(label, sheet.fields[key] ?? '', 120, (text) => (sheet.fields[key] = text), desk.valuesOf({ ...sheet, fields: {} })[key] ?? '')),
        ),
    ];
  };
  const viewFacts = (view: PlacedView, i: number) => {
    const unit = displayUnit();
    const scales = scalesFor(unit).map((ratio) => (ratio ? scaleText(ratio, unit) : t('sheet.scale.fit')));
    const wrong = h('small', { hidden: true }, t('sheet.scale.wrong'));
    const input = h('input', { class: 'input', value: view.ratio ? scaleText(view.ratio, unit) : t('sheet.scale.fit'), autocomplete: 'off', 'data-scale': '' });
    // Set as an attribute, because the list property of an input is read-only.
    input.setAttribute('list', 'sheet-scales');
    input.onfocus = () => input.select();
    input.onchange = () => {
      const text = input.value.trim();
      // An empty field or the word for fit gives 0. A null from readScale counts as wrong below.
      const ratio = !text || text.toLowerCase() === t('sheet.scale.fit').toLowerCase() ? 0 : readScale(text);
      const fits = ratio !== null && ratio >= 0 && ratio <= MOST_SCALE;
      wrong.hidden = fits;
      wrong.parentElement?.classList.toggle('bad', !fits);
      // The view keeps its old ratio, and the wrong text stays in the field beside the note.
      if (!fits) return;
      view.ratio = ratio;
      void redraw();
    };
    const target = placedViewTarget(view);
    return h(
      'section',
      { class: 'stack sheet-view' },
      h('h3', null, desk.sources.titleOf(view) || t('sheet.view')),
      view.kind !== 'schedule' && field(t('sheet.scale'), input, wrong),
      h('datalist', { id: 'sheet-scales' }, scales.map((value) => h('option', { value }))),
      h('label', { class: 'field check' }, h('input', { type: 'checkbox', class: 'switch', checked: !!view.locked, onchange: (event) => {
        // Unlocking deletes the key instead of setting it to false, so a view that is locked and
        // unlocked again compares equal to its saved text.
        if ((event.target as HTMLInputElement).checked) view.locked = true;
        else delete view.locked;
        void redraw();
      } }), h('span', null, t('sheet.lock'))),
      h(
        'div',
        { class: 'sheet-acts' },
        'key' in target && button(t('sheet.openview'), async () => (await leave()) && app.ST.openViews?.openPlaced(sheet, [i]), 'small'),
        button(t('sheet.remove'), () => remove(i), 'small'),
      ),
    );
  };
  const fillFacts = () => {
    // An index of -1 finds nothing, and the section for a view is left out.
    const view = sheet.views[picked];
    facts.replaceChildren(...[view && viewFacts(view, picked), block && parts.facts(block), ...sheetFacts(), parts.clouds()].filter((each): each is HTMLElement => !!each));
  };
  // Made this far down because it is given helpers from above. The handlers that name it run
  // later, on events or from an opening.
  const parts = sheetParts(
    app,
    desk,
    {
      // Getters, because the variables get new values with each opening, paint and pick; a plain
      // property would hold the first value for good.
      get sheet() {
        return sheet;
      },
      get composed() {
        return composed;
      },
      get view() {
        return picked;
      },
      page,
      // Builds the list and the facts even when the same key is picked again, which the outer pick
      // would pass over.
      pick(key) {
        [picked, block] = [-1, key];
        fill();
      },
      // A call to draw again, not the comparison with the saved text that has this name above.
      changed: () => void redraw(),
      say,
      commit,
      field,
    },
    (question) => kit().ask(question),
  );
  const fill = () => {
    fillList();
    fillFacts();
  };

  return {
    open(given, flash = -1) {
      // A deep copy, views included, so edits do not reach the caller's sheet. One that comes
      // without an id gets a blank one, which save takes for new.
      sheet = structuredClone({ id: '', ...given });
      // A new sheet that already has views counts as changed from the start, so leaving it asks
      // first.
      before = 'id' in given ? JSON.stringify(sheet) : '';
      if (!before && !sheet.views.length) before = JSON.stringify(sheet); // nothing is lost of an empty one
      [picked, block] = [flash, ''];
      zoom = 1;
      // Until the first paint, size does nothing and add goes by the middle of the paper.
      composed = null;
      heading.textContent = nameOf();
      say(t('sheet.hint'));
      fill();
      // Shown before it is drawn, as the page is fitted to the stage, which has no size in a
      // closed dialog.
      show(element);
      // The view to point out has its element after the painting; for -1 none is found and nothing
      // flashes.
      void redraw().then(() => page.querySelector(`[data-placed="${flash}"]`)?.animate({ outlineColor: ['var(--accent)', 'transparent'] }, 1200));
    },
  };
}
