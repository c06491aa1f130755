/// What an element takes, in its properties: water for fixtures and equipment, air for terminals.

import type { HalvynContext, SectionContent } from '../../core/state';
import type { Dispose } from '../../../base/dispose';
import { typedNumber } from '../../../base/typed-number';
import type { DrawKit } from '../../plan/draw/kit';
import { drawnSection } from '../../plan/tools/section-ui';
import { builtOf, readEquipment } from '../equipment/equipment';
import { fixtureKind } from '../fixtures/fixtures';
import { markOf, shown, typedIn, type Quantity } from './calc-units';
import { h } from '../../../shell/look/h';
import { ownSet } from '../../write/own-sets';
import { isLuminaire, setPhotometry } from './lighting-in-model';
import { CALC_PSET, readLoads, setLoad, type Loads } from './loads';
import './calc.css';

/// How luminaires shine, from their maker's file.
function lightSection(app: HalvynContext, kit: DrawKit, ids: readonly number[]): SectionContent {
  const { t } = app;
  const w = kit.writer();
  // An element without a set of its own yields nothing here, which the next line reads as having
  // no photometry.
  const sets = ids.map((id) => ownSet(w, id, CALC_PSET));
  // Reduces the selection to its distinct names: an empty string stands for no photometry, and
  // photometry without a name gets a general label. Two luminaires with "a.ies" and one without
  // give two entries, so the row reads as mixed.
  const names = new Set(sets.map((set) => (set?.text('Photometry').trim() ? set.text('PhotoName').trim() || t('mepc.light.file') : '')));
  // Writes the same name and text to the whole selection in one commit; the forget button calls it
  // with two empty strings. The writer knows elements by the file's ids, while the app's ids are
  // those plus kit.kb, hence the sum for names and selection.
  const keep = (name: string, text: string) =>
    kit.commit(setPhotometry(ids.map((id) => w.guidOf(id) ?? ''), name, text), { label: ids.length === 1 ? app.nameOf(kit.kb + ids[0]) : t('model.elements', { n: ids.length }), verb: t('model.verb.changed'), select: ids.map((id) => kit.kb + id) });
  const file = h('input', { type: 'file', accept: '.ies,.ldt', hidden: true, async onchange() {
    const [chosen] = file.files ?? [];
    // Cleared so that choosing the same file again still fires a change event. The chosen File is
    // taken out first, as clearing empties the list.
    file.value = '';
    if (chosen) keep(chosen.name, await chosen.text());
  } });
  const button = (label: string, run: () => void) => h('button', { type: 'button', class: 'button small', onclick: run }, t(label));
  return {
    id: 'light', title: t('mepc.light.title'),
    rows: [{ label: t('mepc.light.photometry'), value: names.size > 1 ? '' : [...names][0] || t('mepc.light.even'), mixed: names.size > 1 }],
    element: h('div', { class: 'calc-actions' }, button('mepc.light.choose', () => file.click()), file, [...names].some(Boolean) ? button('mepc.light.forget', () => keep('', '')) : null),
  };
}

export const loadsSection = (app: HalvynContext, kit: () => DrawKit): Dispose =>
  drawnSection(app, kit, 'mep-loads', (ids): SectionContent[] | null => {
    const [id] = ids;
    if (!ids.size || !kit().ed) return null;
    const w = kit().writer();
    // Luminaires can be edited many at once, but a mixed selection falls through to the loads,
    // which need exactly one element.
    if ([...ids].every((each) => isLuminaire(w, each))) return [lightSection(app, kit(), [...ids])];
    if (ids.size !== 1) return null;
    const fixture = fixtureKind(w, id);
    const eq = fixture ? undefined : readEquipment(w).find((one) => one.id === id);
    if (!fixture && !eq) return null;
    const ports = eq ? builtOf(eq).ports : [];
    // The length is tested because every() is true of an empty list, and a fixture has no ports
    // here.
    const air = ports.length > 0 && ports.every(({ kind }) => kind === 'duct');
    if (air && ports.length > 1) return null;
    const own = readLoads(w, id);
    // Decides the rows below: a gas inlet adds heat input and inlet pressure to the water flow, a
    // gas outlet shows delivery pressure alone, and no gas port leaves the flow.
    const gas = ports.find(({ system }) => system === 'gas')?.direction;
    const { t } = app;
    const row = (label: string, key: keyof Loads, unit: Quantity | null) => ({
      label: t(label),
      value: own[key] === undefined ? '' : String(unit ? shown(unit, own[key]) : own[key]),
      unit: unit ? markOf(unit) : '',
      edit(text: string) {
        const value = unit ? typedIn(unit, text) : typedNumber(text);
        // Written as a negated comparison so that NaN is turned away along with negative numbers;
        // zero passes.
        if (!(value >= 0)) return kit().status(t('mepc.err.number'), true);
        kit().commit(setLoad(w.guidOf(id) ?? '', { [key]: value }), { label: app.nameOf(kit().kb + id), verb: t('model.verb.changed'), select: [kit().kb + id] });
        return undefined;
      },
    });
    return [{ id: 'Orvane_MepCalc', title: t('mepc.loads'), rows: air ? [row('mepc.load.air', 'airflowLps', 'airflow')] : [...(gas === 'out' ? [] : [row('mepc.load.flow', 'flowLps', 'flow')]), ...(gas === 'in' ? [row('mepc.load.gas', 'gasInputKw', 'heat'), row('mepc.load.inlet', 'minInletKpa', 'gaspressure')] : gas ? [row('mepc.load.delivery', 'deliveryKpa', 'gaspressure')] : []), ...(fixture ? [row('mepc.load.units', 'fixtureUnits', null)] : [])] }];
  });
