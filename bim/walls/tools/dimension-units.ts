/// Units of single dimensions. One that says nothing follows the drawing; before the drawing would show two units, the
/// person is asked, and while it does, a note offers to make them one.

import { ask } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { DisplayUnit } from '../../../shell/units/display';
import { setDisplayUnit } from '../../core/lengths';
import type { PropertyRow } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { DIMENSION_UNITS, ownUnits, type OwnUnits as Own } from '../dimension-text';
import { readWallDimensions, saveWallDimensionIn } from '../dimensions';
import './dimension-units.css';

type Kit = Pick<DrawKit, 'commit' | 'units' | 't'>;

/// The kinds of dimensions that a drawing has. Who draws others adds theirs.
export interface DimensionKind {
  read(w: ModelWriter): readonly (Own & { guid: string })[];
  follow(w: ModelWriter): void; // all of them show the drawing's units from now on
}

export const DIMENSION_KINDS: DimensionKind[] = [
  {
    read: (w) => readWallDimensions(w).flatMap((each) => (each.issue === undefined ? [each] : [])),
    follow(w) {
      for (const each of readWallDimensions(w)) if (each.issue === undefined && ownUnits(each)) saveWallDimensionIn(w, { ...each, units: undefined });
    },
  },
];

/// Every dimension of the model.
export const readAllDims = (w: ModelWriter) => DIMENSION_KINDS.flatMap((kind) => kind.read(w));

/// How many dimensions show each unit, the most used first.
export function unitsInUse(records: readonly Own[], drawing: DisplayUnit): Map<DisplayUnit, number> {
  const counts = new Map<DisplayUnit, number>();
  for (const record of records) {
    const shown = ownUnits(record) ?? drawing;
    counts.set(shown, (counts.get(shown) ?? 0) + 1);
  }
  return new Map([...counts].sort((a, b) => b[1] - a[1]));
}

const nameOf = ({ t }: Kit, unit: DisplayUnit) => t(`new.unit.${unit}`);

/// Gives one dimension its units through `save`; an empty text lets it follow the drawing.
export async function setDimUnits({ kit, records, record, units, save }: { kit: Kit; records: readonly (Own & { guid: string })[]; record: Own & { guid: string }; units: string; save(units: string): void }): Promise<void> {
  const { t } = kit;
  const target = ownUnits({ units }) ?? kit.units;
  const own = target === kit.units ? '' : target;
  const others = records.filter(({ guid }) => guid !== record.guid);
  if (!others.length || unitsInUse(others, kit.units).has(target)) return save(own);
  const answer = await ask(t('mixu.title'), t('mixu.ask', { unit: nameOf(kit, target) }), [
    { id: 'back', label: t('shell.cancel'), kind: 'plain' },
    { id: 'unify', label: t('mixu.unify') },
    { id: 'keep', label: t('mixu.keep') },
  ]);
  if (answer === 'unify') unifyTo(kit, target);
  else if (answer === 'keep') save(own);
}

/// Makes all dimensions follow the drawing, and the drawing show a unit.
export function unifyTo({ commit, units, t }: Kit, target: DisplayUnit): void {
  const follow = op((w) => {
    for (const kind of DIMENSION_KINDS) kind.follow(w);
    return { id: null, ids: [] };
  });
  if (commit(follow, { label: t('mixu.label'), verb: t('model.verb.changed') }) && target !== units) setDisplayUnit(target);
}

/// What is said while the dimensions show several units.
export function mixedNote(kit: Kit, records: readonly Own[]): HTMLElement | null {
  const { t, units } = kit;
  const used = unitsInUse(records, units);
  if (used.size < 2) return null;
  const list = [...used].map(([unit, n]) => `${nameOf(kit, unit)} (${n})`).join(', ');
  const choice = h('select', { class: 'select small', 'aria-label': t('walls.dim.units') }, [...used.keys()].map((unit) => new Option(nameOf(kit, unit), unit)));
  if (used.has(units)) choice.value = units;
  const go = () => unifyTo(kit, choice.value as DisplayUnit);
  return h('div', { class: 'dimension-units' }, h('span', null, t('mixu.note', { n: used.size, list })), h('div', null, choice, h('button', { type: 'button', class: 'button small', onclick: go }, t('mixu.go'))));
}

/// The row of a dimension's properties in which its units are chosen.
export function unitsRow(kit: Kit & Pick<DrawKit, 'writer'>, record: Own & { guid: string }, save: (units: string | undefined) => void): PropertyRow {
  const { t } = kit;
  return {
    label: t('walls.dim.units'),
    value: ownUnits(record) ?? '',
    choices: [{ value: '', label: t('walls.dim.units.drawing') }, ...DIMENSION_UNITS.map((unit) => ({ value: unit, label: t(`new.unit.${unit}`) }))],
    edit: (units) => setDimUnits({ kit, records: readAllDims(kit.writer()), record, units, save: (unit) => save(unit || undefined) }),
  };
}
