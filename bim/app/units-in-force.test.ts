/*
 * Opens new buildings in the real engine and checks which display unit readInUnitsOf puts in
 * force.
 */
import { expect, it, vi } from 'vitest';
import { getDisplayUnits } from '../core/units';
import * as engine from '../ifc/engine';
import { newBuilding, stackLevels } from '../write/new-building';
import { readInUnitsOf } from './units-in-force';

it('a building begun in feet and inches is read in them elsewhere, too', async () => {
  vi.stubGlobal('dispatchEvent', () => true);
  const api = new engine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const opened = (shownIn?: string) => {
    const mid = api.OpenModel(new TextEncoder().encode(newBuilding({ name: 'House', levels: stackLevels(2, 3048, String), shownIn })));
    readInUnitsOf({ editor: { W: engine }, ifc: { api, mid } } as never);
    return getDisplayUnits();
  };
  // 'ftin' comes first on purpose of order: the next model, which names no unit, must fall back to
  // 'mm' and not inherit it.
  expect([opened('ftin'), opened(), opened('furlong')]).toEqual(['ftin', 'mm', 'mm']);
});
