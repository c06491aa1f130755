/// Placing plan symbols, and their picture in the plan. Near a wall, what belongs on one sits on its face.

import type { Point } from '../../../base/plane';
import { h } from '../../../shell/look/h';
import type { HalvynContext, SectionContent } from '../../core/state';
import type { MovedKind } from '../../edit/transform/kinds';
import type { DrawExtension, DrawKit, PickedItem } from '../../plan/draw/kit';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { classHidden } from '../../plan/scene/view-range';
import { wallSpot } from '../../walls/wall-spot';
import { textWidth } from '../../../formats/pdf/text';
import { ICONS } from '../drafting-tools';
import { changePlanSymbol, changePlanSymbolIn, placePlanSymbol, PLAN_SYMBOL_PSET, readPlanSymbols, removePlanSymbols, symbolsWithoutWall, type PlanSymbol } from './plan-symbols';
import { drawingOf, keysOf, SET_IDS, symbolPicture, UNKNOWN } from './symbol-sets';

const CAPITAL = 0.72;
const REACH = 500; // mm from a wall's face

export interface SymbolTools {
  extensions: DrawExtension[];
  section(ids: ReadonlySet<number>): SectionContent[] | null;
}

export function symbolTools(app: HalvynContext, kit: () => DrawKit, asked: () => string): SymbolTools {
  const { t } = app;
  const settings = { set: SET_IDS[0] as string, key: keysOf(SET_IDS[0])[0], tag: '', turn: 0 };
  const all = reading<readonly PlanSymbol[]>(kit, (w) => readPlanSymbols(w), []);
  const nameOf = (set: string, key: string) => t(`plansym.${set}.${key}`);

  const seat = (p: Point) => {
    const drawing = drawingOf(settings.set, settings.key) ?? UNKNOWN;
    const spot = drawing.wall ? wallSpot(kit().wallsHere, p, REACH) : null;
    const own = (settings.turn * Math.PI) / 180;
    return { drawing, spot, at: spot?.at ?? p, angle: (spot?.angle ?? 0) + own };
  };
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
    turn: () => void (settings.turn = (settings.turn + 90) % 360),
    click(p) {
      const { level, commit } = kit();
      const { spot, at, angle } = seat(p);
      const { set, key, tag } = settings;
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
      Object.assign(settings, { set, key });
      options.refresh();
      kit().setTool('symbol');
      return true;
    },
    scene(scene, view) {
      const settingsHere = app.ST.views?.planSettings(asked());
      if (scene.draftingView || !view || kit().S.kind !== 'plan' || (settingsHere && classHidden(settingsHere.hiddenClasses, 'IfcAnnotation'))) return;
      for (const { id, storey, set, key, tag, at, angle } of all()) {
        if (storey !== view.level.id) continue;
        const drawing = drawingOf(set, key) ?? UNKNOWN;
        const own = kit().kb + id;
        const { lines, poly, middle } = symbolPicture(drawing, at, angle);
        scene.symbols.push({ key: own, thin: lines, poly });
        const height = 1.8 * scene.scale;
        const write = (text: string, [x, y]: Point, part: string) => {
          const width = textWidth(text, height / CAPITAL);
          const more = { key: `${own} ${part}`, pick: [], note: { key: own, at: [x - width / 2, y] as Point, width, lines: [text], height } };
          scene.annos.push(more);
        };
        if (drawing.text) write(drawing.text, middle, 'text');
        if (tag) write(tag, [middle[0], Math.min(...poly.map(([, y]) => y)) - height], 'tag');
      }
    },
    pick(key): PickedItem | null {
      const found = all().find(({ id }) => kit().kb + id === key);
      return found ? { kind: 'plansymbol', guid: found.guid, label: found.name } : null;
    },
    remove: (items) => removePlanSymbols(items.map(({ guid }) => guid)),
  };

  return {
    extensions: [placing, picture],
    section(ids) {
      const picked = all().filter(({ id }) => ids.has(id));
      if (!picked.length || picked.length < ids.size) return null;
      const rows = rowsOf<PlanSymbol, Parameters<typeof changePlanSymbol>[1]>(kit(), picked, t('plansym.tool'), ({ guid }, change) => changePlanSymbol(guid, change));
      const lost = symbolsWithoutWall(kit().writer(), picked).length > 0;
      return [{
        ...(lost && { element: h('p', { class: 'lost-wall' }, t('plansym.lost')) }),
        id: PLAN_SYMBOL_PSET,
        title: t('plansym.tool'),
        rows: [
          rows.text('plansym.symbol', ({ name }) => name),
          rows.text('plansym.tag', ({ tag }) => tag, (tag) => ({ tag })),
          rows.number('plansym.angle', ({ angle }) => (((angle * 180) / Math.PI) % 360 + 360) % 360, (angle) => ({ angle: (angle * Math.PI) / 180 }), [-360, 360], '°'),
        ],
      }];
    },
  };
}

/// Moved by hand, a symbol goes where it is put; moved with its wall, it follows that anyway.
export const symbolMover: MovedKind = {
  kind: 'plansymbol',
  className: 'IFCANNOTATION',
  pset: PLAN_SYMBOL_PSET,
  move(w, ids, { on }) {
    for (const symbol of readPlanSymbols(w)) {
      if (!ids.has(symbol.id)) continue;
      const { pt, ang } = on(symbol.storey ?? 0);
      changePlanSymbolIn(w, symbol.id, { at: pt(symbol.at), angle: (ang((symbol.angle * 180) / Math.PI) * Math.PI) / 180 });
    }
  },
};
