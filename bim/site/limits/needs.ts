/// What the model takes from the mains: the largest flow of its cold water, and the power of its electrical devices.

import { readDevices } from '../../electrical/devices';
import { calcPipes } from '../../services/calc/checks';
import type { ModelWriter } from '../../write/writer';
import type { Needs } from './supply';

export function modelNeeds(w: ModelWriter): Needs {
  const watts = readDevices(w).reduce((sum, { load }) => sum + load, 0);
  const pipes = calcPipes(w, { system: 'cw', opts: { vmax: 2, availKpa: 300, minKpa: 100 } }); // the flow is the same at any pressure
  const flow = pipes.ok ? Math.max(0, ...pipes.res.segs.map((each) => each.flow || 0)) * 1000 : 0;
  return { ...(flow > 0 && { water: { value: flow, unit: 'L/s' } }), ...(watts > 0 && { power: { value: watts / 1000, unit: 'kW' } }) };
}
