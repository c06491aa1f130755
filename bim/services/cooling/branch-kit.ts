/// Branch kits of refrigerant lines: where a line to several indoor units parts. Each line has a kit of its own, with
/// ends in the tubes that its loads need.

import { ACR_SIZES } from '../../../engines/flow';
import type { Vector } from '../../../base/plane-frame';
import { pipeRow } from '../runs/run';
import { box, cyl, rect, type EquipmentPort } from '../equipment/built';
import { addKinds, fits, num, str, type Values } from '../equipment/kinds';
import { tubesFor } from './line-sets';

const TUBES = ['auto', ...ACR_SIZES];
export const KIT_LENGTH = 300; // mm
export const KIT_OFFSET = 60; // from the trunk to the branch's end

/**
 * A size given by hand wins; "auto" takes the tube for the load in kW, from the liquid or the gas
 * side of the line set.
 */
const tubeOf = (values: Values, key: 'insize' | 'asize' | 'bsize', kw: number): string => {
  const given = str(values, key);
  return given === 'auto' ? tubesFor(kw)[values.line === 'liquid' ? 'liquid' : 'gas'] : given;
};

// Runs when the module is imported, so the kind is there only after that.
addKinds({
  refnet: {
    fields: [
      ['line', ['liquid', 'gasline'], 'liquid'], ['loada', 'kw', 7.1], ['loadb', 'kw', 3.6], ['insize', TUBES, 'auto'], ['asize', TUBES, 'auto'], ['bsize', TUBES, 'auto'],
      ['length', 'len', KIT_LENGTH], ['offset', 'len', KIT_OFFSET], ['flow', ['level', 'rising', 'falling'], 'level'], ['branch', ['left', 'right', 'over', 'under'], 'left'],
    ],
    cls: ['IFCPIPEFITTING', 'IFCPIPEFITTINGTYPE', 'JUNCTION', 'IFCFLOWFITTING', 'IFCPIPEFITTINGTYPE', 'JUNCTION'],
    build(values) {
      const [a, b, L, off] = ['loada', 'loadb', 'length', 'offset'].map((key) => num(values, key));
      // Limits in mm: the body takes up half the length, and the branch has to come out beside it.
      fits(L >= 150 && off >= 30);
      const liquid = values.line === 'liquid';
      // along the line, and towards the branch
      const along: Vector = values.flow === 'level' ? [1, 0, 0] : [0, 0, values.flow === 'rising' ? 1 : -1];
      // A rising or falling kit ignores the chosen branch side and uses left, since over or under
      // would lie along its own trunk.
      const side = (({ left: [0, 1, 0], right: [0, -1, 0], over: [0, 0, 1], under: [0, 0, -1] }) as Record<string, Vector>)[values.flow === 'level' ? str(values, 'branch') : 'left'];
      const at = (v: Vector, by: number): Vector => [v[0] * by, v[1] * by, v[2] * by];
      const port = (name: string, key: 'insize' | 'asize' | 'bsize', kw: number, axis: Vector, far: number): EquipmentPort => {
        const tube = tubeOf(values, key, kw);
        // liquid goes out to the units, gas comes back from them
        return { name, kind: 'pipe', system: liquid ? 'refl' : 'refg', direction: (name === 'inlet') === liquid ? 'in' : 'out', shape: 'round', size: (pipeRow('acr', 'ACR', tube)?.od ?? 0) * 25.4, nominal: tube, at: at(axis, far), axis };
      };
      // The inlet carries both loads, 7.1 + 3.6 = 10.7 kW at the starting values, and the other
      // two their own. Axes point out of the kit, so the inlet's is turned against the line. With
      // a length of 300 the trunk's ports lie 150 from the middle.
      const ports = [port('inlet', 'insize', a + b, at(along, -1), L / 2), port('outlet', 'asize', a, along, L / 2), port('branch', 'bsize', b, side, off)];
      const [r, rb] = [ports[0].size / 2, ports[2].size / 2];
      // At least 20 mm, so that thin tubes still get a visible body: a radius of 8 would give only
      // 11.2.
      const body = Math.max(20, 1.4 * r);
      // Half the body's size on an axis: a quarter of the length along the trunk, 75 for 300, and
      // the plain body size across it.
      const half = (axis: 0 | 1 | 2) => Math.max(body, Math.abs(along[axis]) * (L / 4));
      // Reach above the middle, as low is below it. A level kit with its branch over and an offset
      // of 60 gets 60 above and 20 below for a body of 20, so it is 80 high and starts at -20.
      const high = values.flow === 'level' ? Math.max(body, values.branch === 'over' ? off : 0) : L / 2;
      const low = values.flow === 'level' ? Math.max(body, values.branch === 'under' ? off : 0) : L / 2;
      return {
        w: values.flow === 'level' ? L : 2 * body, d: off + body, h: high + low, z0: -low,
        solids: [cyl(at(along, -L / 2), at(along, L / 2), r), cyl([0, 0, 0], at(side, off), rb), box(-half(0), -half(1), -half(2), half(0), half(1), half(2))],
        plan: [rect(-half(0), -half(1), half(0), half(1))],
        ports,
      };
    },
  },
});
