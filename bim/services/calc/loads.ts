/// What a person says an element takes: kept in a set of its own on it, and used by the checks in place of usual values.

import { refuse } from '../../../base/refusal';
import type { Row } from '../../write/line-writer';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';

export const CALC_PSET = 'Orvane_MepCalc';

const ROWS = { flowLps: 'FlowLps', fixtureUnits: 'FixtureUnits', airflowLps: 'AirflowLps', gasInputKw: 'GasInputKw', minInletKpa: 'MinInletKpa', deliveryKpa: 'DeliveryKpa' } as const;

export type Loads = Partial<Record<keyof typeof ROWS, number>>;

export function readLoads(w: ModelWriter, id: number): Loads {
  const set = ownSet(w, id, CALC_PSET);
  if (!set) return {};
  return Object.fromEntries(Object.entries(ROWS).flatMap(([key, name]) => (set.has(name) ? [[key, set.number(name, 0)]] : [])));
}

export const setLoad = (guid: string, loads: Loads) =>
  op((w) => {
    const id = w.productByGuid(guid) ?? refuse('model.err.gone');
    const rows = Object.entries(loads).map(([key, value]): Row => [ROWS[key as keyof typeof ROWS], 'IFCREAL', value > 0 && Number.isFinite(value) ? value : 0]);
    if (rows.length) w.upsertPset(id, CALC_PSET, rows);
    return { id, ids: [id] };
  });
