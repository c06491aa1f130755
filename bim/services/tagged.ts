/// Ducts, pipes and equipment as their tags see them.

import type { ServiceHere } from '../annotation/notes/plan-context';
import type { ModelWriter } from '../write/writer';
import { markOf, withMark } from './calc/calc-units';
import { readLoads } from './calc/loads';
import { builtOf, kindName, readEquipment } from './equipment/equipment';
import { sectionOf } from './runs/run';
import { fmtSlope } from './runs/slope-text';
import { readRuns } from './runs/store';
import { systemLabel } from './runs/systems';

export const taggedServices = (w: ModelWriter, storey: number): ServiceHere[] => [
  ...readRuns(w, storey).flatMap((run): ServiceHere[] => {
    const { id, guid, parts, kind, system, points, slope } = run;
    const section = sectionOf(run);
    // A run without points or without a known section has nothing to place or measure a tag by, so
    // it is left out.
    if (!points.length || !section) return [];
    const [size, name] = [section.label, systemLabel(kind, system)];
    // Heights are dropped from the line, as tags are placed in plan.
    return [{
      id, guid, parts, of: kind, type: `${system} ${size}`, line: points.map(([x, y]) => [x, y]), turn: 0, thick: section.w,
      // Anything other than size or system gets the full text. A slope of zero gives false and is
      // filtered out, so a level duct reads "300×200 Supply air".
      says: (what, units) => (what === 'size' ? size : what === 'sys' ? name : [size, name, slope > 0 && fmtSlope(slope, units)].filter(Boolean).join(' ')),
    }];
  }),
  ...readEquipment(w).flatMap((piece): ServiceHere[] => {
    // Equipment is read for the whole model, unlike runs, so other storeys are dropped here.
    if (piece.storey !== storey) return [];
    const { id, guid, x, y, rot, tag, kind } = piece;
    const { d, back, ports } = builtOf(piece);
    // A name of its own goes before the general name of its kind.
    const type = piece.name || kindName(kind);
    // what stands with its back to a wall is placed by its back
    return [{ id, guid, parts: [], of: 'equipment', type, line: [[x, y]], turn: rot, thick: back ? 2 * d : d, says: (what) => (what === 'type' ? type : what === 'flow' ? flowOf(w, id, ports) : what === 'typeflow' ? `${type} ${flowOf(w, id, ports)}` : tag || type) }];
  }),
];

/// What passes through a piece of equipment, as its properties say it; a dash where nobody said it yet.
function flowOf(w: ModelWriter, id: number, ports: ReturnType<typeof builtOf>['ports']): string {
  // The first value that is set wins, in the order airflow, flow, gas input. Zero counts as not
  // set, so equipment with airflow 0 and a flow shows the flow.
  const { airflowLps, flowLps, gasInputKw } = readLoads(w, id);
  if (airflowLps) return withMark('airflow', airflowLps);
  if (flowLps) return withMark('flow', flowLps);
  if (gasInputKw) return withMark('heat', gasInputKw);
  // One duct port is enough to choose the airflow unit; without any, the flow unit is used.
  return `– ${markOf(ports.some(({ kind }) => kind === 'duct') ? 'airflow' : 'flow')}`;
}
