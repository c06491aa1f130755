/// Furniture in a room, in the Design panel: what doesn't work there, drawn in the plan too, and where a piece of a
/// given size would fit.

import { csvText } from '../../../base/csv';
import { dispose, type Dispose } from '../../../base/dispose';
import type { Point, Polygon } from '../../../base/plane';
import { runInSlices } from '../../../base/slices';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { soon } from '../../../shell/workspace/soon';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { nextTurn } from '../../ifc/api';
import { apply } from '../../ifc/geometry/math';
import { heldOf } from '../../library/furniture';
import { placeItems } from '../../library/placed';
import { turnOf } from '../../write/placer';
import { type DesignInput, type DesignRoom, isWayThrough, openingsOf, stands } from '../design/design-checks';
import { readingDesign } from '../design/design-input';
import { type FitDoor, type FitPiece, fitProblems, type FitRow, fitRows, type FitWindow, pieceRect, WALK, whatIf } from './fit-check';
import { furnish, ROOM_KINDS, type RoomKind, roomKind } from './furnish';
import { furnitureOn } from './furniture';
import { stairFloor } from './stair-floor';

const [downloadIcon, findIcon, furnishIcon] = iconNames('download', 'search', 'armchair');

/// What the panel draws over the plan of a storey; never part of the model.
interface Drawn {
  storey: number;
  zones: Polygon[];
  ghost: Polygon | null;
}

/**
 * Holds the state of one section in closures. run() reads the rooms into input and settles which
 * room is chosen, check() measures its furniture into pieces and rows, reports the failures and
 * paints them, and draw() rebuilds the panel from those variables. Opening, closing, edits and a
 * change of model begin at run(); another room or another walking width begins at check(), since
 * the rooms themselves are still valid. find() and furnishRoom() start from what the last check
 * left behind.
 */
export function createFitSection(app: HalvynContext): { element: HTMLElement; dispose: Dispose } {
  const { t } = app;
  let drawn: Drawn | null = null;
  // Null until a first read succeeds, and again when no model is open. The helpers that write
  // input! rely on being handed a room that came out of input.rooms.
  let input: DesignInput | null = null;
  let pieces: FitPiece[] = [];
  let rows: FitRow[] = [];
  let chosen = '';
  let walk = WALK;
  let wanted: { room: string; kind: RoomKind } | null = null; // what the person furnishes a room as
  // In millimetres, and kept outside draw(), so that typed sizes outlive the rebuilding of the
  // panel.
  const size = { w: 1200, d: 600, h: 2000 };
  const source = app.problems.source({ id: 'halvyn.fitcheck', kind: 'check', label: t('mw64.title') });

  const kit = () => app.ST.modelUi?.kit;
  app.ST.modelUi?.extend({
    tools: [],
    // Called by the plan when it draws its overlay. It adds nothing unless the plan shows the
    // storey that was painted and the section is open, because the coordinates belong to that
    // storey alone.
    overlay(overlay) {
      if (!drawn || kit()?.S.level !== drawn.storey || !element.open) return;
      // Turns a ring into separate segments of x1, y1, x2, y2. The modulo closes it: in a
      // rectangle, point 3 is joined to point (3 + 1) % 4 = 0.
      const edges = (ring: Polygon) => ring.map((p, i) => [...p, ...ring[(i + 1) % ring.length]]);
      overlay.dashed.push(...drawn.zones.flatMap(edges));
      if (drawn.ghost) overlay.walls.push(drawn.ghost as Point[]);
    },
  });
  // Replaces the whole drawing at once. When there was nothing and there is still nothing, the
  // plan is spared a redraw.
  const paint = (next: Drawn | null) => {
    if (!next && !drawn) return;
    drawn = next;
    kit()?.redrawOverlay();
  };

  // Rooms are read anew after an edit, so the choice is kept as text and not as an object. Storey
  // 12 with a first corner at (1499.6, 200.2) gives "12 1500 200". When that first corner moves,
  // the key no longer matches and run() chooses again.
  const keyOf = ({ storey, poly: [[x, y]] }: DesignRoom) => `${storey} ${Math.round(x)} ${Math.round(y)}`;
  const roomNow = () => input?.rooms.find((room) => keyOf(room) === chosen);
  const nameOf = (id: string) => pieces.find((piece) => piece.id === id)?.label || id;
  // A piece belongs to the room if its own point x, y stands there, even where its outline reaches
  // over the edge.
  const inside = (room: DesignRoom) => {
    const entry = app.cur();
    return entry ? furnitureOn(entry, room.storey).filter(({ x, y }) => stands(room, [x, y])) : [];
  };
  const doorsOf = (room: DesignRoom): FitDoor[] =>
    openingsOf(room, input!).filter(({ opening }) => isWayThrough(opening)).map(({ opening, p }) => ({ label: opening.name, p, w: opening.width, h: opening.height }));
  const windowsOf = (room: DesignRoom): FitWindow[] => openingsOf(room, input!).filter(({ opening }) => opening.kind === 'window').map(({ opening, p }) => ({ p, w: opening.width, sill: opening.sillAbs }));

  // Door and overlap rows have a sentence of their own. Of the others, a row with a required
  // distance, such as need 600 and got 200, names both figures, while one with need 0 is worded as
  // a depth.
  const rowText = ({ id, check, need, got, door, other }: FitRow) => {
    const vars = { piece: nameOf(id), check: t(`mw64.check.${check}`), need: lengths.text(need), got: lengths.text(got), door, other: other && nameOf(other) };
    return t(`mw64.row.${check === 'door' ? 'door' : check === 'overlap' ? 'other' : need > 0 ? 'need' : 'depth'}`, vars);
  };

  // ---- running

  const inSight = () => element.open && element.checkVisibility();
  // Number of the latest run. If run 5 is waiting between slices when run 6 starts, it finds 5 !==
  // 6 and gives up without touching the shared state.
  let turn = 0;
  // Reads the rooms in slices so the window stays responsive, which means the model can change
  // halfway. Nothing shared is assigned until the read is complete and still belongs to the latest
  // run.
  const run = async () => {
    const entry = app.cur();
    const mine = ++turn;
    // out of sight, only what stands in the list of problems is worked out again
    if (!inSight()) {
      paint(null);
      // With no failed row there is nothing in the problem list to bring up to date, so the costly
      // read is skipped until the section is seen.
      if (rows.every(({ ok }) => ok)) return undefined;
    }
    if (!entry) {
      input = null;
      return draw();
    }
    const file = entry.ifc.api.file(entry.ifc.mid);
    // Taken before the first pause; a different number later means that the slices would mix two
    // states of the model.
    const { version } = file;
    try {
      const words = { room: t('dc.word.room'), floor: '', stair: '', ramp: '' };
      const read = await runInSlices(readingDesign(entry, words), async () => {
        await nextTurn();
        // Throwing is how a read is abandoned between two slices. The catch below compares the
        // same two values, so an abandoned read leaves no error in the console and a real failure
        // does.
        if (mine !== turn || file.version !== version) throw new Error('The model changed.');
      });
      if (mine !== turn) return;
      input = read;
    } catch (error) {
      if (mine === turn && file.version === version) console.error('[fit] The rooms could not be read.', error);
      return;
    }
    // Selection keys are line numbers shifted by the model's keyBase, so that is subtracted before
    // asking for the GUID. Rooms with an empty GUID are passed over, or they would match one
    // another. Out of sight the selection is ignored and the room stays as it was.
    const selected = entry.editor.mid === null || !inSight() ? '' : [...app.ST.viewer.selection].map((key) => writerOf(entry).guidOf(key - entry.model.keyBase)).find((guid) => input!.rooms.some((room) => room.guid === guid && guid));
    const wanted = input.rooms.find(({ guid }) => guid && guid === selected);
    if (wanted) chosen = keyOf(wanted);
    // If the chosen room is gone, the first one with furniture is taken, then simply the first.
    // Without rooms a dummy gives the key "0 0 0", which roomNow() finds nowhere, so check() ends
    // with empty lists.
    if (!roomNow()) chosen = keyOf(input.rooms.find((room) => inside(room).length) ?? input.rooms[0] ?? ({ storey: 0, poly: [[0, 0]] } as unknown as DesignRoom));
    check();
  };
  // Fetches the furniture again but reuses the rooms in input. Setting the source replaces the
  // problems of the room checked before, also when no room is left.
  const check = () => {
    const room = roomNow();
    pieces = room ? inside(room) : [];
    rows = room ? fitRows(room, doorsOf(room), pieces, { walk }) : [];
    source.set(fitProblems(rows, { id: room?.guid || chosen, label: nameOf, t }));
    // Failed 'way' rows are listed but not outlined. The ghost is dropped, since a place found
    // earlier may no longer be free.
    paint(room && inSight() ? { storey: room.storey, zones: rows.flatMap(({ ok, check: what, zone }) => (!ok && what !== 'way' && zone ? [zone] : [])), ghost: null } : null);
    draw();
  };
  // Whatever stairFloor() gives for the storey counts as occupied, just like furniture, both when
  // searching for a place and when furnishing.
  const standing = ({ storey }: DesignRoom) => [...pieces, ...stairFloor(input!, storey)];
  const find = async () => {
    const room = roomNow();
    if (!room) return;
    const doors = doorsOf(room);
    const place = await runInSlices(whatIf(room, doors, windowsOf(room), standing(room), size), nextTurn);
    // Keeps the outlines of the failed checks and changes the ghost only; null removes an earlier
    // one.
    paint({ storey: room.storey, zones: drawn?.zones ?? [], ghost: place && pieceRect(place) });
    // The overlay stays empty on any other storey, so the plan is switched to the one with the
    // ghost.
    if (place && kit()?.S.level !== room.storey) kit()?.showKind(room.storey);
    // A place can be free although the piece can't be carried in, so the door is checked
    // afterwards, with a made-up id for a piece that isn't in the model.
    const [row] = place ? fitRows(room, doors, [{ ...place, id: 'new' }]).filter(({ check: what }) => what === 'door') : [];
    said.textContent = !place ? t('mw64.whatif.none') : row && !row.ok ? t('mw64.whatif.door', { got: lengths.text(row.got) }) : t('mw64.whatif.fits');
  };
  const furnishRoom = async (kind: RoomKind) => {
    // Here draw is the plan's kit and hides the panel's own draw() within this function.
    const [entry, room, draw] = [app.cur(), roomNow(), kit()];
    const matrix = room && draw?.storeyMatrix(room.storey);
    const storey = entry && room && writerOf(entry).guidOf(room.storey);
    if (!draw || !matrix || !storey) return;
    const { version } = entry.ifc.api.file(entry.ifc.mid);
    const { placed, skipped } = await runInSlices(furnish(room, doorsOf(room), windowsOf(room), standing(room), kind), nextTurn);
    // The places were worked out for the model as it was before the pauses. After an edit or a
    // switch to another model they are thrown away.
    if (entry !== app.cur() || entry.ifc.api.file(entry.ifc.mid).version !== version) return;
    const items = placed.map(({ model, size, x, y, rot }) => {
      // furnish() answers in the storey's plan, while placing needs the matrix applied. The turn
      // of the storey is added too: a piece at 90 in a storey turned by 30 is placed at 120.
      const [mx, my] = apply(matrix, x, y, 0);
      return { held: heldOf(model, size), at: { storey, x: mx, y: my, z: 0, rot: rot + turnOf(matrix) } };
    });
    // With nothing to place, the commit is left out but the skipped pieces are still told. A
    // refused commit ends here, so no success is announced.
    if (items.length && !draw.commit(placeItems(items), { label: room.name, verb: t('mw64.furnish.verb') })) return;
    const told = [items.length ? t('mw64.furnished', { n: items.length }) : '', skipped.length ? t('mw64.furnish.skipped', { pieces: skipped.join(', ') }) : ''].filter(Boolean);
    app.status(told.join(' ') || t('mw64.furnish.whole'), false, items.length > 0);
  };
  const download = async () => {
    const entry = app.cur();
    if (!entry) return;
    const lines = rows.map(({ id, check: what, need, got, ok, other, door }) => [nameOf(id), t(`mw64.check.${what}`), need, got, t(ok ? 'mw64.yes' : 'mw64.no'), other ? nameOf(other) : door ? t('mw64.throughdoor', { door }) : '']);
    // "House.ifc" becomes "House-fit-check.csv"; a name with nothing before the extension falls
    // back to "model".
    const name = `${entry.name.replace(/\.ifc$/i, '') || 'model'}-fit-check.csv`;
    // The byte order mark lets spreadsheet programs recognise UTF-8, without which accented
    // letters can come out garbled.
    if (await app.host.download(`\ufeff${csvText([t('mw64.csv.head').split(','), ...lines])}`, name, 'text/csv')) app.status(t('qto.downloaded', { name }), false, true);
  };

  // ---- drawing

  /// Three sizes stand side by side, without room for their unit: it is in the label.
  const field = (label: string, value: number, taken: (mm: number) => void) => {
    const box = h('input', { class: 'input', inputMode: 'decimal', defaultValue: lengths.num(value) });
    box.onchange = () => {
      // Text that can't be read becomes NaN, which fails both comparisons and is refused like 0 or
      // 20 001; 20 000 still passes.
      const mm = lengths.parse(box.value) ?? NaN;
      if (mm > 0 && mm <= 20_000) taken(mm);
      else box.value = box.defaultValue;
    };
    return h('label', { class: 'field' }, h('span', null, [t(label), lengths.mark()].filter(Boolean).join(', ')), box);
  };
  const body = h('div', { class: 'fit-check' });
  // Made once and put back by each draw(), so the answer of a search survives a redraw. Choosing
  // another room clears it.
  const said = h('p', { class: 'muted', role: 'status' });
  const draw = () => {
    const all = input?.rooms ?? [];
    if (!all.length) return body.replaceChildren(h('p', { class: 'muted' }, t('mw64.norooms')));
    const entry = app.cur();
    const levels = new Map(entry?.model.storeys.map(({ id, name }) => [id, name]));
    const storeys = [...new Set(all.map(({ storey }) => storey))];
    const select = h(
      'select',
      { class: 'select', 'aria-label': t('mw64.room') },
      storeys.map((storey) => h('optgroup', { label: levels.get(storey) ?? '' }, all.filter((room) => room.storey === storey).map((room) => h('option', { value: keyOf(room), selected: keyOf(room) === chosen }, room.name)))),
    );
    select.onchange = () => {
      chosen = select.value;
      said.textContent = '';
      check();
    };
    const show = (id: string) => {
      // The reverse of the lookup in run(): from GUID to line, then keyBase is added to get a
      // selection key. A piece deleted meanwhile may have no line, and then nothing is selected.
      const line = entry && writerOf(entry).productByGuid(id);
      if (entry && line) app.select([entry.model.keyBase + line], { frame: true });
    };
    const item = (row: FitRow) => h('li', null, h('button', { type: 'button', class: 'item', title: rowText(row), onclick: () => show(row.id) }, h('span', null, rowText(row))));
    const now = roomNow();
    // A kind picked by hand counts for the room it was picked in; elsewhere it is guessed from
    // name and area. One pick is remembered, so picking in a second room forgets the first.
    const as = wanted?.room === chosen ? wanted.kind : now && roomKind(now.name, now.area);
    const kind = h('select', { class: 'select', 'aria-label': t('mw64.furnish.as') }, ROOM_KINDS.map((each) => h('option', { value: each, selected: each === as }, t(`mw64.kind.${each}`))));
    kind.onchange = () => (wanted = { room: chosen, kind: kind.value as RoomKind });
    const [bad, fine] = [rows.filter(({ ok }) => !ok), rows.filter(({ ok }) => ok)];
    body.replaceChildren(
      select,
      !pieces.length ? h('p', { class: 'muted' }, t('mw64.empty')) : !bad.length ? h('p', { class: 'muted' }, t('mw64.allfine', { n: pieces.length })) : h('ul', { class: 'fit-rows' }, bad.map(item)),
      ...(fine.length ? [h('details', null, h('summary', { class: 'muted' }, t('dc.fine', { n: fine.length })), h('ul', { class: 'fit-rows' }, fine.map(item)))] : []),
      h('div', { class: 'fit-sizes' }, field('mw64.walk', walk, (mm) => ((walk = mm), check()))),
      h('p', null, t('mw64.furnish.as')),
      h('div', { class: 'line' }, kind, h('button', { type: 'button', class: 'button small', onclick: () => void furnishRoom(kind.value as RoomKind).catch((error: unknown) => app.status(wordsOf(error), true)) }, icon(furnishIcon, 'small'), t('mw64.furnish'))),
      h('p', null, t('mw64.whatif')),
      h('div', { class: 'fit-sizes' }, field('mw64.w', size.w, (mm) => (size.w = mm)), field('mw64.d', size.d, (mm) => (size.d = mm)), field('mw64.h', size.h, (mm) => (size.h = mm))),
      h(
        'div',
        { class: 'line' },
        h('button', { type: 'button', class: 'button small', onclick: () => void find() }, icon(findIcon, 'small'), t('mw64.find')),
        ...(rows.length ? [h('button', { type: 'button', class: 'button quiet small', onclick: () => void app.guard(download) }, icon(downloadIcon, 'small'), 'CSV')] : []),
      ),
      said,
    );
  };
  const element = h('details', { class: 'section' }, h('summary', null, t('mw64.title')), body);
  const later = soon(() => void run());
  // Closing matters as well as opening: run() then finds the section out of sight and clears the
  // plan.
  element.ontoggle = later;
  return { element, dispose: dispose(() => source.dispose(), app.on('edit', later), app.on('active', later), app.on('selection', () => element.open && later())) };
}
