/// Placing plan symbols, and their picture in the plan. Near a wall, what belongs on one sits on its face.

import { add, distance, sub, turned, type Point } from '../../../base/plane';
import { dynamicFields, fitValue, gripList, gripValue, tableChoice, type DynamicBlock, type ShownGrip } from '../../../engines/family';
import { dispose, type Dispose } from '../../../base/dispose';
import { h } from '../../../shell/look/h';
import type { HalvynContext, PropertyRow, SectionContent } from '../../core/state';
import { lenMark } from '../../core/units';
import type { MovedKind } from '../../edit/transform/kinds';
import type { DrawExtension, DrawKit, PickedItem } from '../../plan/draw/kit';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf, type Rows } from '../../plan/tools/rows-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { classHidden } from '../../plan/scene/view-range';
import { wallSpot } from '../../walls/wall-spot';
import { textWidth } from '../../../formats/pdf/text';
import { ICONS } from '../drafting-tools';
import { adjusted, blockOf, type Adjusted } from './adjustable';
import { changePlanSymbol, changePlanSymbolIn, placePlanSymbol, PLAN_SYMBOL_PSET, readPlanSymbols, removePlanSymbols, symbolsWithoutWall, type PlanSymbol } from './plan-symbols';
import { drawingOf, keysOf, SET_IDS, symbolPicture, UNKNOWN, type PlanDrawing } from './symbol-sets';

/**
 * Dividing a capital's height by this gives the size that textWidth is asked with: 180 gives 250.
 */
const CAPITAL = 0.72;
const REACH = 500; // mm from a wall's face
const REACH_PX = 9; // of a grip

export interface SymbolTools {
  extensions: DrawExtension[];
  /**
   * Null when the selection holds anything but plan symbols.
   */
  section(ids: ReadonlySet<number>): SectionContent[] | null;
  dispose: Dispose;
}

/**
 * Settings are shared by the options, the placing tool and the library's takeSymbol, and one
 * reading of the symbols feeds the picture, the problems, the properties and the grips. The kit is
 * passed as a function and asked at each use, so nothing here should hold on to one.
 */
export function symbolTools(app: HalvynContext, kit: () => DrawKit, asked: () => string): SymbolTools {
  const { t } = app;
  // Kept from one click to the next, tag and turn included, so that several alike can be placed in
  // a row.
  const settings = { set: SET_IDS[0] as string, key: keysOf(SET_IDS[0])[0], tag: '', turn: 0 };
  const all = reading<readonly PlanSymbol[]>(kit, (w) => readPlanSymbols(w), []);
  const nameOf = (set: string, key: string) => t(`plansym.${set}.${key}`);

  // Both the preview and the click go through this, so a symbol lands where it was shown.
  const seat = (p: Point) => {
    const drawing = drawingOf(settings.set, settings.key) ?? UNKNOWN;
    // Just drawings marked with wall look for one. Blocks made to measure carry no such mark and
    // stay at the point itself.
    const spot = drawing.wall ? wallSpot(kit().wallsHere, p, REACH) : null;
    const own = (settings.turn * Math.PI) / 180;
    // The chosen turn comes on top of the wall's: a wall facing 90 degrees and a turn of 90 give
    // 180.
    return { drawing, spot, at: spot?.at ?? p, angle: (spot?.angle ?? 0) + own };
  };
  // Choosing another set also picks its first symbol, since the old key need not exist there.
  const options = createOptions(kit, () => {
    const own = fieldsOf(settings);
    return [
      { kind: 'choice', id: 'set', label: t('plansym.set'), value: settings.set, choices: SET_IDS.map((set) => [set, t(`plansym.${set}`)] as const), set: (set) => void Object.assign(settings, { set, key: keysOf(set)[0] }) },
      own.choice('key', t('plansym.symbol'), keysOf(settings.set).map((key) => [key, nameOf(settings.set, key)] as const)),
      own.text('tag', t('plansym.tag')),
    ];
  });
  const placing = spotTool(kit, {
    tool: 'symbol',
    snaps: true,
    options,
    face: () => ({ label: t('plansym.tool'), icon: ICONS.symbol, hint: t('plansym.hint') }),
    // Quarter turns, going from 270 back to 0.
    turn: () => void (settings.turn = (settings.turn + 90) % 360),
    click(p) {
      const { level, commit } = kit();
      const { spot, at, angle } = seat(p);
      const { set, key, tag } = settings;
      // Without a level there is nowhere to put it, and the click does nothing. A null spot makes
      // a symbol that stands free.
      if (level) commit(placePlanSymbol({ level: level.guid, set, key, name: nameOf(set, key), tag, at, angle, spot }), { label: nameOf(set, key), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const { drawing, at, angle } = seat(p);
      overlay.lines.push(...symbolPicture(drawing, at, angle).lines);
    },
  });

  const picture: DrawExtension = {
    tools: [],
    /// The library offers the symbols, too.
    takeSymbol(set: string, key: string) {
      // Settings are filled before the options are refreshed and the tool is set, so both start
      // from the new symbol.
      Object.assign(settings, { set, key });
      options.refresh();
      kit().setTool('symbol');
      return true;
    },
    scene(scene, view) {
      const settingsHere = app.ST.views?.planSettings(asked());
      // Nothing is drawn outside a plan, or when the view hides the class that plan symbols are
      // stored as.
      if (scene.draftingView || !view || kit().S.kind !== 'plan' || (settingsHere && classHidden(settingsHere.hiddenClasses, 'IfcAnnotation'))) return;
      for (const { id, storey, set, key, tag, at, angle, chosen } of all()) {
        // The reading covers all storeys, so those of other levels are left out here.
        if (storey !== view.level.id) continue;
        const block = blockOf(set, key);
        // A block is drawn with what was chosen for this symbol; drawingOf would give its
        // defaults.
        const drawing: PlanDrawing & { texts?: Adjusted['texts'] } = block ? adjusted(block, chosen) : (drawingOf(set, key) ?? UNKNOWN);
        // The same sum is looked for in pick, for the grips and when selecting, so all of them
        // have to change together.
        const own = kit().kb + id;
        const { lines, poly, middle } = symbolPicture(drawing, at, angle);
        scene.symbols.push({ key: own, thin: lines, poly });
        // In plan millimetres, growing with the scale: at 100 it is 180.
        const height = 1.8 * scene.scale;
        const write = (text: string, [x, y]: Point, part: string) => {
          const width = textWidth(text, height / CAPITAL);
          // The part in the key keeps several texts of one symbol apart, while the note points
          // back to the symbol. Half the width is taken off x to centre the text.
          const more = { key: `${own} ${part}`, pick: [], note: { key: own, at: [x - width / 2, y] as Point, width, lines: [text], height } };
          scene.annos.push(more);
        };
        if (drawing.text) write(drawing.text, middle, 'text');
        // These are still in the symbol's axes and have to be brought into the plan, unlike
        // middle, which symbolPicture has already turned and moved.
        drawing.texts?.forEach(({ x, y, text }, i) => write(text, inPlan({ at, angle }, [x, y]), `text ${i}`));
        // Measured from the lowest corner after turning, so the tag keeps clear of the box at
        // whatever angle.
        if (tag) write(tag, [middle[0], Math.min(...poly.map(([, y]) => y)) - height], 'tag');
      }
    },
    pick(key): PickedItem | null {
      const found = all().find(({ id }) => kit().kb + id === key);
      return found ? { kind: 'plansymbol', guid: found.guid, label: found.name } : null;
    },
    remove: (items) => removePlanSymbols(items.map(({ guid }) => guid)),
  };

  const problems = app.problems.source({
    id: 'halvyn.plansymbols',
    kind: 'check',
    label: t('plansym.tool'),
    run() {
      if (!app.cur()) return [];
      const symbols = all();
      // Worked out once for the whole run and then asked for each symbol.
      const lost = new Set(symbolsWithoutWall(kit().writer(), symbols));
      // One symbol can give two problems, when its wall is gone and its drawing isn't known
      // either.
      return symbols.flatMap(({ guid, set, key, tag, name }) =>
        [...(lost.has(guid) ? ['nowall'] : []), ...(drawingOf(set, key) ? [] : ['missing'])].map((code) => {
          const vars = { name: tag || name || key };
          // Built from code and guid, so the same problem has the same id at the next run and the
          // two codes of one symbol differ.
          return { id: `symbols.${code}:${guid}`, code: `symbols.placed.${code}`, severity: 'warning' as const, text: t(`plansym.problem.${code}`, vars), msg: { key: `plansym.problem.${code}`, vars }, about: [{ kind: 'element', id: guid, label: vars.name }] };
        }));
    },
  });

  // Edits and a change of what is active make the found problems stale, so both invalidate them.
  // The listeners end together with the source in dispose.
  return {
    dispose: dispose(problems.dispose, ...(['edit', 'active'] as const).map((event) => app.on(event, () => problems.invalidate()))),
    extensions: [placing, picture, symbolGrips(kit, all)],
    section(ids) {
      const picked = all().filter(({ id }) => ids.has(id));
      // Two symbols and a wall selected make 2 < 3, so no section is shown for the mixture.
      if (!picked.length || picked.length < ids.size) return null;
      const rows = rowsOf<PlanSymbol, Parameters<typeof changePlanSymbol>[1]>(kit(), picked, t('plansym.tool'), ({ guid }, change) => changePlanSymbol(guid, change));
      const lost = symbolsWithoutWall(kit().writer(), picked).length > 0;
      // One lost symbol among those picked is enough for the note. The angle is shown from 0 up to
      // but not including 360: a stored 360 reads 0, and -90 reads 270.
      return [{
        ...(lost && { element: h('p', { class: 'lost-wall' }, t('plansym.lost')) }),
        id: PLAN_SYMBOL_PSET,
        title: t('plansym.tool'),
        rows: [
          rows.text('plansym.symbol', ({ name }) => name),
          rows.text('plansym.tag', ({ tag }) => tag, (tag) => ({ tag })),
          ...blockRows(kit(), picked, rows),
          rows.number('plansym.angle', ({ angle }) => (((angle * 180) / Math.PI) % 360 + 360) % 360, (angle) => ({ angle: (angle * Math.PI) / 180 }), [-360, 360], '°'),
        ],
      }];
    },
  };
}

type SymbolRows = Rows<PlanSymbol, Parameters<typeof changePlanSymbol>[1]>;

/// What can be chosen of symbols that are made to measure, as long as all of them are of one kind.
function blockRows({ t }: DrawKit, picked: readonly PlanSymbol[], rows: SymbolRows): PropertyRow[] {
  // The first one settles which rows there are. Each row then reads its value from every picked
  // symbol.
  const [{ set, key, chosen }] = picked;
  const block = blockOf(set, key);
  if (!block || picked.some((each) => each.key !== key || each.set !== set)) return [];
  const name = (own: string) => `plansym.p.${own}`;
  const said = (own: string, value: string) => [value, t(`plansym.v.${own}.${value}`)] as const;
  // Works the fields out again for the given symbol, as its choices can differ from the first
  // one's. The lookup counts on finding the same names, which is why mixed kinds are turned away
  // above.
  const fieldOf = (symbol: PlanSymbol, own: string) => dynamicFields(block, symbol.chosen.values, symbol.chosen.states).find((field) => field.name === own)!;
  const valueOf = (own: string) => (symbol: PlanSymbol) => Number(fieldOf(symbol, own).value ?? 0);
  // Holds just the changed values; changePlanSymbolIn merges them with those stored for each
  // symbol.
  const put = (values: Record<string, number>) => ({ chosen: { values } });
  return dynamicFields(block, chosen.values, chosen.states).flatMap((field): PropertyRow[] => {
    const { name: own } = field;
    // A row of a table is a shortcut for several values: 'Small' of the parking places stands for
    // a Width of 2300 and a Depth of 4500. A null choice becomes an empty change.
    if (field.kind === 'table') return [rows.choice(name(own), (symbol) => String(fieldOf(symbol, own).value), [['', '–'], ...field.rows.map((row) => said(own, row))], (row) => put(tableChoice(block, own, row) ?? {}))];
    if (field.kind === 'state') return [rows.choice(name(own), (symbol) => String(fieldOf(symbol, own).value), field.states.map((state) => said(own, state)), (state) => ({ chosen: { states: { [own]: state } } }))];
    if (field.worked) return []; // it follows from the others
    // Tables and states have returned by now, so the name has to be that of a parameter.
    const param = block.params.find((each) => each.name === own)!;
    // Typed values are fitted to the parameter before they are stored.
    const take = (value: number) => put({ [own]: fitValue(param, value) });
    if (field.type === 'length') return [rows.length(name(own), valueOf(own), take, field.min ?? 0)];
    // Counts and angles end up here. Where a parameter has no limits of its own, 0 and a million
    // are used.
    return [rows.number(name(own), valueOf(own), take, [field.min ?? 0, field.max ?? 1e6], field.type === 'angle' ? '°' : '')];
  });
}

/// Grips with which a symbol that is made to measure grows in the plan.
function symbolGrips(kit: () => DrawKit, all: () => readonly PlanSymbol[]): DrawExtension {
  // Set by down, updated by move and cleared by up; null means that nothing is being dragged.
  let drag: { symbol: PlanSymbol; block: DynamicBlock; grip: ShownGrip; param: string; value: number } | null = null;
  const picked = () => {
    const { S, selectedKeys, kb } = kit();
    const keys = selectedKeys();
    // Grips need the select tool and exactly one selected symbol, on the level that is shown.
    const symbol = S.tool === 'select' && keys.length === 1 ? all().find(({ id, storey }) => kb + id === keys[0] && storey === S.level) : undefined;
    const block = symbol && blockOf(symbol.set, symbol.key);
    // Places of grips are worked out from the full values, so 'Places * Apart' follows the chosen
    // angle, too. A grip without a parameter to change is left out.
    return block ? { symbol, block, grips: gripList(block, adjusted(block, symbol.chosen).values).filter(({ drag: moves, param }) => moves && param) } : null;
  };
  const near = (p: Point) => {
    const on = picked();
    // The reach is turned from pixels into millimetres, so a grip is as easy to hit at each zoom.
    const grip = on?.grips.find(({ x, y }) => distance(p, inPlan(on.symbol, [x, y])) < kit().pv.pxToMm(REACH_PX));
    return on && grip ? { ...on, grip } : null;
  };
  return {
    tools: [],
    gripAt: (p: Point) => !!near(p),
    down(p) {
      const found = near(p);
      // NaN until the first move gives a value, so a mere press neither previews nor stores
      // anything.
      drag = found && { ...found, param: found.grip.param!, value: NaN };
      return !!drag;
    },
    move(p) {
      if (!drag) return;
      const { symbol, block, grip } = drag;
      // The reverse of inPlan: take off the place, then turn back, as the grip's formulas are in
      // the symbol's axes.
      const [x, y] = turned(sub(p, symbol.at), -symbol.angle);
      // Starts from the stored values each time and not from the last dragged one, so steps of a
      // drag don't add up.
      drag.value = gripValue(block, adjusted(block, symbol.chosen).values, grip, [x, y]) ?? NaN;
      kit().redrawOverlay();
    },
    up(_, __, { moved, cancel }) {
      // Relies on down having returned true before, as drag is read without a test.
      const { symbol, param, value } = drag!;
      // Cleared before the redraw, or the preview would stay after the drag has ended.
      drag = null;
      kit().redrawOverlay();
      // A cancelled drag, one that moved 3 or less, or one without a usable value leaves the model
      // as it was.
      if (cancel || moved <= 3 || !Number.isFinite(value)) return;
      kit().commit(changePlanSymbol(symbol.guid, { chosen: { values: { [param]: value } } }), { label: symbol.name, verb: kit().t('model.verb.changed'), select: [kit().kb + symbol.id] });
    },
    overlay(overlay) {
      const on = drag ?? picked();
      if (!on) return;
      const { symbol, block } = on;
      if (drag && Number.isFinite(drag.value)) {
        // The dragged value is laid over the chosen ones in a copy; nothing is written until up
        // commits.
        const drawing = adjusted(block, { ...symbol.chosen, values: { ...symbol.chosen.values, [drag.param]: drag.value } });
        overlay.lines.push(...symbolPicture(drawing, symbol.at, symbol.angle).lines);
        const long = block.params.find(({ name }) => name === drag!.param)?.kind === 'length';
        // Lengths are shown in the units of the kit, other values rounded to one decimal: 6.27
        // reads 6.3.
        if (kit().S.last) overlay.hud = { p: kit().S.last!, text: long ? lenMark(drag.value, kit().units) : String(Math.round(drag.value * 10) / 10) };
        return;
      }
      // A drag record has no list of grips, so none are drawn between the press and the first
      // move.
      for (const { x, y } of 'grips' in on ? on.grips : []) overlay.grips.push({ p: inPlan(symbol, [x, y]), kind: 'side' });
    },
  };
}

/**
 * Turns round the symbol's origin first and then adds the place. The functions above may use it
 * although it is declared later, since they run after the module has loaded.
 */
const inPlan = ({ at, angle }: Pick<PlanSymbol, 'at' | 'angle'>, p: Point): Point => add(at, turned(p, angle));

/// Moved by hand, a symbol goes where it is put; moved with its wall, it follows that anyway.
export const symbolMover: MovedKind = {
  kind: 'plansymbol',
  className: 'IFCANNOTATION',
  pset: PLAN_SYMBOL_PSET,
  // The place is passed on without a spot, so moving a symbol this way also clears its wall. The
  // callback ang works in degrees while symbols hold radians, hence the conversion there and back.
  move(w, ids, { on }) {
    for (const symbol of readPlanSymbols(w)) {
      if (!ids.has(symbol.id)) continue;
      const { pt, ang } = on(symbol.storey ?? 0);
      changePlanSymbolIn(w, symbol.id, { at: pt(symbol.at), angle: (ang((symbol.angle * 180) / Math.PI) * Math.PI) / 180 });
    }
  },
};
