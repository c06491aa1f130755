/// Building in elevations and sections: a window, a floor or a column is dragged where it is seen, levels are raised by
/// their marks, and doors, windows, levels, notes and dimensions are put where they are clicked.

import { distance, mix, type Point } from '../../../base/plane';
import { wordsOf } from '../../core/words-of';
import { dialogIsOpen } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { askLines } from '../../core/ask-ui';
import type { HalvynContext } from '../../core/state';
import { getDisplayUnits, lenMark } from '../../core/units';
import { dimensionLine } from '../../plan/canvas/painter';
import type { DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { drawOverlayRecord, emptyOverlay } from '../../plan/draw/overlay';
import { annoState, keeps, type AnnoState } from '../../plan/scene/pick-scene';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import { DOOR_TYPES, openingType, openingTypeName, WINDOW_TYPES } from '../../walls/openings/opening-types';
import { WALL_TYPES } from '../../walls/starter-types';
import type { Operation } from '../../write/operation';
import type { DrawingPart, DrawingWindow } from '../drawings/drawing-ui';
import { keyAt } from '../drawings/project-view';
import { isUpright } from '../keys';
import type { ProjectViews } from '../project-views';
import { alignedBy, applied, ghostOf, gripsOf, targetOf, under, type Target, type ViewDrag } from './drag';
import { drawDim, drawNote, lineOfDim, onDim, onNote } from './drawn-here';
import { figuresOf, levelFigures, type Figure } from './figures';
import { levelInView, moveLevelInView, openingInView, wallInView } from './in-view';
import { viewItemsOf, type ViewItem, type ViewItems, type ViewLevel } from './view-items';
import { addViewDim, addViewNote, changeViewDim, changeViewNote, LONGEST, readViewDims, readViewNotes, removeViewItems, squared, type ViewDim, type ViewNote } from './view-notes';
import './elevations.css';

const TOOLS = ['level', 'door', 'window', 'wall', 'text', 'dim'] as const;
type ToolName = (typeof TOOLS)[number];
/**
 * Icon names stand in the order of TOOLS and are paired with them by index, so a tool added there
 * needs its icon at the same place here.
 */
const ICONS = Object.fromEntries(iconNames('stack-push', 'door', 'window', 'wall', 'letter-t', 'dimensions').map((name, i) => [TOOLS[i], name])) as Record<ToolName, string>;

/**
 * Besides the grips of a picked element, this is the reach within which corners catch a
 * dimension's points and a new opening lines up with others. It is in pixels, so it is multiplied
 * by px() before it meets view coordinates.
 */
const GRIP = 9; // px
const SAME = 6; // px within which a second click means the next one under it
const FITTED = 100; // the scale of a view that has none
const STEP = 10; // mm

/**
 * Which of the three it is shows only by the property that is present, hence the `in` tests
 * further down. It holds the record as it was read when picked, not a live one.
 */
type Own = { note: ViewNote } | { dim: ViewDim } | { level: ViewLevel };

/**
 * The returned handlers share the variables below. A press goes through down, which fills `drag`,
 * then drag, which moves its target, then up, which writes the change in finish or treats the
 * press as a click. While a tool is in hand, down declines the press and click places points
 * instead. Nothing is written before commit; until then over only draws what would come.
 */
export function elevationEditor(app: HalvynContext, views: ProjectViews, kit: () => DrawKit, window: DrawingWindow): DrawingPart {
  const { t, ST } = app;
  let tool: ToolName | null = null;
  let first: Point | null = null; // of a tool with two points
  let second: Point | null = null; // of a dimension, whose line is placed last
  let pointer: Point | null = null;
  // An element's drag has `to` null until the pointer first moves, and finish then changes
  // nothing. For a note, dimension or level only the start and the present point are kept, and the
  // change is worked out at the end.
  let drag: { of: ViewDrag; to: Target | null } | { own: Own; from: Point; at: Point } | null = null;
  let own: Own | null = null; // what is picked that is no element
  let more: Own[] = []; // picked together with it, by a box
  // Where the last pick was made and which of the things lying there it took, so that pick can go
  // on to the next.
  let last: { p: Point; i: number } | null = null;
  const wallType = { typeKey: WALL_TYPES[0].key };
  // Copies of the first types, because the options write typed widths and heights into these
  // records and the shared lists must stay as they are. The values last from one use of the tool
  // to the next.
  const sizes = { door: { ...DOOR_TYPES[0], typeKey: DOOR_TYPES[0].key }, window: { ...WINDOW_TYPES[0], typeKey: WINDOW_TYPES[0].key } };

  // What the view has

  const key = () => {
    // Notes and dimensions are read and written under this key. A shown view that is not itself
    // upright gives way to the key of the frame drawn in it.
    const shown = window.key;
    return shown === null ? '' : isUpright(shown) ? shown : (window.frame?.key ?? '');
  };
  // Turns a reach on the screen into view millimetres: at 10 mm to the pixel, a reach of 7 px is
  // 70 mm. It may only be called while the window has a canvas.
  const px = () => window.canvas!.pxToMm(1);
  const scale = () => (window.key && views.projectedSettings(window.key).scale) || FITTED;
  const records = () => kit().S.data ?? { walls: [], openings: [] };
  // What was last read for the view, with the five things it was read from. If one of them
  // differs, now() reads everything again.
  let known: { only: AnnoState; file: unknown; version: number; data: unknown; frame: unknown; readonly items: ViewItems; notes: ViewNote[]; dims: ViewDim[] } | null = null;
  const now = () => {
    const { frame } = window;
    const w = views.writer();
    if (!frame || !w) return null;
    const { data } = kit().S;
    const only = annoState(window.key);
    // The version catches writes into the same file; the others are compared by identity. Without
    // this test each repaint and pointer move would read the notes and dimensions anew.
    if (known?.file !== w.file || known.version !== w.file.version || known.data !== data || known.frame !== frame || known.only !== only) {
      // a view that is only looked at needs no more than its notes
      let items: ViewItems | null = null;
      known = {
        only, file: w.file, version: w.file.version, data, frame,
        notes: keeps(only, 'text') ? readViewNotes(w, key()) : [], dims: keeps(only, 'dims') ? readViewDims(w, key()) : [],
        // Worked out when first asked for and then kept as long as this record is, so painting
        // notes alone never pays for it.
        get items() {
          return (items ??= viewItemsOf(w, frame, records()));
        },
      };
    }
    return known;
  };
  /// With annotations only, nothing of the model can be taken hold of.
  const modelShown = () => annoState(window.key).mode === 'off';
  // Null unless exactly one element is selected and this view has it among its items. Selections
  // hold element keys, while items carry ids without the model's keyBase, hence the subtraction;
  // keyOf goes the other way.
  const selected = (): ViewItem | null => {
    if (!modelShown()) return null;
    const [only, ...more] = ST.viewer.selection;
    const keyBase = app.cur()?.model.keyBase ?? 0;
    return only === undefined || more.length ? null : (now()?.items.items.find(({ id }) => id === only - keyBase) ?? null);
  };
  const keyOf = ({ id }: Pick<ViewItem, 'id'>) => (app.cur()?.model.keyBase ?? 0) + id;

  // The operation is made inside the try, so an error thrown while building it ends in the status
  // line just as one thrown by the commit does. The result tells whether something was committed,
  // which the typed box needs to know.
  const commit = (make: () => Operation, label: string, verb: string, select?: number[]): boolean => {
    try {
      return !!kit().commit(make(), { label, verb: t(verb), ...(select && { select }) });
    } catch (error) {
      // refused before anything was written
      app.status(wordsOf(error), true);
      return false;
    }
  };

  // Levels are taken hold of at their marks

  const markX = () => (window.view?.bounds?.x1 ?? 0) + 33 * px();
  // The mark's middle lies 33 px to the right of the view's bounds and is hit up to 26 px to
  // either side, so from 7 to 59 px beyond the edge, and up to 7 px above or below the level.
  const levelAt = ([x, y]: Point): ViewLevel | null =>
    (Math.abs(x - markX()) <= 26 * px() && now()?.items.levels.find((level) => Math.abs(level.y - y) <= 7 * px())) || null;
  // Notes come before dimensions and these before levels, so at most one thing is found. Levels
  // count only where the view keeps its marks.
  const ownAt = (p: Point): Own | null => {
    const here = now();
    if (!here) return null;
    const note = here.notes.find((each) => onNote(window.canvas!, each, scale(), p));
    const dim = note ? undefined : here.dims.find((each) => onDim(each, scale(), p, 7 * px()));
    const level = note || dim || !keeps(here.only, 'marks') ? null : levelAt(p);
    return note ? { note } : dim ? { dim } : level && { level };
  };
  // Compared by content, since the records are new objects after each reading and identity would
  // lose the pick.
  const isPicked = (each: Own) => [own, ...more].some((one) => JSON.stringify(one) === JSON.stringify(each));

  // Looked up again by guid, because the picked record still has the old height once the level has
  // been moved.
  const pickedLevel = (): ViewLevel | undefined => {
    const guid = own && 'level' in own ? own.level.guid : '';
    return guid ? now()?.items.levels.find((each) => each.guid === guid) : undefined;
  };
  /// Sizes that can be typed anew.
  const figures = (): Figure[] => {
    // None while a tool or a drag is under way, so there is nothing to click or draw then. A
    // picked level comes before a selected element.
    const here = tool || drag ? null : now();
    const item = here && selected();
    const picked = here && pickedLevel();
    if (picked) return levelFigures(picked, here.items.levels, markX());
    return item ? figuresOf(item, window.frame!, records(), kit().S.wallFrom) : [];
  };
  const type = ({ set }: Figure, mm: number): boolean => {
    const item = selected();
    return commit(() => set(mm), item ? app.nameOf(keyOf(item)) : (pickedLevel()?.name ?? ''), 'model.verb.changed', item ? [keyOf(item)] : undefined);
  };
  let editing: Figure | null = null;
  let typed: TypedBox | null = null;
  // Made when first needed, since it is put on the canvas, which may not be there yet when the
  // editor is created.
  const box = () =>
    (typed ??= createTypedBox({
      view: window.canvas!, label: t('plan.typed.length'), angleLabel: '',
      changed() {
        // Once typing has ended the figure is forgotten too; otherwise over would go on drawing it
        // as the one being edited.
        if (typed && !typed.typing) {
          typed.hide();
          editing = null;
        }
        window.canvas?.renderOver();
      },
      accept(point) {
        if (point?.kind === 'len') return !!editing && type(editing, point.len);
        app.status(t('model.err.length'), true);
        return false;
      },
    }));
  // The distance is taken on the screen, from the pointer to the middle of the figure's text.
  // Lines under 14 px are passed over, in step with over, which leaves out figures that short.
  const figureAt = (p: Point): { figure: Figure; at: Point } | null => {
    const canvas = window.canvas!;
    const at = canvas.toScreen(p);
    for (const figure of figures()) {
      const line = dimensionLine(canvas, figure);
      if (line && line.length >= 14 && distance(line.text, at) < 22) return { figure, at: line.text };
    }
    return null;
  };

  // Tools

  const options = createOptions(kit, () => {
    if (tool === 'wall') return [fieldsOf(wallType).choice('typeKey', t('model.ev.type'), WALL_TYPES.map(({ key: each, name }) => [each, name] as const))];
    if (tool !== 'door' && tool !== 'window') return [];
    const settings = sizes[tool];
    const fields = fieldsOf(settings);
    const types = tool === 'door' ? DOOR_TYPES : WINDOW_TYPES;
    return [
      { kind: 'choice', id: 'typeKey', label: t('model.ev.type'), choices: types.map((type) => [type.key, openingTypeName(type)] as const), value: settings.typeKey, set: (typeKey) => void Object.assign(settings, { ...openingType(typeKey), typeKey }) },
      fields.length('width', t('opening.width')),
      fields.length('height', t('opening.height')),
    ];
  });
  // Dimensions and walls have a hint for each step: a dimension with its first point set but not
  // its second asks for `model.ev.hint.dim2`. A wall never sets `second`, so it stops at 2.
  const hint = () => t(`model.ev.hint.${tool}${tool === 'dim' || tool === 'wall' ? (second ? 3 : first ? 2 : 1) : ''}`);
  const take = (name: ToolName): boolean => {
    // Walls can only be drawn in a view that stands on a section line; an elevation's frame has
    // none.
    if (name === 'wall' && !window.frame?.line) return false;
    // What is in hand is let go before the new name is set, because an end() that ran later would
    // put `tool` back to null.
    app.take(null);
    tool = name;
    app.take({
      id: `elevation.${name}`,
      label: t(`model.ev.tool.${name}`),
      icon: ICONS[name],
      // A getter, so that each refresh of the workspace reads the words for the step that has been
      // reached.
      get hint() {
        return hint();
      },
      options: options.element,
      end() {
        tool = first = second = null;
        window.canvas?.element.classList.remove('draws');
        showBar();
        window.canvas?.renderOver();
      },
    });
    own = null;
    window.canvas?.element.classList.add('draws');
    options.refresh();
    showBar();
    return true;
  };
  // Forgets the points but keeps the tool, so that one dimension can be drawn after another.
  const again = () => {
    first = second = null;
    ST.workspace?.refresh();
    window.canvas?.renderOver();
  };

  const rounded = (p: Point): Point => [Math.round(p[0] / STEP) * STEP, Math.round(p[1] / STEP) * STEP];
  /// Corners of what is there, and levels, catch the points of dimensions.
  const caught = (p: Point): Point => {
    // Each axis is caught by itself, so x may come from a window's side and y from a level. With a
    // reach of 90 mm, an x of 1234 between sides at 1200 and 1300 goes to 1200, being 34 away and
    // not 66. An axis that nothing catches is rounded to 10 mm.
    const here = now();
    if (!here) return rounded(p);
    const reach = GRIP * px();
    const { items, levels } = here.items;
    const near = (values: readonly number[], at: number) => values.filter((each) => Math.abs(each - at) <= reach).sort((a, b) => Math.abs(a - at) - Math.abs(b - at))[0];
    const laid = window.lines?.() ?? { xs: [], ys: [] };
    const x = near([...laid.xs, ...items.flatMap(({ x0, x1 }) => [x0, x1])], p[0]);
    const y = near([...laid.ys, ...levels.map((level) => level.y), ...items.flatMap(({ y0, y1 }) => [y0, y1])], p[1]);
    const free = rounded(p);
    return [x ?? free[0], y ?? free[1]];
  };
  /// The middle of a new opening's foot: where the pointer is, or in line with what is near.
  const footAt = (p: Point, kind: 'door' | 'window'): Point => {
    const here = now();
    const { width, height } = sizes[kind];
    const [x, y] = rounded(p);
    if (!here) return [x, y];
    // The whole box is lined up, not only its foot, so the head can catch as well. A door 900 wide
    // at x 1000 has sides at 550 and 1450; a neighbour's side at 1480, if within reach, moves the
    // middle by 30 to 1030.
    const [dx, dy] = alignedBy([x - width / 2, y], [x + width / 2, y + height], here.items, GRIP * px(), window.lines?.());
    return [x + dx, y + dy];
  };
  // The order in which under gives its items, smallest first, is replaced here: an opening belongs
  // in the foremost wall, however large that is.
  const wallAt = (p: Point): ViewItem | undefined => under(now()?.items ?? { items: [] }, p).filter(({ kind }) => kind === 'wall').sort((a, b) => frontOf(a) - frontOf(b))[0];
  /// The wall that is seen there comes before those behind it.
  const frontOf = (item: ViewItem) => {
    // How far along the view's direction the wall's nearer end lies; less is nearer. From the
    // north, looking along [0, -1], a wall at y 8000 gives -8000 and comes before one at 2000 with
    // -2000. An item without a wall record goes to the back.
    const wall = records().walls.find(({ guid }) => guid === item.guid);
    const dir = window.frame?.dir ?? [0, 0];
    return wall ? Math.min(wall.a[0] * dir[0] + wall.a[1] * dir[1], wall.b[0] * dir[0] + wall.b[1] * dir[1]) : Infinity;
  };
  // The opposite of lineOfDim: how far the pointer is from the measured points, to the left of the
  // way from a to b, in paper millimetres to a tenth. At 1:100, a pointer 1234 mm above a line
  // running right gives 12.3. It holds only for level or upright pairs, so the points go through
  // squared first.
  const offTo = ([a, b]: [Point, Point], p: Point) => {
    const upright = a[0] === b[0];
    const away = upright ? (b[1] > a[1] ? a[0] - p[0] : p[0] - a[0]) : b[0] > a[0] ? p[1] - a[1] : a[1] - p[1];
    return Math.round((away / scale()) * 10) / 10;
  };

  const toolClick = (p: Point) => {
    const { frame } = window;
    const here = now();
    if (!frame || !here) return;
    const { levels } = here.items;
    if (tool === 'level') commit(() => levelInView(frame, levels, { y: p[1] }), t('model.ev.tool.level'), 'model.verb.placed');
    else if (tool === 'door' || tool === 'window') {
      const kind = tool;
      const { typeKey, width, height } = sizes[kind];
      const wall = wallAt(p);
      // The wall may be undefined when none is under the pointer. It is passed on as it is, and
      // whatever openingInView throws comes out in the status line through commit.
      commit(() => openingInView(frame, records(), wall, levels.find(({ id }) => id === wall?.storey), footAt(p, kind), { typeKey, width, height }), openingTypeName({ key: typeKey }), 'model.verb.placed');
    } else if (tool === 'wall') {
      if (!first) first = rounded(p);
      else {
        // The first click gives the height and one end, the second only the other end's x, so the
        // wall is level. The point is cleared before the commit, so a refused wall also starts
        // afresh.
        const [x0, y] = first;
        first = null;
        commit(() => wallInView(frame, levels, { x0, x1: rounded(p)[0], y, typeKey: wallType.typeKey }), t('model.ev.tool.wall'), 'model.verb.drew');
      }
      ST.workspace?.refresh();
    } else if (tool === 'text') void writeNote(rounded(p));
    else if (tool === 'dim') {
      if (!first) first = caught(p);
      else if (!second) second = caught(p);
      else {
        // The third click only places the line. Its ends are made level or upright before offTo
        // measures from them.
        const [a, b] = squared(first, second);
        commit(() => addViewDim({ view: key(), a, b, off: offTo([a, b], p) }), t('model.ev.tool.dim'), 'model.verb.drew');
        return again();
      }
      ST.workspace?.refresh();
    }
    window.canvas?.renderOver();
  };
  const writeNote = async (p: Point | null, note?: ViewNote) => {
    // Taken before the dialog opens, since another view may be shown by the time it is answered.
    const view = key();
    const text = await askLines({ title: t('model.ev.tool.text'), lede: t('model.ev.note.lede'), label: t('model.ev.note.words'), value: note?.text, longest: LONGEST, cancel: t('shell.cancel'), yes: t('model.ev.note.ok') });
    window.canvas?.element.focus({ preventScroll: true });
    // A cancelled, empty or unchanged text writes nothing, so it leaves no step behind.
    if (!text || text === note?.text) return;
    if (note) commit(() => changeViewNote(note.id, { text }), t('model.ev.tool.text'), 'model.verb.changed');
    else if (p) commit(() => addViewNote({ view, x: p[0], y: p[1], text }), t('model.ev.tool.text'), 'model.verb.drew');
  };

  const bar = h('div', { class: 'elevation-tools', role: 'toolbar', 'aria-label': t('model.ev.bar'), hidden: true });
  const buttons = TOOLS.map((name) => {
    const words = t(`model.ev.tool.${name}`);
    const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': words, 'data-tip': words, onclick: () => (tool === name ? app.take(null) : take(name)) }, icon(ICONS[name], 'small'));
    bar.append(button);
    return { name, button };
  });
  app.stage.plan.append(bar);
  const showBar = () => {
    // Without a frame there is nothing to build in, so the whole bar goes; the wall's button also
    // needs a section line, as take does.
    bar.hidden = !window.frame;
    for (const { name, button } of buttons) {
      button.hidden = name === 'wall' && !window.frame?.line;
      button.setAttribute('aria-pressed', String(tool === name));
    }
  };

  // Changing by dragging

  const finish = () => {
    const { frame } = window;
    const done = drag;
    // Cleared before anything is committed, so that a repaint set off by the commit no longer
    // draws the ghost.
    drag = null;
    if (!done || !frame) return;
    if ('of' in done) {
      if (!done.to) return;
      const { item } = done.of;
      const { to } = done;
      // Worked out before commit is called, because a drag that led nowhere gives null and must
      // not become an empty change.
      const change = (() => {
        try {
          return applied(done.of, to, frame, records());
        } catch (error) {
          app.status(wordsOf(error), true);
          return null;
        }
      })();
      if (change) commit(() => change, app.nameOf(keyOf(item)), 'model.verb.moved', [keyOf(item)]);
      return;
    }
    // The way is rounded, not the place: a note at x 1234 dragged by 57 mm goes to 1294 and keeps
    // its odd 4.
    const [dx, dy] = rounded([done.at[0] - done.from[0], done.at[1] - done.from[1]]);
    if ('level' in done.own) {
      const { level } = done.own;
      if (dy) commit(() => moveLevelInView(level, dy, now()!.items.levels), level.name, 'model.verb.moved');
    } else if ('note' in done.own) {
      const { note } = done.own;
      if (dx || dy) commit(() => changeViewNote(note.id, { x: note.x + dx, y: note.y + dy }), t('model.ev.tool.text'), 'model.verb.moved');
    } else {
      const { dim } = done.own;
      commit(() => changeViewDim(dim.id, { off: offTo([dim.a, dim.b], done.at) }), t('model.ev.tool.dim'), 'model.verb.moved');
    }
  };

  const readout = ({ item, grip }: ViewDrag, { y, dz, dx, caught: by }: Target): string => {
    const units = getDisplayUnits();
    const say = (mm: number) => lenMark(mm, units);
    const { base } = window.frame!;
    const opening = item.kind === 'opening' ? records().openings.find(({ guid }) => guid === item.guid) : undefined;
    // A window moved up or down shows its new sill, never under zero: 900 with a dz of -50 reads
    // 850. Other drags of openings show how far they went sideways.
    const words = opening
      ? opening.kind === 'window' && dz ? t('model.ev.k.sill', { v: say(Math.max(0, opening.sill + dz)) }) : say(Math.abs(dx))
      : item.kind === 'wall' || grip === 'a' || grip === 'b' ? say(Math.abs(dx))
        : item.kind === 'floor' ? t('model.ev.k.floor', { v: say((item.offset ?? 0) + dz) })
          : item.kind === 'column' && grip === 'mid' ? t('model.ev.k.move', { v: say(dz) })
            : t(`model.ev.k.${item.kind === 'roof' ? 'roof' : grip === 'base' ? 'base' : 'top'}`, { v: say(y + base) });
    if (!by) return words;
    return `${words}\n${by.what === 'level' ? t('model.ev.caught.level', { name: by.name }) : t('model.ev.caught.edge', { of: t(`model.ev.kind.${by.of}`) })}`;
  };

  const remove = (picked: readonly Own[]): void => {
    // Only notes and dimensions are deleted here. Levels among the picked are left out, and if
    // there is nothing else the status line says so and the pick stays.
    const [notes, dims] = [picked.flatMap((each) => ('note' in each ? each.note.id : [])), picked.flatMap((each) => ('dim' in each ? each.dim.id : []))];
    if (!notes.length && !dims.length) return app.status(t('model.ev.nolevel'));
    own = null;
    more = [];
    commit(() => removeViewItems({ notes, dims }), t(notes.length ? 'model.ev.tool.text' : 'model.ev.tool.dim'), 'model.verb.deleted');
  };
  // Here `window` is the drawing window, so the browser's own listener is added by its bare name.
  // It listens in the capture phase and stops the event, so that Delete meant for a note does not
  // also reach handlers for selected elements.
  addEventListener('keydown', (event) => {
    if (!own || !window.key || app.commands.isTextEntry(event.target) || dialogIsOpen() || event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.key !== 'Delete' && event.key !== 'Backspace' && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.key !== 'Escape') return remove([own, ...more]);
    own = null;
    more = [];
    window.redraw();
  }, true);
  // Only a selection with something in it lets go of the picked note, dimension or level. The
  // empty one that up makes right after setting `own` must leave it alone.
  app.on('selection', () => {
    if (ST.viewer.selection.size) own = null;
  });

  const level = (overlay: OverlayRecord, y: number) => {
    const bounds = window.view?.bounds;
    // Runs from 1000 mm left of the view's bounds to 30 px past the middle of the level marks.
    if (bounds) overlay.dashed.push([bounds.x0 - 1000, y, markX() + 30 * px(), y]);
  };

  return {
    shown() {
      known = null;
      if (!window.frame) tool = null;
      showBar();
    },
    take: (name) => TOOLS.includes(name as ToolName) && take(name as ToolName),

    down(p, event) {
      const { canvas } = window;
      more = [];
      // True claims the press as a drag; false leaves it to the window. Tools work by clicks, and
      // the modifier keys are for adding to a selection, so neither starts a drag.
      if (tool || !canvas || event.shiftKey || event.ctrlKey || event.metaKey) return false;
      const picked = selected();
      // Grips come first, as they lie on or at the edge of the element and would otherwise be
      // taken for its body. After them come notes, dimensions and levels, and last the body
      // itself.
      const grip = picked && gripsOf(picked).find((each) => distance(each.p, p) <= GRIP * px());
      if (picked && grip) {
        drag = { of: { item: picked, grip: grip.name, from: p }, to: null };
        return true;
      }
      const found = figureAt(p) ? null : ownAt(p);
      if (found) {
        drag = { own: found, from: p, at: p };
        return true;
      }
      const shown = modelShown() && window.view && keyAt(window.view, p);
      const item = now()?.items.items.find((each) => keyOf(each) === shown);
      // a click on a stair only picks it, and what isn't picked yet is not pushed about by accident, except for windows
      const body = picked && under({ items: [picked] }, p).length ? picked : item?.kind === 'opening' ? item : null;
      if (!body || body.kind === 'stair' || (body.kind !== 'opening' && body !== picked) || figureAt(p)) return false;
      drag = { of: { item: body, grip: 'mid', from: p }, to: null };
      return true;
    },
    drag(p, event) {
      if (!drag) return;
      const here = now();
      if ('own' in drag) drag.at = p;
      else if (here) {
        // A window or door may be dragged without having been picked, so it is selected as soon as
        // it moves.
        if (!ST.viewer.selection.has(keyOf(drag.of.item))) app.select([keyOf(drag.of.item)]);
        // Holding Alt keeps levels, edges and laid lines from catching.
        drag.to = targetOf(drag.of, p, here.items, px(), event.altKey, window.lines?.());
      }
      window.canvas?.renderOver();
    },
    up(p, event, { moved, cancel }) {
      // A movement of 4 or less counts as a click, so a slightly shaky hand picks and does not
      // push things about.
      if (moved > 4 && !cancel) finish();
      else {
        const was = drag;
        drag = null;
        if (was && !cancel) {
          if ('own' in was) {
            own = was.own;
            app.select([]);
          } else pick(p, event);
        }
      }
      window.redraw();
    },
    move(p) {
      pointer = p;
      if (tool) window.canvas?.renderOver();
    },
    click(p, event) {
      if (tool) {
        toolClick(p);
        return true;
      }
      const adds = event.shiftKey || event.ctrlKey || event.metaKey;
      const found = adds ? null : figureAt(p);
      if (!found) own = null;
      else {
        editing = found.figure;
        // The box opens 50 px left of and 30 px above the figure's text, with the present size in
        // it.
        box().edit([found.at[0] - 50, found.at[1] - 30], found.figure.mm);
        return true;
      }
      return !adds && pick(p, event);
    },
    box({ x0, y0, x1, y1 }, add) {
      const here = now();
      if (!here) return;
      const inside = ([x, y]: Point) => x >= x0 && x <= x1 && y >= y0 && y <= y1;
      // A dimension is taken when one of five points is in the box: the two measured ones, the
      // ends of its line or the middle of that line.
      const dims = here.dims.filter((dim) => {
        const { p, q } = lineOfDim(dim, scale());
        return [dim.a, dim.b, p, q, mix(p, q, 0.5)].some(inside);
      });
      // Levels are boxed only when the model cannot be taken hold of, and then by height alone,
      // wherever the box lies sideways.
      const levels = keeps(here.only, 'marks') && !modelShown() ? here.items.levels.filter(({ y }) => y >= y0 && y <= y1) : [];
      const found: Own[] = [...here.notes.filter(({ x, y }) => inside([x, y])).map((note) => ({ note })), ...dims.map((dim) => ({ dim })), ...levels.map((level) => ({ level }))];
      // The map drops things found twice, by content. The first becomes `own` and the rest `more`;
      // with `add`, those picked before stay in front. An empty box leaves null and an empty list.
      [own = null, ...more] = [...new Map([...(add && own ? [own, ...more] : []), ...found].map((each) => [JSON.stringify(each), each])).values()];
      window.redraw();
    },
    double() {
      if (!own || !('note' in own)) return false;
      void writeNote(null, own.note);
      return true;
    },

    // Draws what the file holds; over draws what is still under way and is repainted as the
    // pointer moves.
    paint(ctx, frame, colours) {
      const here = now();
      if (!here) return;
      const units = getDisplayUnits();
      for (const dim of here.dims) drawDim(ctx, frame, colours, dim, scale(), units, isPicked({ dim }));
      for (const note of here.notes) drawNote(ctx, frame, colours, note, scale(), isPicked({ note }));
    },
    over(ctx, canvas, colours) {
      const overlay = emptyOverlay();
      const here = now();
      const units = getDisplayUnits();
      const item = tool ? null : selected();
      if (item && (!drag || !('of' in drag) || !drag.to)) for (const { p, name } of gripsOf(item)) overlay.grips.push({ p, kind: name === 'mid' ? 'side' : 'end' });
      // Figures are made anew for each painting, so the one being edited is known by its size and
      // not by identity.
      for (const { a, b, mm, offPx, set: _ } of figures()) if (mm * canvas.scale >= 14) overlay.dims.push({ a, b, offPx, text: lenMark(mm, units), hot: editing?.mm === mm });
      if (drag && 'of' in drag && drag.to) {
        const [[x0, y0], [x1, y1]] = ghostOf(drag.of, drag.to);
        overlay.walls.push([[x0, y0], [x1, y0], [x1, y1], [x0, y1]]);
        if (drag.to.caught) level(overlay, drag.to.caught.y);
        overlay.hud = { p: [x1, y1], text: readout(drag.of, drag.to) };
      } else if (drag && 'own' in drag) {
        // Rounded just as in finish, so that what is shown during the drag is what will be
        // written.
        const [dx, dy] = rounded([drag.at[0] - drag.from[0], drag.at[1] - drag.from[1]]);
        if ('level' in drag.own) {
          const to = drag.own.level.y + dy;
          level(overlay, to);
          overlay.hud = { p: [markX(), to], text: `${drag.own.level.name}  ${lenMark(to + (window.frame?.base ?? 0), units)}` };
        } else if ('note' in drag.own) drawNote(ctx, canvas, colours, { ...drag.own.note, x: drag.own.note.x + dx, y: drag.own.note.y + dy }, scale(), true);
        else drawDim(ctx, canvas, colours, { ...drag.own.dim, off: offTo([drag.own.dim.a, drag.own.dim.b], drag.at) }, scale(), units, true);
      } else if (pickedLevel()) level(overlay, pickedLevel()!.y);
      if (tool && pointer && here && window.frame) {
        const p = tool === 'dim' ? caught(pointer) : rounded(pointer);
        if (tool === 'level') {
          level(overlay, p[1]);
          overlay.hud = { p, text: lenMark(p[1] + window.frame.base, units) };
        } else if (tool === 'door' || tool === 'window') {
          const wall = wallAt(pointer);
          const { width, height } = sizes[tool];
          const [middle, at] = footAt(pointer, tool);
          // A door is shown standing on the foot of the wall behind the pointer, whatever height
          // the pointer has; a window stays where it is held.
          const foot = tool === 'door' ? (wall?.y0 ?? at) : at;
          const [x0, x1] = [middle - width / 2, middle + width / 2];
          overlay.walls.push([[x0, foot], [x1, foot], [x1, foot + height], [x0, foot + height]]);
          overlay.bad = !wall;
          // The sill counts from the wall's foot: at 950 in a wall that starts at 50, it reads
          // 900.
          if (wall && tool === 'window') overlay.hud = { p: [x1, foot], text: t('model.ev.k.sill', { v: lenMark(Math.max(0, foot - wall.y0), units) }) };
        } else if (tool === 'dim') {
          if (!second) overlay.points.push(p);
          const ends = first && squared(first, second ?? p);
          // Points that fall together give no line to measure, so nothing is drawn until they are
          // over 1 mm apart.
          if (ends && distance(...ends) > 1) drawDim(ctx, canvas, colours, { a: ends[0], b: ends[1], off: second ? offTo(ends, pointer) : 0 }, scale(), units, true);
        } else if (tool === 'wall' && first) {
          overlay.lines.push([...first, p[0], first[1]]);
          overlay.hud = { p, text: lenMark(Math.abs(p[0] - first[0]), units) };
        }
      }
      drawOverlayRecord(ctx, canvas, colours, overlay);
    },
  };

  /// Picks what is seen at a point; a second click there picks what lies under it.
  function pick(p: Point, event: MouseEvent): boolean {
    if (!modelShown()) return false;
    const here = now();
    const shown = window.view && keyAt(window.view, p);
    const list = here ? under(here.items, p).map(keyOf) : [];
    // What is seen at the point comes first, then what lies there from the smallest up, each key
    // once.
    const all = [...new Set([...(shown === null ? [] : [shown]), ...list])];
    // Goes on to the next only if the click is close to the last one, is not the second of a
    // double click, and what was picked then is still selected. With three things there, clicks
    // take 0, 1, 2 and then 0 again.
    const again = last && distance(last.p, p) <= SAME * px() && event.detail < 2 && ST.viewer.selection.has(all[last.i % Math.max(1, all.length)]);
    last = { p, i: again ? (last!.i + 1) % all.length : 0 };
    if (!all.length) return false;
    app.select([all[last.i]]);
    return true;
  }
}
