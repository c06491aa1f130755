/// What an element takes, in its properties: water for fixtures and equipment, air for terminals.

import type { HalvynContext, SectionContent } from '../../core/state';
import type { Dispose } from '../../../base/dispose';
import { typedNumber } from '../../../base/typed-number';
import type { DrawKit } from '../../plan/draw/kit';
import { drawnSection } from '../../plan/tools/section-ui';
import { builtOf, readEquipment } from '../equipment/equipment';
import { fixtureKind } from '../fixtures/fixtures';
import { markOf, shown, typedIn, type Quantity } from './calc-units';
import { readLoads, setLoad, type Loads } from './loads';

export const loadsSection = (app: HalvynContext, kit: () => DrawKit): Dispose =>
  drawnSection(app, kit, 'mep-loads', (ids): SectionContent[] | null => {
    const [id] = ids;
    if (ids.size !== 1 || !kit().ed) return null;
    const w = kit().writer();
    const fixture = fixtureKind(w, id);
    const eq = fixture ? undefined : readEquipment(w).find((one) => one.id === id);
    if (!fixture && !eq) return null;
    const ports = eq ? builtOf(eq).ports : [];
    const air = ports.length > 0 && ports.every(({ kind }) => kind === 'duct');
    if (air && ports.length > 1) return null;
    const own = readLoads(w, id);
    const gas = ports.find(({ system }) => system === 'gas')?.direction;
    const { t } = app;
    const row = (label: string, key: keyof Loads, unit: Quantity | null) => ({
      label: t(label),
      value: own[key] === undefined ? '' : String(unit ? shown(unit, own[key]) : own[key]),
      unit: unit ? markOf(unit) : '',
      edit(text: string) {
        const value = unit ? typedIn(unit, text) : typedNumber(text);
        if (!(value >= 0)) return kit().status(t('mepc.err.number'), true);
        kit().commit(setLoad(w.guidOf(id) ?? '', { [key]: value }), { label: app.nameOf(kit().kb + id), verb: t('model.verb.changed'), select: [kit().kb + id] });
        return undefined;
      },
    });
    return [{ id: 'Orvane_MepCalc', title: t('mepc.loads'), rows: air ? [row('mepc.load.air', 'airflowLps', 'airflow')] : [...(gas === 'out' ? [] : [row('mepc.load.flow', 'flowLps', 'flow')]), ...(gas === 'in' ? [row('mepc.load.gas', 'gasInputKw', 'heat'), row('mepc.load.inlet', 'minInletKpa', 'gaspressure')] : gas ? [row('mepc.load.delivery', 'deliveryKpa', 'gaspressure')] : []), ...(fixture ? [row('mepc.load.units', 'fixtureUnits', null)] : [])] }];
  });
