/// Asks for the level that the picked elements move to, or for their material, and says beforehand what stays.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { levelHigher, levelsBeside } from '../../model/levels';
import { readMaterials } from '../../model/project/materials';
import type { DrawKit } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { outermost } from '../transform/transform-ops';
import { doneText, planMaterial, planMove, skipText, type Keep, type Left, type Outcome } from './relevel';
import { moveToLevel, setMaterial } from './relevel-ops';

type Choices = readonly (readonly [value: string, label: string])[];

/**
 * Gives the two commands, which share one course: picked elements become GUIDs, `ask` shows the
 * dialog with a live forecast from the planner, and on acceptance the operation is committed and
 * its outcome told. `kit` is a function, so the writer and the selection are fetched anew when
 * they are needed.
 */
export function relevelDialogs(app: HalvynContext, kit: () => DrawKit): { move(): Promise<void>; material(): Promise<void> } {
  const { t } = app;
  // An id without a GUID yields an empty array, which `flatMap` drops, so the result can be
  // shorter than `ids`.
  const guidsOf = (ids: readonly number[]) => ids.flatMap((id) => kit().writer().guidOf(id) ?? []);
  // Selection keys are element ids shifted by `kb`; the writer's lookups need the bare ids.
  const picked = () => kit().selectedKeys().map((key) => key - kit().kb);
  const chooser = (choices: Choices, value: string, changed: () => void) => {
    const select = h('select', { class: 'select', onchange: changed }, choices.map(([each, label]) => new Option(label, each)));
    select.value = value;
    return select;
  };
  /// Opens it with a line that tells what would happen, and gives whether to go ahead.
  const ask = async (title: string, go: string, fields: (changed: () => void) => HTMLElement[], plan: () => { would: readonly unknown[]; skipped: readonly Left[] }): Promise<boolean> => {
    const note = h('p', { class: 'muted', 'aria-live': 'polite' });
    const tell = () => {
      const { would, skipped } = plan();
      note.textContent = [t('relevel.would', { n: would.length }), ...(skipped.length ? [t('relevel.skipped', { list: skipText(skipped) })] : [])].join(' ');
    };
    const content = h('div', { class: 'stack' }, ...fields(() => tell()), note);
    // Must come after `fields` has run: the plan reads the selects that `fields` creates and
    // assigns.
    tell();
    // Plans once more on acceptance. If nothing would change, the note goes to the status line as
    // an error and the result is false.
    const accept = () => plan().would.length > 0 || (app.status(note.textContent ?? '', true), false);
    return (await openDialog({ title, size: 'small', content, buttons: [{ id: 'go', label: go }], accept }).closed) === 'go';
  };
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, label), control);
  const say = (kind: string, outcome: Outcome | null, name: string) => outcome && app.status(doneText(kind, outcome, name), false, true);

  return {
    async move() {
      const { S, writer, commit, units } = kit();
      const levels = S.data?.levels ?? [];
      const w = writer();
      const guids = guidsOf(outermost(w, picked()));
      // The storey of the first picked element that has one decides which level is preselected; it
      // stays undefined if none has.
      const [from] = guids.map((guid) => w.storeyOfId(w.productByGuid(guid) ?? 0)).filter((id) => id !== null);
      // `toReversed` makes a new array, so `levels` keeps the order that the fallback to
      // `levels[0]` relies on.
      const choices = levels.toReversed().map(({ guid, name, elevation }) => [guid, `${name} (${lenMark(elevation, units)})`] as const);
      // the next one of the same building
      const next = (from === undefined ? null : (levelHigher(levels, from) ?? levelsBeside(levels, from)[0])) ?? levels[0];
      if (!next || levels.length < 2) return app.status(t('copylv.err.onelevel'), true);
      // Both selects are assigned inside `fields`, which `ask` calls before it first plans, so
      // `spec` must not be called earlier.
      let level!: HTMLSelectElement;
      let keep!: HTMLSelectElement;
      const fields = (changed: () => void) => {
        level = chooser(choices, next.guid, changed);
        keep = chooser([['offset', t('relevel.keep.offset')], ['height', t('relevel.keep.height')]], 'offset', changed);
        return [field(t('relevel.level'), level), field(t('relevel.keep'), keep)];
      };
      const spec = () => ({ guids, level: level.value, keep: keep.value as Keep });
      if (!(await ask(t('edit.move-level'), t('relevel.go'), fields, () => planMove(kit().writer(), spec())))) return;
      // The lookup finds a level because the options were made from this same `levels` array.
      const name = levels.find(({ guid }) => guid === level.value)!.name;
      // The label counts all GUIDs handed over, skipped ones included, while `say` counts what the
      // outcome reports. A null outcome is passed over silently.
      say('move', commit(moveToLevel(spec()), { label: t('model.elements', { n: guids.length }), verb: t('relevel.verb', { name }), select: kit().selectedKeys() }), name);
    },
    async material() {
      const guids = guidsOf(picked());
      const all = readMaterials(kit().writer());
      let select!: HTMLSelectElement;
      const fields = (changed: () => void) => {
        select = chooser(all.map(({ id, name }) => [id, name]), all[0].id, changed);
        return [field(t('relevel.material'), select)];
      };
      const spec = () => ({ guids, material: select.value });
      // The test for an empty list must stand before `ask`, since `fields` reads `all[0].id` and
      // would throw without materials.
      if (!all.length || !(await ask(t('edit.set-material'), t('relevel.matgo'), fields, () => planMaterial(kit().writer(), spec())))) return;
      const result = kit().commit(setMaterial(spec()), { label: t('model.elements', { n: guids.length }), verb: t('model.verb.changed'), select: kit().selectedKeys() });
      say('material', result, result?.material.name ?? '');
    },
  };
}
