/// The view record of a level's plan and of its ceiling plan. Each stands in a property set on the level, one
/// property a field, with lengths in the file's unit. A level without one is shown with the defaults.

import { refuse } from '../../../base/refusal';
import { storeyId } from '../../write/elements';
import { readLevels, type Level } from '../../model/levels';
import { ownSet, type OwnSet } from '../../write/own-sets';
import { op } from '../../write/operation';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import type { PlanKind } from '../keys';
import { cleanDisplay, emptyDisplay, parseDisplay, serializeDisplay, type Display } from '../../plan/scene/display';
import { cleanChoice, cleanClasses, cleanDetail, cleanPhase, cleanScale, cleanTurn, cropOf, MOST_SCALE, PLAN_DETAILS, rangeDefaults, type Crop, type Detail, type PlanSettings, type PlanTurn, type ViewSettings } from './plan-settings';
import { cleanStairs, type StairSettings } from '../../stairs/stair-settings';
import { parsed } from '../../write/rows';
import type { Template } from './templates';

export interface PlanView extends ViewSettings {
  kind: PlanKind;
  level: string; // GlobalId
}

export const PLANVIEW_PSET = 'Orvane_PlanView';
export const PSET_OF: Record<PlanKind, string> = { plan: PLANVIEW_PSET, rcp: 'Orvane_CeilingPlanView' };

/// By the level's line id, from the lowest level up. Levels without a record are not in it. `cuts` are the heights of those
/// that say none.
export function readPlanViews(w: ModelWriter, kind: PlanKind = 'plan', levels: readonly Pick<Level, 'id' | 'guid'>[] = readLevels(w), cuts?: ReadonlyMap<number, number>): Map<number, PlanView> {
  const views = new Map<number, PlanView>();
  for (const { id, guid } of levels) {
    const set = ownSet(w, id, PSET_OF[kind] ?? PLANVIEW_PSET);
    if (set) views.set(id, { kind, level: guid, ...readSet(set, kind, cuts?.get(id)) });
  }
  return views;
}

function readSet(set: OwnSet, kind: PlanKind, cut?: number): ViewSettings {
  const missing = rangeDefaults(kind);
  const names = (name: string) => set.text(name).split(',').map((each) => each.trim()).filter(Boolean);
  const yes = (name: string) => (set.has(name) ? set.yes(name) : undefined);
  return {
    cut: set.length('Cut', cut ?? missing.cut),
    top: set.length('Top', 0),
    bottom: set.length('Bottom', 0),
    depth: set.length('Depth', missing.depth),
    hiddenClasses: cleanClasses(names('HiddenClasses')),
    hiddenGuids: names('HiddenElements'),
    template: set.text('Template'),
    detail: cleanDetail(set.text('Detail')),
    scale: cleanScale(set.number('Scale')),
    crop: cropOf(CROP.map((name) => set.length(name))),
    underlay: set.text('Underlay'),
    stairs: cleanStairs({ detail: set.text('StairDetail'), numbers: set.text('StairNumbers'), text: yes('StairText'), breakLine: yes('StairBreakLine'), above: yes('StairAbove') }),
    display: parseDisplay(set.text('Display')),
    designChoice: cleanChoice(parsed(set.text('DesignOptions'))),
    phase: cleanPhase(set.text('Phase')),
    ...cleanTurn({ turnBy: set.text('TurnBy'), turnDeg: set.number('Turn') }),
  };
}

const CROP = ['CropX0', 'CropY0', 'CropX1', 'CropY1'];

/// The rows that hold the given fields of a view.
export function viewRows(w: ModelWriter, view: Partial<ViewSettings>): Row[] {
  const length = (mm: number) => w.round(w.u(mm));
  const rows: { [K in keyof ViewSettings]: (value: ViewSettings[K]) => Row[] } = {
    cut: (value) => [['Cut', 'IFCLENGTHMEASURE', length(value)]],
    top: (value) => [['Top', 'IFCLENGTHMEASURE', length(value)]],
    bottom: (value) => [['Bottom', 'IFCLENGTHMEASURE', length(value)]],
    depth: (value) => [['Depth', 'IFCLENGTHMEASURE', length(value)]],
    hiddenClasses: (value) => [['HiddenClasses', 'IFCTEXT', value.join(',')]],
    hiddenGuids: (value) => [['HiddenElements', 'IFCTEXT', value.join(',')]],
    template: (value) => [['Template', 'IFCLABEL', value]],
    detail: (value) => [['Detail', 'IFCLABEL', value]],
    scale: (value) => [['Scale', 'IFCINTEGER', cleanScale(value)]],
    crop: (value) => CROP.map((name, i): Row => [name, 'IFCLENGTHMEASURE', value ? length(value[i]) : 0]),
    underlay: (value) => [['Underlay', 'IFCLABEL', value]],
    stairs: (value) => [
      ['StairDetail', 'IFCLABEL', value.detail],
      ['StairNumbers', 'IFCLABEL', value.numbers],
      ['StairText', 'IFCBOOLEAN', value.text],
      ['StairBreakLine', 'IFCBOOLEAN', value.breakLine],
      ['StairAbove', 'IFCBOOLEAN', value.above],
    ],
    display: (value) => [['Display', 'IFCTEXT', serializeDisplay(value)]],
    designChoice: (value) => [['DesignOptions', 'IFCTEXT', Object.keys(value).length ? JSON.stringify(value) : '']],
    phase: (value) => [['Phase', 'IFCLABEL', value]],
    turnBy: (value) => [['TurnBy', 'IFCLABEL', value]],
    turnDeg: (value) => [['Turn', 'IFCREAL', w.round(value)]],
  };
  return (Object.keys(rows) as (keyof ViewSettings)[]).flatMap((name) => {
    const value = view[name];
    return value === undefined ? [] : (rows[name] as (value: unknown) => Row[])(value);
  });
}

/// How a level without a record shows: its walls with their layers.
export const UNCHANGED = { detail: 'medium' } as const satisfies ViewSource;

/// Changes the named fields of a level's view. `first` stands in its first record too: what the person saw before
/// that, which a record without a word of it would change.
export function setPlanView(level: string, change: Partial<ViewSettings>, kind: PlanKind = 'plan', first: Partial<ViewSettings> = {}) {
  const given = structuredClone(change);
  return op((w) => {
    const id = storeyId(w, level);
    const before = readPlanViews(w, kind).get(id);
    checkSettings(given, before ?? rangeDefaults(kind));
    w.upsertPset(id, PSET_OF[kind] ?? PLANVIEW_PSET, viewRows(w, before ? given : { ...first, ...given }));
    return { id, ids: [id] };
  });
}

/// Gives every plan the level below it as underlay, so that the storey above begins over walls that can be seen.
export const underlayLevelsBelow = () =>
  op((w) => {
    const ids = readLevels(w).flatMap(({ id }, i, levels) => {
      if (!i) return [];
      w.upsertPset(id, PLANVIEW_PSET, viewRows(w, { ...UNCHANGED, underlay: levels[i - 1].guid }));
      return [id];
    });
    return { ids };
  });

/// Refuses settings that no view can have. Those that are not given stay as they were.
export function checkSettings(change: Partial<ViewSettings>, before: Partial<ViewSettings>): void {
  const { detail, scale, crop } = change;
  if (crop && !cropOf(crop)) refuse('model.err.vr.crop');
  if (detail !== undefined && !PLAN_DETAILS.includes(detail)) refuse('model.err.vr.order');
  if (scale !== undefined && !(scale >= 0 && scale <= MOST_SCALE)) refuse('model.err.vr.order');
  if (!(['cut', 'top', 'bottom', 'depth'] as const).some((name) => name in change)) return;
  const { cut = 0, top = 0, bottom = 0, depth = 0 } = { ...before, ...change };
  if (![cut, top, bottom, depth].every(Number.isFinite) || depth < 0 || bottom > cut || (top > 0 && top < cut)) refuse('model.err.vr.order');
}

// What a view is drawn with

export interface EffectiveView extends PlanTurn {
  kind: PlanKind;
  cut: number;
  top: number;
  bottom: number;
  depth: number;
  scale: number;
  detail: Detail;
  stairs: StairSettings;
  crop: Crop | null;
  underlay: string;
  phase: string;
  display: Display;
  hiddenClasses: Set<string>;
  hiddenGuids: Set<string>;
  template: string; // of the one that applies
  designChoice: Record<string, string>;
}

export type ViewSource = Partial<ViewSettings> & { kind?: PlanKind };

/// The template's settings where the view follows one, else its own. Templates are for plans only.
export function effectiveView(view: ViewSource | null | undefined, templates: readonly Template[], height = 3000, kind: PlanKind = view?.kind ?? 'plan'): EffectiveView {
  const template = view?.template && kind !== 'rcp' ? templates.find(({ name }) => name === view.template) : undefined;
  const missing = rangeDefaults(kind);
  const source: Partial<PlanSettings> = template ?? view ?? missing;
  const top = source.top ?? 0;
  const own = cleanDisplay(view?.display);
  return {
    kind,
    ...cleanTurn(source),
    detail: cleanDetail(source.detail),
    stairs: cleanStairs(source.stairs),
    cut: source.cut ?? missing.cut,
    top: top > 0 ? top : height,
    bottom: source.bottom ?? 0,
    depth: source.depth ?? missing.depth,
    scale: source.scale ?? 0,
    crop: view?.crop ?? null,
    underlay: view?.underlay ?? '',
    phase: source.phase ?? '',
    display: template ? { byElement: own.byElement, byCategory: cleanDisplay(template.display ?? emptyDisplay()).byCategory } : own,
    hiddenClasses: new Set(source.hiddenClasses),
    hiddenGuids: new Set(view?.hiddenGuids),
    template: template?.name ?? '',
    designChoice: view?.designChoice ?? {},
  };
}
