/// Notes, legends, marks and revision clouds in the sheet editor: what can be put beside the views, and what is said of
/// the one that is picked.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { getDisplayUnits, lenMark, parseLen } from '../../core/units';
import type { Operation } from '../../write/operation';
import { editKeynotes } from '../../views/looks/keynotes-ui';
import { buildLegend, type LegendEntry, type LegendOffer } from '../../views/records/legend';
import { MAX_CLOUDS, type CalcBlock, type NoteBlock, type SheetMark } from '../../views/records/sheet-parts';
import type { Sheet } from '../../views/records/sheets';
import { deleteCalcSet, deleteNoteSet, saveCalcSet, saveNoteSet, type TextSet } from '../../views/records/text-sets';
import { round } from '../arrange';
import type { ComposedSheet } from '../compose';
import type { SheetDesk } from '../desk';

/// What the editor lends to its parts.
export interface Bench {
  readonly sheet: Sheet; // the working copy
  readonly composed: ComposedSheet | null;
  readonly view: number; // the placed view that is picked, or -1
  /**
   * The sketch of a cloud is laid over this element and takes its measure from its own box on the
   * screen.
   */
  page: HTMLElement;
  pick(key: string): void; // of a block, or an empty text
  changed(): void; // the sheet is drawn again
  say(text: string, bad?: boolean): void;
  /// Changes the project. The refusal in words, or nothing.
  commit<R extends object>(operation: Operation<R>, label: string, verb: string, done?: (result: R) => void): string | null;
  field(label: string, control: HTMLElement): HTMLElement;
}

/**
 * Keys are a kind and a position in the sheet's own array, such as "own:0", "calc:1" or "mark:2",
 * or the bare words "legend" and "symbols". Positions shift when an earlier entry is removed, so a
 * key must not be kept across a removal.
 */
export interface SheetParts {
  list(): HTMLElement;
  facts(key: string): HTMLElement | null;
  clouds(): HTMLElement | null; // what is said of them
  place(key: string, x: number, y: number): void;
  remove(key: string): void;
  /// Ends the drawing of a cloud. True when there was one.
  stop(): boolean;
}

const [notesIcon, tableIcon, barIcon, northIcon, cloudIcon, legendIcon, plusIcon, titleIcon, symbolsIcon, calcIcon] = iconNames('file-text', 'table', 'ruler-2', 'compass', 'cloud', 'list-numbers', 'plus', 'heading', 'category', 'calculator');
/**
 * Used twice in drawing a cloud: as the smallest side of a dragged box, and as the distance within
 * which a click on the first point closes the outline.
 */
const NEAR = 3; // mm
const MOST_COLUMNS = 6;

/**
 * Placing, moving and removing write straight into bench.sheet and then ask for a redraw. The
 * texts of notes and calculations belong to the project instead, so saving or deleting them goes
 * through bench.commit and can be refused.
 */
export function sheetParts(app: HalvynContext, desk: SheetDesk, bench: Bench, ask: (question: string) => unknown): SheetParts {
  const { t } = app;
  const button = (label: string, act: () => unknown) => h('button', { type: 'button', class: 'button small', onclick: () => void act() }, label);
  // The redraw is asked for before the pick, so that a block just added is drawn when its key is
  // picked. An empty key leaves nothing picked.
  const put = (key: string) => {
    bench.changed();
    bench.pick(key);
  };

  // Notes

  const placeNotes = (set: string) => {
    const own = (bench.sheet.ownNotes ??= []);
    // push returns the new length, so one less is the position of the new block: the first note
    // placed gets "own:0".
    put(`own:${own.push({ set, columns: 1 }) - 1}`);
  };
  const placeCalc = (set: string) => {
    const own = (bench.sheet.calcBlocks ??= []);
    put(`calc:${own.push({ set }) - 1}`);
  };
  /// The texts of notes and of calculations are written in the same way.
  const editNotes = (set: Partial<TextSet>, done: (id: string) => void, kind: 'own' | 'calc' = 'own') => {
    const name = h('input', { class: 'input', value: set.name ?? '', maxLength: 80, autocomplete: 'off', autofocus: !set.id });
    const text = h('textarea', { class: 'input', rows: 12, value: set.text ?? '', spellcheck: true });
    const error = h('p', { class: 'bad', role: 'alert' });
    openDialog({
      title: t(`sheet.${kind}.${set.id ? 'edit' : 'new'}`),
      content: h('div', { class: 'stack' }, bench.field(t('sheet.own.name'), name), bench.field(t('sheet.own.text'), text), h('p', { class: 'muted small' }, t(`sheet.${kind}.help`)), error),
      buttons: [{ id: '', label: t('shell.cancel') }, { id: 'save', label: t(`sheet.${kind}.save`) }],
      accept(answer) {
        // Cancel has the empty id, so it closes the dialog without saving.
        if (!answer) return true;
        const label = kind === 'calc' ? name.value.trim() : t('ns.what', { name: name.value.trim() });
        const save = kind === 'calc' ? saveCalcSet : saveNoteSet;
        // The spread keeps the id of a set that is edited, and a new one has none. After a
        // successful save, done gets the id: for a new text it places the block on the sheet, for
        // an edited one it just redraws.
        const refusal = bench.commit(save({ ...set, name: name.value, text: text.value }), label, set.id ? 'model.verb.changed' : 'model.verb.made', ({ noteSet, calcSet }) => done((noteSet ?? calcSet)!));
        error.textContent = refusal ?? '';
        // False keeps the dialog open, with the typed text and the refusal in view.
        return !refusal;
      },
    });
  };

  // Marks

  const addMark = (type: SheetMark['type']) => {
    const marks = (bench.sheet.marks ??= []);
    const { view, composed } = bench;
    const stands = type !== 'scalebar' && type !== 'north'; // by itself
    // a view that is picked, or the first one that has a scale or a north
    const fitting = composed?.views.filter((each) => (type === 'north' ? each.north : each.scale)) ?? [];
    // The picked view is taken if it fits, else the first that does. With view 2 picked but only 0
    // and 1 having a north, a north mark goes to view 0; with none fitting, the result is -1.
    const of = (fitting.find(({ i }) => i === view) ?? fitting[0])?.i ?? -1;
    if (!stands && of < 0) return bench.say(t(type === 'north' ? 'smark.north.none' : 'smark.scalebar.none'), true);
    const taken = new Set(marks.map(({ id }) => id));
    // Counting starts after the number of marks and goes on while the id is taken, since removals
    // leave gaps: with m1 and m3 present, 3 is taken and the new mark becomes m4.
    let n = marks.length + 1;
    while (taken.has(`m${n}`)) n++;
    // A revision table starts with its order and row limit, a scale bar or north with its view.
    // For the others the spread of false adds nothing.
    marks.push({ id: `m${n}`, type, ...(type === 'revtable' ? { order: 'top', max: 8 } : !stands && { view: of }) });
    put(`mark:${marks.length - 1}`);
  };
  const placeSymbols = () => {
    const { sheet, composed } = bench;
    // The third and fourth numbers of the area are its right and top edges; 300 and 280 stand in
    // while nothing is composed.
    const [, , right = 300, top = 280] = composed?.area ?? [];
    const x = right - 64;
    // Sheet y grows upwards and a block's y is its top, so this is 4 below the bottom of each
    // block that reaches into the column. A block with y 270 and height 60 gives 206, which wins
    // over 272 from a top of 280.
    const above = (composed?.blocks ?? []).filter((block) => block.x + block.w > x).map((block) => block.y - block.h - 4);
    // A symbol legend that is already there keeps its place and is merely picked.
    sheet.symbolLegend ??= { x: round(x), y: round(Math.min(top - 8, ...above)) };
    put('symbols');
  };
  const makeLegend = () => {
    const rows = buildLegend((ask('legendSource') as LegendOffer[] | undefined) ?? []);
    if (!rows.length) return bench.say(t('model.sh.legend.none'), true);
    const { sheet } = bench;
    // The fit is set just for a first legend; building it again replaces the rows and the title
    // but leaves the fit alone.
    if (!sheet.legend?.length) sheet.legendFit = { max: 0 };
    Object.assign(sheet, { legend: rows, legendTitle: t('model.sh.legend.title') });
    put('legend');
    bench.say(t('model.sh.legend.made', { n: rows.length }));
  };

  const wordLegend = async () => {
    // The sheet is held from before the wait, so the words go back to the one they were taken
    // from.
    const { sheet } = bench;
    const words = await editKeynotes((sheet.legend ?? []) as LegendEntry[]);
    // No answer leaves the legend alone, whereas an empty list removes it.
    if (!words) return;
    if (words.length) sheet.legend = words;
    else delete sheet.legend;
    put(words.length ? 'legend' : '');
  };

  // Clouds

  let sketch: { points: [number, number][]; element: HTMLElement } | null = null;
  // Ending the sketch also empties the message line, so whatever is to be said afterwards must
  // come after this call.
  const stop = () => {
    if (!sketch) return false;
    sketch.element.remove();
    sketch = null;
    bench.say('');
    return true;
  };
  const makeCloud = (points: [number, number][]) => {
    const { sheet } = bench;
    // Both refusals return before stop, so the sketch stays open.
    if (points.length < 3) return bench.say(t('smark.cloud.few'), true);
    const clouds = (sheet.clouds ??= []);
    if (clouds.length >= MAX_CLOUDS) return bench.say(t('smark.cloud.toomany'), true);
    clouds.push({ id: `c${Date.now().toString(36)}${clouds.length}`, points: points.map(([x, y]) => [round(x, 100), round(y, 100)]), rev: '', note: '' });
    // With clouds hidden, the new one would not be seen, so showing is switched back on.
    if (sheet.cloudShow === 'none') sheet.cloudShow = 'current';
    stop();
    put('');
    bench.say(t('smark.cloud.made'));
  };
  const drawCloud = () => {
    // Choosing the cloud tool while a sketch is open ends that sketch and starts no new one.
    if (stop() || !bench.composed) return;
    const { w, h: high } = bench.composed;
    const element = h('div', { class: 'sheet-sketch' });
    element.innerHTML = `<svg viewBox="0 0 ${Number(w)} ${Number(high)}"><polyline fill="none" stroke="#c9453c" stroke-width="0.6" stroke-dasharray="2 1.2"/></svg>`;
    const line = element.querySelector('polyline')!;
    // From screen pixels to sheet units, with y turned to grow upwards. One factor, taken from the
    // width, serves both directions. On a 420 × 297 sheet shown 840 pixels wide, a point 100 right
    // and 200 down becomes 50, 197.
    const at = ({ clientX, clientY }: PointerEvent): [number, number] => {
      const { left, top, width } = element.getBoundingClientRect();
      return [((clientX - left) * w) / width, high - ((clientY - top) * w) / width];
    };
    // Turns y back again, because the SVG counts downwards from the top.
    const show = (points: readonly (readonly number[])[]) => line.setAttribute('points', points.map(([x, y]) => `${x},${high - y}`).join(' '));
    // The corners go around from the lowest x and y, whichever way the drag went, so the first and
    // third are opposite. The size check on release relies on that order.
    const corners = (p: readonly number[], q: readonly number[]): [number, number][] => {
      const [x0, x1] = [Math.min(p[0], q[0]), Math.max(p[0], q[0])];
      const [y0, y1] = [Math.min(p[1], q[1]), Math.max(p[1], q[1])];
      return [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
    };
    let from: [number, number] | null = null;
    let pressed = { x: 0, y: 0 };
    let dragged = false;
    element.onpointerdown = (event) => {
      // Keeps the press from reaching handlers on the elements above, such as the page.
      event.stopPropagation();
      // With the pointer captured, the moves and the release still arrive here when it leaves the
      // sheet.
      element.setPointerCapture(event.pointerId);
      [from, pressed, dragged] = [at(event), { x: event.clientX, y: event.clientY }, false];
    };
    element.onpointermove = (event) => {
      const { points } = sketch!;
      // More than 3 screen pixels from the press makes it a drag, whatever the zoom. Once set it
      // stays set, so coming back to the start does not turn it into a click.
      dragged ||= !!from && Math.hypot(event.clientX - pressed.x, event.clientY - pressed.y) > 3;
      const box = from && dragged && corners(from, at(event));
      // A drag shows the box, closed by repeating its first corner. Otherwise the clicked points
      // are shown, with a loose line to the pointer once there is at least one.
      show(box ? [...box, box[0]] : [...points, ...(points.length ? [at(event)] : [])]);
    };
    element.onpointerup = (event) => {
      const { points } = sketch!;
      const to = at(event);
      if (from && dragged) {
        const box = corners(from, to);
        from = null;
        // A box of 40 × 2 mm is too thin: it is dropped and the points clicked before are shown
        // again.
        if (box[2][0] - box[0][0] < NEAR || box[2][1] - box[0][1] < NEAR) return show(points);
        return makeCloud(box);
      }
      from = null;
      const [first] = points;
      // The click that closes the outline is not added as a point. With fewer than three points, a
      // click near the first one simply adds another.
      if (first && points.length >= 3 && Math.hypot(to[0] - first[0], to[1] - first[1]) <= NEAR) return makeCloud(points);
      points.push(to);
      show(points);
    };
    // The pointer handlers read sketch without a check, so it is set before the element goes onto
    // the page.
    sketch = { points: [], element };
    bench.page.append(element);
    bench.say(t('smark.cloud.hint'));
  };

  const item = (image: string, label: string, act: () => void, data?: string) =>
    h('button', { type: 'button', class: 'item with-icon', onclick: act, ...(data && { 'data-part': data }) }, icon(image, 'small'), h('span', null, label));

  const widthOf = (block: CalcBlock) => {
    const units = getDisplayUnits();
    const width = h('input', { class: 'input', value: block.width ? lenMark(block.width, units) : '', placeholder: t('sheet.own.width.usual'), autocomplete: 'off' });
    width.onchange = () => {
      // A length that is not above zero, or not a number, removes the width and brings back the
      // usual one. Others are held between 20 and 1200 mm, so 5 becomes 20.
      const mm = parseLen(width.value, units);
      if (mm > 0) block.width = Math.min(1200, Math.max(20, mm));
      else delete block.width;
      // Writes back the width that was kept, which may differ from the one typed.
      width.value = block.width ? lenMark(block.width, units) : '';
      bench.changed();
    };
    return bench.field(t('sheet.own.width'), width);
  };
  const notesFacts = (block: NoteBlock, i: number) => {
    // If the project no longer has this set, the heading is empty and the edit and delete buttons
    // are left out; the block can still be removed from the sheet.
    const set = desk.now.notes.get(block.set);
    const columns = h('input', { class: 'input', type: 'number', min: '1', max: String(MOST_COLUMNS), value: String(block.columns) });
    columns.onchange = () => {
      // An empty field gives NaN, which falls to 1 as 0 does; 2.6 becomes 3 and 9 becomes 6.
      block.columns = Math.min(MOST_COLUMNS, Math.max(1, Math.round(columns.valueAsNumber) || 1));
      bench.changed();
    };
    return [
      h('h3', null, set?.name ?? ''),
      h('div', { class: 'fields' }, bench.field(t('sheet.own.columns'), columns), widthOf(block)),
      h(
        'div',
        { class: 'sheet-acts' },
        set && button(t('sheet.own.edit'), () => editNotes(set, () => bench.changed())),
        button(t('sheet.remove'), () => remove(`own:${i}`)),
        set && button(t('sheet.own.delete'), () => {
          // The project is asked first. Only if it agrees do the blocks go from this sheet, all
          // those that show the set and not just the picked one.
          const refusal = bench.commit(deleteNoteSet(set.id), t('ns.what', { name: set.name }), 'model.verb.deleted');
          if (refusal) return bench.say(refusal, true);
          bench.sheet.ownNotes = bench.sheet.ownNotes?.filter((each) => each.set !== set.id);
          put('');
        }),
      ),
    ];
  };
  const calcFacts = (block: CalcBlock, i: number) => {
    const set = desk.now.calcs.get(block.set);
    return [
      h('h3', null, set?.name ?? ''),
      widthOf(block),
      h(
        'div',
        { class: 'sheet-acts' },
        set && button(t('sheet.calc.edit'), () => editNotes(set, () => bench.changed(), 'calc')),
        button(t('sheet.remove'), () => remove(`calc:${i}`)),
        set && button(t('sheet.own.delete'), () => {
          // Same order as for notes: a refused deletion leaves the blocks of the sheet in place.
          const refusal = bench.commit(deleteCalcSet(set.id), set.name, 'model.verb.deleted');
          if (refusal) return bench.say(refusal, true);
          bench.sheet.calcBlocks = bench.sheet.calcBlocks?.filter((each) => each.set !== set.id);
          put('');
        }),
      ),
    ];
  };
  const tableFacts = (mark: SheetMark) => {
    const order = h('select', { class: 'select' }, (['top', 'bottom'] as const).map((each) => h('option', { value: each, selected: mark.order === each }, t(`smark.order.${each}`))));
    order.onchange = () => {
      mark.order = order.value as SheetMark['order'];
      bench.changed();
    };
    const max = h('input', { class: 'input', type: 'number', min: '1', max: '60', value: String(mark.max ?? 8) });
    max.onchange = () => {
      // Empty or 0 goes back to 8, the number a new table starts with; 100 becomes 60 and -5
      // becomes 1.
      mark.max = Math.min(60, Math.max(1, Math.round(max.valueAsNumber) || 8));
      bench.changed();
    };
    return h('div', { class: 'fields' }, bench.field(t('smark.order'), order), bench.field(t('smark.max'), max));
  };

  // Splits a key: "own:2" gives the kind own and the third note block. "legend" has no position,
  // so i is NaN and the lookups stay undefined, as they do for a position past the end.
  const entryOf = (key: string) => {
    const [kind, at] = key.split(':');
    const { ownNotes, calcBlocks, marks } = bench.sheet;
    return { kind, i: Number(at), calc: kind === 'calc' ? calcBlocks?.[Number(at)] : undefined, notes: kind === 'own' ? ownNotes?.[Number(at)] : undefined, mark: kind === 'mark' ? marks?.[Number(at)] : undefined };
  };
  const remove = (key: string) => {
    const { kind, i } = entryOf(key);
    const { sheet } = bench;
    if (kind === 'own') sheet.ownNotes?.splice(i, 1);
    else if (kind === 'calc') sheet.calcBlocks?.splice(i, 1);
    else if (kind === 'mark') sheet.marks?.splice(i, 1);
    else if (kind === 'legend') delete sheet.legend;
    else if (kind === 'symbols') delete sheet.symbolLegend;
    // Later entries have moved down by one after a splice, so the old key could now mean a
    // neighbour; nothing is left picked.
    put('');
  };

  return {
    list: () =>
      h(
        'details',
        { class: 'section', open: true },
        h('summary', null, t('sheet.parts')),
        [...desk.now.notes.values()].map(({ id, name }) => item(notesIcon, name, () => placeNotes(id), id)),
        item(plusIcon, t('sheet.own.new'), () => editNotes({}, placeNotes)),
        [...desk.now.calcs.values()].map(({ id, name }) => item(calcIcon, name, () => placeCalc(id), id)),
        item(plusIcon, t('sheet.calc.new'), () => editNotes({}, placeCalc, 'calc')),
        item(barIcon, t('smark.scalebar'), () => addMark('scalebar')),
        item(northIcon, t('smark.north'), () => addMark('north')),
        item(tableIcon, t('smark.revtable'), () => addMark('revtable')),
        item(tableIcon, t('smark.sheetlist'), () => addMark('sheetlist')),
        item(titleIcon, t('smark.project'), () => addMark('project')),
        item(tableIcon, t('smark.credits'), () => addMark('credits')),
        item(cloudIcon, t('smark.cloud'), drawCloud),
        item(legendIcon, t('model.sh.legend.title'), makeLegend),
        item(symbolsIcon, t('smark.symbols'), placeSymbols),
      ),
    // Gives null when the key matches nothing on the sheet, for example an empty one or the legend
    // after its removal.
    facts(key) {
      const { kind, i, notes, calc, mark } = entryOf(key);
      if (notes || calc) return h('section', { class: 'stack sheet-view' }, notes ? notesFacts(notes, i) : calcFacts(calc!, i));
      const { legend, symbolLegend } = bench.sheet;
      if (!mark && !(kind === 'legend' && legend) && !(kind === 'symbols' && symbolLegend)) return null;
      return h('section', { class: 'stack sheet-view' }, h('h3', null, t(mark ? `smark.${mark.type}` : kind === 'symbols' ? 'smark.symbols' : 'model.sh.legend.title')), mark?.type === 'revtable' && tableFacts(mark), h('div', { class: 'sheet-acts' }, kind === 'legend' && button(t('keynotes.edit'), () => void wordLegend()), button(t('sheet.remove'), () => remove(key))));
    },
    clouds() {
      // Typing a note writes into the cloud without asking for a redraw, while removing a cloud
      // does ask for one.
      const { sheet } = bench;
      if (!sheet.clouds?.length) return null;
      // Each revision once, with clouds that have none left out: A, empty, A, B gives A and B.
      const revs = [...new Set(sheet.clouds.flatMap(({ rev }) => rev || []))];
      const shown = h('select', { class: 'select' }, [['current', t('smark.show.current')], ['all', t('smark.show.all')], ['none', t('smark.show.none')], ...revs.map((rev) => [rev, t('smark.show.rev', { rev })])].map(([value, label]) => h('option', { value, selected: value === (sheet.cloudShow ?? 'current') }, label)));
      shown.onchange = () => {
        sheet.cloudShow = shown.value;
        bench.changed();
      };
      return h(
        'section',
        { class: 'stack sheet-view' },
        h('h3', null, t('smark.clouds')),
        bench.field(t('smark.show'), shown),
        sheet.clouds.map((cloud, i) =>
          h(
            'div',
            { class: 'sheet-cloud' },
            h('b', null, cloud.rev || '–'),
            h('input', { class: 'input', value: cloud.note, maxLength: 300, placeholder: t('smark.cloud.note'), 'aria-label': t('smark.cloud.note'), oninput: (event) => void (cloud.note = (event.target as HTMLInputElement).value) }),
            h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sheet.remove'), 'data-tip': t('sheet.remove'), onclick: () => (sheet.clouds!.splice(i, 1), put('')) }, icon('x', 'small')),
          ),
        ),
      );
    },
    place(key, x, y) {
      const { kind, notes, calc, mark } = entryOf(key);
      // The legend has no entry here, so placing it moves nothing and merely redraws the sheet.
      const at = notes ?? calc ?? mark ?? (kind === 'symbols' ? bench.sheet.symbolLegend : undefined);
      if (at) Object.assign(at, { x: round(x), y: round(y) });
      bench.changed();
    },
    remove,
    stop,
  };
}
