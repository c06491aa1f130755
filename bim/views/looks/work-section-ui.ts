/// What the properties panel says of selected elements in a conversion: whether they carry load, and their phase.

import { h } from '../../../shell/look/h';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../../core/state';
import { ModelWriter } from '../../write/writer';
import type { Operation } from '../../write/operation';
import { loadBearingDiffers, readOne, setLoadBearing, setTypeDefault, typeDefaults, typeProp } from './load-bearing';
import { phaseOp, PHASES, readPhase, type Phase } from './phases';

const MANY = 500; // elements of which the first ones speak for all

export function workSection({ t, edit, select }: HalvynContext, { entry, ids }: Picked): SectionContent | null {
  const { editor, ifc, model } = entry;
  const w = new ModelWriter(editor.W, ifc.api, ifc.mid);
  // An id with no known class counts as IfcProject, which the pattern leaves out, so only elements
  // of a known class go on. The names match as beginnings: IfcOpening takes in IfcOpeningElement
  // too.
  const built = ids.filter((id) => !/^Ifc(Annotation|Grid|Space|VirtualElement|Opening|BuildingStorey|Building|Site|Project|Zone|Group)/.test(model.classOf.get(id) ?? 'IfcProject'));
  if (!built.length) return null;
  // Taken from all the built elements, not from the first MANY: an edit in a selection of 800 is
  // passed the GlobalIds of all 800, though only 500 were read for the rows.
  const guids = built.flatMap((id) => w.guidOf(id) ?? []);
  const asked = built.slice(0, MANY);
  // With entry.link set, the rows still show their values but an edit does nothing and returns
  // undefined.
  const change = (operation: Operation<object>, label: string) => (entry.link ? undefined : edit((now) => now.modelChange(operation as Operation, { label: t(label), verb: t('model.verb.changed') })));
  const yesNo = (value: boolean) => t(value ? 'work.yes' : 'work.no');
  const answers = [{ value: 'true', label: t('work.yes') }, { value: 'false', label: t('work.no') }];
  const rows: PropertyRow[] = [];

  const defaults = typeDefaults(w);
  // The defaults are read once and handed to each readOne. Elements for which it gives nothing
  // drop out here, and when none is left both load rows are missing.
  const loads = asked.flatMap((id) => readOne(w, id, defaults) ?? []);
  if (loads.length) {
    const [first] = loads;
    // The type has a row of its own only if all elements read share one type key and one kind; an
    // empty key, for elements without a type, never counts as shared.
    const sameType = !!first.typeKey && loads.every(({ typeKey, kind }) => typeKey === first.typeKey && kind === first.kind);
    const byType = sameType ? defaults.get(typeProp(first.kind, first.typeKey)) : undefined;
    // A value that comes from the type shows as "type" whatever it is, so two elements are mixed
    // if one inherits true and the other states true itself.
    const valueOf = ({ value, source }: typeof first) => (value === null ? '' : source === 'type' ? 'type' : String(value));
    const none = byType === undefined ? { value: '', label: t('work.load.unset') } : { value: 'type', label: t('work.load.bytype', { value: yesNo(byType) }) };
    rows.push({
      label: t('work.load'),
      tip: t('work.load.tip'),
      value: valueOf(first),
      mixed: loads.some((each) => valueOf(each) !== valueOf(first)),
      // a stated value can't be taken back where no type gives another
      choices: valueOf(first) && byType === undefined ? answers : [none, ...answers],
      // Both "type" and the empty choice arrive here as null, which stands for no value of the
      // element's own.
      edit: (to) => change(setLoadBearing(guids, to === 'true' ? true : to === 'false' ? false : null), 'work.load'),
    });
    if (sameType) {
      rows.push({
        label: t('work.load.type'),
        tip: t('work.load.type.tip'),
        value: byType === undefined ? '' : String(byType),
        choices: [{ value: '', label: t('work.load.unset') }, ...answers],
        // The text "false" is truthy, so the outer test sends only the empty choice to null, and
        // "false" still becomes false.
        edit: (to) => change(setTypeDefault(first.kind, first.typeKey, to ? to === 'true' : null), 'work.load'),
      });
    }
  }

  // Never empty, since a selection without built elements has returned before; phases[0] can be
  // relied on below.
  const phases = asked.map((id) => readPhase(w, id) ?? '');
  rows.push({
    label: t('work.phase'),
    tip: t('work.phase.tip'),
    value: phases[0],
    mixed: phases.some((each) => each !== phases[0]),
    choices: [{ value: '', label: t('work.phase.none') }, ...(Object.keys(PHASES) as Phase[]).map((phase) => ({ value: phase, label: t(`work.phase.${phase}`) }))],
    // The empty choice matches no phase and becomes null, by which phaseOp takes the phase off.
    edit: (to) => change(phaseOp(guids, (Object.keys(PHASES) as Phase[]).find((phase) => phase === to) ?? null), 'work.phase'),
  });
  const [first] = loads;
  // Elements that differ are looked for only when the first element's type has a default to differ
  // from.
  const others = first?.typeKey && defaults.has(typeProp(first.kind, first.typeKey)) ? loadBearingDiffers(w).filter(({ kind, typeKey }) => kind === first.kind && typeKey === first.typeKey) : [];
  const element = others.length ? h('button', { type: 'button', class: 'button quiet small', onclick: () => select(others.map(({ id }) => model.keyBase + id)) }, t('work.load.others', { n: others.length })) : undefined;
  // Starts unfolded as soon as one element read has a phase or a load value, be it its own or its
  // type's.
  return { id: 'work', element, title: t('work.title'), rows, folded: !phases.some(Boolean) && loads.every(({ value }) => value === null) };
}
