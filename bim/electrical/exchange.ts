/// The model's boards and circuits as an exchange document, for programs that work out more than the panel does, and
/// what such a program changed of them.

import { parseSize, sizeList } from '../../engines/conductors';
import { BIM_FIELDS, clean, diff, type Carried, type Document } from '../../formats/elecx/elecx';
import { op, type OpResult, type Operation } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { phaseText } from './circuit-check';
import { cableRoute, changeCircuits, PHASES, readCircuits, type CircuitChange } from './circuits';
import { isBoard, isLight } from './device-kinds';
import { readDevices } from './devices';

export const TOOL = 'circuits';
/**
 * Each circuit has one cable in the document, and its id is made from the circuit's guid so that
 * changesIn can find the way back by cutting off the suffix.
 */
const cableOf = (circuit: string) => `${circuit}:cable`;

export function circuitsDocument(w: ModelWriter, file = ''): Document {
  const devices = readDevices(w);
  const circuits = readCircuits(w, devices);
  // Only devices that are on a circuit are sent as loads.
  const used = new Set(circuits.flatMap((circuit) => circuit.devices));
  return clean({
    origin: { app: 'halvyn', tool: TOOL, file, at: new Date().toISOString() },
    panels: devices.filter(({ kind }) => isBoard(kind)).map(({ guid, name, tag }) => ({ id: guid, name, tag })),
    circuits: circuits.map(({ guid, panel, number, name, poles, volts, rating, devices: own, phase }) => ({
      id: guid, panel, number, name, poles, volts, phase: phaseText({ poles, phase }), device: { kind: 'mcb', ratingA: rating }, loads: own, cable: cableOf(guid),
    })),
    cables: circuits.map((circuit) => ({ id: cableOf(circuit.guid), material: circuit.material, sizeMm2: parseSize(circuit.size)?.mm2 ?? null, lengthM: cableRoute(w, circuit, devices).lengthM })),
    loads: devices.filter(({ guid }) => used.has(guid)).map(({ guid, name, tag, kind, load }) => ({ id: guid, name: name || tag, kind: isLight(kind) ? 'light' : kind.startsWith('socket') ? 'socket' : 'general', watts: load })),
  });
}

/// What can come back. Which devices are on a circuit is decided in the plan.
const TAKEN: Carried = { circuits: ['number', 'name', 'poles', 'phase', 'device.ratingA'], cables: BIM_FIELDS.cables };

/**
 * Sizes are matched within 0.01 mm², because an area that has been through another program needn't
 * be equal to the last digit. Metric sizes are tried first, and an area in neither list is named
 * by its bare number.
 */
const sizeName = (mm2: number): string => [...sizeList('metric'), ...sizeList('awg')].find((size) => Math.abs(size.mm2 - mm2) < 0.01)?.label ?? String(mm2);

/// The changes of each circuit that the document names otherwise.
export function changesIn(w: ModelWriter, doc: Document): Map<string, CircuitChange> {
  const found = new Map<string, CircuitChange>();
  for (const { kind, id, change, fields } of diff(circuitsDocument(w), doc, TAKEN)) {
    // Entries that were added or removed are passed over, so a document can't create or delete
    // circuits.
    if (change !== 'changed') continue;
    const guid = kind === 'cables' ? id.replace(/:cable$/, '') : id;
    // A circuit and its cable are separate entries in the diff. Both end up under the circuit's
    // guid, so a new rating and a new length make one change.
    const next = found.get(guid) ?? {};
    for (const { field, to } of fields) {
      // Zero, negative and non-numeric values become null, and the numeric fields below then leave
      // the model's value alone.
      const number = typeof to === 'number' && to > 0 ? to : null;
      if (field === 'name' || field === 'number') next[field] = String(to ?? '');
      else if (field === 'material') next.material = String(to);
      else if (field === 'phase') next.phase = PHASES['ABC'.indexOf(String(to)[0])];
      else if (field === 'poles' && number) next.poles = Math.min(3, number);
      else if (field === 'device.ratingA' && number) next.rating = number;
      else if (field === 'sizeMm2' && number) next.size = sizeName(number);
      else if (field === 'lengthM' && number) next.lengthM = number;
    }
    // A phase that doesn't begin with A, B or C gives undefined. A circuit with nothing else to
    // change is left out, so the map's size is the number that circuitExchange reports.
    if (Object.values(next).some((value) => value !== undefined)) found.set(guid, next);
  }
  return found;
}

/**
 * The differences are worked out inside the operation, against the model as it is when the
 * operation runs.
 */
export const takeDocument = (doc: Document): Operation<OpResult> => op((w) => changeCircuits(w, changesIn(w, doc)));
