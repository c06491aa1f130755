/// Gas pipes by the pressure in them: each part of a run gets the colour of its zone, which changes at regulators.

import { project, type GasResult } from '../../../engines/flow';
import { mepLayout, planLayout, type Part } from '../runs/layout';
import { runVertices } from '../runs/run';
import { readRuns } from '../runs/store';
import type { ModelWriter } from '../../write/writer';
import type { Network } from './network-in-model';

/// The colours of Okabe and Ito, which people tell apart however they see colours.
export const ZONE_COLORS = ['#E69F00', '#56B4E9', '#009E73', '#CC79A7', '#D55E00', '#0072B2', '#F0E442'] as const;
export const zoneColor = (zone: number): string => ZONE_COLORS[zone % ZONE_COLORS.length];

const middle = (part: Part) => {
  if (part.kind === 'tee') return part.at;
  const [a, b] = part.kind === 'bend' ? [part.p0, part.p1] : [part.a, part.b];
  return [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2, (a[2] + b[2]) / 2] as const;
};

/// The zone at a place along a run, or null where no gas comes.
export function gasZoneAt({ segs }: GasResult, { pieces }: Network, run: string, s: number): number | null {
  for (const { id, stretches } of segs) {
    const piece = pieces.find((each) => each.id === id);
    if (piece?.run.run.guid !== run) continue;
    const at = s - piece.from;
    const found = stretches.find(({ from, to }) => at >= from - 0.5 && at <= to + 0.5);
    if (found) return found.zone;
  }
  return null;
}

/// Colours by the line numbers of the parts.
export function zoneColours(w: ModelWriter, result: GasResult, network: Network): Map<number, string> {
  const colours = new Map<number, string>();
  for (const storey of new Set(network.runs.map(({ run }) => run.storey))) {
    const runs = readRuns(w, storey);
    let layouts: ReturnType<typeof planLayout>;
    try {
      layouts = planLayout(runs);
    } catch {
      const plain = mepLayout(runs);
      layouts = plain.error === undefined ? plain.runs : new Map();
    }
    for (const run of runs) {
      if (run.kind !== 'pipe' || run.system !== 'gas') continue;
      const verts = runVertices(run);
      layouts.get(run.guid)?.parts.forEach((part, i) => {
        const zone = gasZoneAt(result, network, run.guid, project(verts, middle(part)).s);
        if (zone !== null && run.parts[i] !== undefined) colours.set(run.parts[i], zoneColor(zone));
      });
    }
  }
  return colours;
}
