/// Circuits: groups of devices that a board feeds through a breaker and a cable. Those of other programs are neither
/// read nor changed.

import { sizeLabel, type Metal } from '../../engines/conductors';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { isMetric } from '../core/units';
import { apply } from '../ifc/geometry/math';
import { steps } from '../model/following';
import { portsOfParts } from '../services/runs/ports';
import { addElement, predefinedType, rename } from '../write/elements';
import { op, type OpResult, type Operation } from '../write/operation';
import { fieldRows, identifier, inUse, label, ownSet, readFields, real, type ValuesOf } from '../write/own-sets';
import { quantity } from '../write/quantities';
import type { ModelWriter } from '../write/writer';
import { isBoard, voltsOf } from './device-kinds';
import { atRemoval, ELEC_PSET, placeDeviceIn, readDevices, type Device, type DeviceSpec } from './devices';
import { readMakeups, writeMakeups, cleanMakeup, type Makeup } from './elec-settings';
import { cmpTag } from './schedules';

/**
 * The set that marks a group as a circuit of this module. Its name is stored in files, so circuits
 * saved under another name would no longer be found.
 */
export const CIRCUIT_PSET = 'Orvane_Circuit';
/**
 * Marks the system of a board and holds the board's GlobalId, by which panelSystem finds it again.
 */
export const PANEL_SYS_PSET = 'Orvane_PanelSystem';

/**
 * The order counts: a circuit of several poles takes its first phase and the ones after it, and L3
 * is followed by L1.
 */
export const PHASES = ['L1', 'L2', 'L3'] as const;
export type Phase = (typeof PHASES)[number];

/**
 * One table for reading and writing, and the source of the Circuit type as well. A property's name
 * is what stands in the file, so renaming one loses the stored values. Board, breaker and cable
 * are held by GlobalId.
 */
const FIELDS = {
  number: label('Number'),
  panel: identifier('Panel'), // GlobalId of the board
  poles: { ...real('Poles', 1), type: 'IFCINTEGER' },
  phase: label('Phase'), // the first one that it takes
  volts: real('Volts', 0),
  rating: real('BreakerRating', 0), // A
  material: label('Material'),
  size: label('Size'),
  lengthM: real('LengthM', 0), // as typed; 0 when it is measured between the devices
  makeup: label('Makeup'),
  breaker: identifier('Breaker'),
  cable: identifier('Cable'),
};

/**
 * The stored fields together with what is read from the group itself. phases follows from poles
 * and is not stored: three poles make 3, one or two make 1. Whoever changes poles has to set it
 * again.
 */
export interface Circuit extends Omit<ValuesOf<typeof FIELDS>, 'material' | 'phase'> {
  id: number;
  guid: string;
  name: string;
  devices: string[]; // GlobalIds
  phases: 1 | 3;
  phase: Phase;
  material: Metal;
}

/**
 * IFC4 has its own class for a distribution circuit and IFC2X3 an older one. Asking the schema
 * decides, so the same call serves reading and writing.
 */
const groupClass = (w: ModelWriter) => (w.file.schema.entity('IFCDISTRIBUTIONCIRCUIT') ? 'IFCDISTRIBUTIONCIRCUIT' : 'IFCELECTRICALCIRCUIT');

/// What is assigned to each group, in the file's order.
export function members(w: ModelWriter): Map<number, number[]> {
  const found = new Map<number, number[]>();
  // Sorted by line id, so the order of a group's members does not depend on the order of the
  // index.
  for (const relation of [...w.index.ofType('IFCRELASSIGNSTOGROUP')].sort((a, b) => a - b)) {
    const group = w.read.r(relation, 'RelatingGroup');
    // A group may have several relations; their members are strung together. A relation that names
    // no group is passed over.
    if (group !== undefined) found.set(group, [...(found.get(group) ?? []), ...w.read.refs(w.read.a(relation, 'RelatedObjects'))]);
  }
  return found;
}

/**
 * Callers that have read the devices already pass them in. The list should be current, because a
 * member that is missing from it is left out of the circuit.
 */
export function readCircuits(w: ModelWriter, devices: readonly Device[] = readDevices(w)): Circuit[] {
  if (!inUse(w, CIRCUIT_PSET)) return [];
  const guids = new Map(devices.map(({ id, guid }) => [id, guid]));
  const own = members(w);
  return w.index.ofType(groupClass(w)).flatMap((id): Circuit[] => {
    const set = ownSet(w, id, CIRCUIT_PSET);
    // A group without the set belongs to another program and is skipped.
    if (!set) return [];
    const { material, phase, ...fields } = readFields(set, FIELDS);
    // Stored text is brought into range here: an unknown phase counts as L1, and a material other
    // than 'al' as copper. Later code can rely on both.
    return [{
      ...fields,
      id,
      guid: w.guidOf(id) ?? '',
      name: w.read.str(w.read.a(id, 'Name')) ?? '',
      devices: (own.get(id) ?? []).flatMap((each) => guids.get(each) ?? []),
      phases: fields.poles === 3 ? 3 : 1,
      phase: PHASES.find((each) => each === phase) ?? 'L1',
      material: material === 'al' ? 'al' : 'cu',
    }];
  });
}

// What a new circuit begins with

/// Breakers as they are made, with the conductor that usually stands behind them. Starting values, no code check.
const METRIC = [[10, '1.5'], [16, '2.5'], [20, '2.5'], [25, '4'], [32, '6'], [40, '10'], [50, '16'], [63, '16'], [80, '25'], [100, '35'], [125, '50']] as const;
/**
 * Both lists rise by rating, and usualBreaker depends on that, as it takes the first entry that is
 * large enough. Their first entry is the one passed over for sockets.
 */
const IMPERIAL = [[15, '14 AWG'], [20, '12 AWG'], [30, '10 AWG'], [40, '8 AWG'], [50, '6 AWG'], [60, '4 AWG'], [80, '3 AWG'], [100, '1 AWG'], [125, '1/0 AWG']] as const;

/**
 * The highest voltage that a device on the circuit wants, but no less than the number of poles
 * calls for. A one-pole circuit without devices comes to 0 and falls back to the voltage of a
 * socket.
 */
export function defaultVolts({ devices, poles }: Pick<Circuit, 'devices' | 'poles'>, all: readonly Device[], units: string): number {
  const wanted = new Set(devices);
  const least = poles === 3 ? voltsOf('socket.3ph', units) : poles === 2 ? voltsOf('cooker', units) : 0;
  return Math.max(least, ...all.filter(({ guid }) => wanted.has(guid)).map(({ kind }) => voltsOf(kind, units))) || voltsOf('socket', units);
}

/// The current of a load; three phases share it.
export const ampsOf = (watts: number, { volts, phases }: Pick<Circuit, 'volts' | 'phases'>, pf = 1): number => (volts > 0 ? watts / (volts * pf * (phases === 3 ? Math.sqrt(3) : 1)) : 0);

export function usualBreaker(amps: number, sockets: boolean, units: string): { rating: number; size: string } {
  const list: readonly (readonly [number, string])[] = isMetric(units) ? METRIC : IMPERIAL;
  // For 15.9 A the metric list gives 16 A with '2.5'. Sockets skip the first entry, so even 1.7 A
  // gets 16 A. Beyond the list the last entry is returned: 140 A yields 125 A with '50'.
  const [rating, size] = list.find(([rated], i) => rated >= amps && (!sockets || i > 0)) ?? list.at(-1)!;
  return { rating, size };
}

// Writing

interface Options {
  /**
   * Picks the voltages and the breaker list for a new circuit. The operations take 'mm' when it is
   * left out.
   */
  units?: string;
}

/**
 * Raw input of a change. A field that is left out stays as it is, while an empty makeup takes the
 * makeup off. Values pass through cleanChange before they reach a circuit.
 */
export interface CircuitChange {
  name?: string;
  number?: string;
  poles?: number;
  phase?: string;
  volts?: number;
  rating?: number;
  material?: string;
  size?: string;
  lengthM?: number;
  makeup?: string;
}

/**
 * Checks a change and returns just the fields that it sets, so the result can be spread over an
 * existing circuit without wiping the others. It writes nothing; a refusal here leaves the model
 * alone.
 */
function cleanChange(w: ModelWriter, change: CircuitChange): Partial<Circuit> {
  // Limits are inclusive. Not-a-number fails both comparisons and is refused, while undefined
  // passes as "not given".
  const within = (value: number | undefined, least: number, most: number) => (value === undefined || (value >= least && value <= most) ? value : refuse('elc.err.setting', { least, most }));
  const next: Partial<Circuit> = {};
  const [poles, volts, rating, lengthM] = [within(change.poles, 1, 3), within(change.volts, 1, 100_000), within(change.rating, 0.1, 10_000), within(change.lengthM, 0, 100_000)];
  if (poles !== undefined) next.poles = Math.round(poles);
  if (volts !== undefined) next.volts = volts;
  if (rating !== undefined) next.rating = rating;
  if (lengthM !== undefined) next.lengthM = lengthM;
  // A blank name is ignored and the old one stays. A blank number is passed on as empty text, for
  // makeCircuit and changeCircuitIn to refuse.
  if (change.name?.trim()) next.name = change.name.trim().slice(0, 80);
  if (change.number !== undefined) next.number = change.number.trim().slice(0, 20);
  // An unknown phase becomes L1 without complaint, unlike an unknown material or size, which is
  // refused.
  if (change.phase !== undefined) next.phase = PHASES.find((each) => each === change.phase) ?? 'L1';
  if (change.material !== undefined) next.material = change.material === 'cu' || change.material === 'al' ? change.material : refuse('elc.err.material');
  if (change.size !== undefined) next.size = sizeLabel(change.size) ?? refuse('elc.err.size', { size: change.size });
  // a conductor that was chosen by itself is no longer the makeup's
  if (next.size || next.material) next.makeup = '';
  // Comes after the size and material on purpose: when a change brings both a size and a makeup,
  // the makeup's conductor wins and its name is kept.
  if (change.makeup !== undefined) {
    // Two kinds of nothing: null means that the makeup is to be taken off, undefined that the name
    // was not found, which is refused.
    const makeup = change.makeup ? readMakeups(w).find(({ name }) => name === change.makeup) : null;
    if (makeup === undefined) refuse('elc.err.mk.gone', { name: change.makeup });
    next.makeup = makeup?.name ?? '';
    // The conductor is copied into the circuit. A later change of the makeup therefore has to be
    // carried over, as setMakeups does.
    if (makeup) Object.assign(next, { size: makeup.phase.size, material: makeup.phase.material });
  }
  return next;
}

/**
 * The longer text that names board and circuit together. Without a board its tag is left empty.
 */
const longName = (board: Device | undefined, number: string): string => t('elc.ifc.circuit', { tag: board?.tag ?? '', number });

/**
 * Writes the whole set from the circuit, so it needs a complete one and not just the changed
 * fields.
 */
const writeRows = (w: ModelWriter, circuit: Circuit): void => void w.upsertPset(circuit.id, CIRCUIT_PSET, fieldRows(w, FIELDS, circuit));

/**
 * A device carries its circuit's number as a label besides being a member of the group. Code that
 * changes one has to change the other, or readDevices and readCircuits would disagree.
 */
const setLabel = (w: ModelWriter, id: number, circuit: string): void => void w.upsertPset(id, ELEC_PSET, [['Circuit', 'IFCLABEL', circuit]]);

function port(w: ModelWriter, owner: number, name: string, flow: 'SOURCE' | 'SINK'): number {
  const id = w.makeNamed('IFCDISTRIBUTIONPORT', {
    GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name), FlowDirection: w.E(flow),
    ...(w.v4 && { PredefinedType: w.E('CABLE'), SystemType: w.E('ELECTRICAL') }),
  });
  // In IFC4 a port is nested in its element; IFC2X3 ties the two with a relation made for ports.
  if (w.v4) w.makeNamed('IFCRELNESTS', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingObject: w.H(owner), RelatedObjects: [w.H(id)] });
  else w.makeNamed('IFCRELCONNECTSPORTTOELEMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingPort: w.H(id), RelatedElement: w.H(owner) });
  return id;
}

/// The system that a board feeds, made the first time that it is asked for.
export function panelSystem(w: ModelWriter, panel: Device): number {
  const className = w.v4 ? 'IFCDISTRIBUTIONSYSTEM' : 'IFCSYSTEM';
  // Found by the board's GlobalId in the set and not by name, so a renamed board or system still
  // matches.
  const known = inUse(w, PANEL_SYS_PSET) ? w.index.ofType(className).find((id) => ownSet(w, id, PANEL_SYS_PSET)?.text('Panel') === panel.guid) : undefined;
  if (known !== undefined) return known;
  const id = w.makeNamed(className, {
    GlobalId: w.gid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(t('elc.ifc.panelsystem', { tag: panel.tag })),
    ...(w.v4 ? { PredefinedType: predefinedType(w, className, 'ELECTRICAL') } : { ObjectType: w.L('ELECTRICAL') }),
  });
  w.upsertPset(id, PANEL_SYS_PSET, [['Panel', 'IFCIDENTIFIER', panel.guid]]);
  const [building] = w.index.ofType('IFCBUILDING');
  // The first building in the index is taken to be served. A model without one gets the system
  // alone.
  if (building !== undefined) w.makeNamed('IFCRELSERVICESBUILDINGS', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingSystem: w.H(id), RelatedBuildings: [w.H(building)] });
  // The board itself becomes a member of its system.
  w.joinRelation('IFCRELASSIGNSTOGROUP', 'RelatedObjects', panel.id, 'RelatingGroup', id);
  return id;
}

const CABLE_QTO = 'Qto_CableSegmentBaseQuantities';

/// Brings a circuit's breaker and cable up to date, and makes them where they are missing.
function writeParts(w: ModelWriter, circuit: Circuit, devices: readonly Device[]): Circuit {
  // Without its board a circuit has no place for new parts and no start for its cable, so it is
  // returned unchanged.
  const board = devices.find(({ guid }) => guid === circuit.panel);
  if (!board) return circuit;
  const breakerName = t('elc.ifc.breaker', { number: circuit.number, amps: circuit.rating });
  const cableName = t('elc.ifc.cable', { number: circuit.number });
  // Parts are looked up by the GlobalIds in the set. A new circuit has empty ones, which leads to
  // null and so to the making of both parts below.
  let [breaker, cable] = [circuit.breaker, circuit.cable].map((guid) => w.productByGuid(guid));
  let next = circuit;
  if (breaker === null || cable === null) {
    // Both parts are placed where the board stands, on its storey and at its height.
    const make = (className: string, old: string, predefined: string, name: string) =>
      addElement(w, { className: w.v4 ? className : old, storey: board.storey, name, predefined, at: board.at, z: board.height });
    const made = [make('IFCPROTECTIVEDEVICE', 'IFCFLOWCONTROLLER', 'CIRCUITBREAKER', breakerName), make('IFCCABLESEGMENT', 'IFCFLOWSEGMENT', 'CABLESEGMENT', cableName)];
    [breaker, cable] = made.map(({ id }) => id);
    port(w, breaker!, 'In', 'SINK');
    const out = port(w, breaker!, 'Out', 'SOURCE');
    const into = port(w, cable!, 'In', 'SINK');
    port(w, cable!, 'Out', 'SOURCE');
    // Joins the breaker's outlet to the cable's inlet, which lets the connection be followed from
    // port to port. The breaker's inlet and the cable's far end stay open.
    w.makeNamed('IFCRELCONNECTSPORTS', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingPort: w.H(out), RelatedPort: w.H(into) });
    // The GlobalIds are known just now, after the parts were made, so the set is written a second
    // time. Without that, the next call would find no parts and make another pair.
    next = { ...circuit, breaker: made[0].guid, cable: made[1].guid };
    writeRows(w, next);
  }
  // The breaker's name holds the number and the rating and the cable's name the number, so both
  // may be out of date after a change. A name that still fits is not written again.
  for (const [id, name] of [[breaker!, breakerName], [cable!, cableName]] as const) if (w.read.str(w.read.a(id, 'Name')) !== name) rename(w, id, name);
  // The standard property set repeats rating, voltage and poles for programs that don't know the
  // circuit's own set. The circuit's set is the one that is read back here.
  w.upsertPset(breaker!, 'Pset_ElectricalDeviceCommon', [
    ['RatedCurrent', 'IFCELECTRICCURRENTMEASURE', circuit.rating],
    ['RatedVoltage', 'IFCELECTRICVOLTAGEMEASURE', circuit.volts],
    ['NumberOfPoles', 'IFCINTEGER', circuit.poles],
  ]);
  // Routes are in metres and the quantity is handed over in millimetres, so 6 m goes in as 6000.
  w.upsertQto(cable!, CABLE_QTO, [['Length', 'length', cableRoute(w, circuit, devices).lengthM * 1000]]);
  return next;
}

// The way of a cable

export interface CableRoute {
  lengthM: number;
  typed: boolean;
  /**
   * Where current leaves the cable: atM is the way from the board up to that point, and amps what
   * is taken there. A typed length has a single tap without a guid.
   */
  taps: { guid?: string; atM: number; amps: number }[];
}

type Point3 = [number, number, number];

/// From the board to the nearest device, from there to the next one, along and up the walls.
export function cableRoute(w: ModelWriter, circuit: Pick<Circuit, 'lengthM' | 'panel' | 'devices'>, devices: readonly Device[], { amps = () => 0 }: { amps?: (device: Device) => number } = {}): CableRoute {
  const wanted = new Set(circuit.devices);
  const own = devices.filter(({ guid }) => wanted.has(guid));
  // With a typed length the places of the devices don't matter. The whole load is put at the far
  // end: 25 m and four devices of 2 A give one tap of 8 A at 25 m.
  if (circuit.lengthM > 0) return { lengthM: circuit.lengthM, typed: true, taps: [{ atM: circuit.lengthM, amps: own.reduce((sum, device) => sum + amps(device), 0) }] };
  const board = devices.find(({ guid }) => guid === circuit.panel);
  // Without a board or without devices there is no way to measure, and the length is 0.
  if (!board || !own.length) return { lengthM: 0, typed: false, taps: [] };
  // The placement of a storey is looked up once and kept for the other devices on it.
  const worlds = new Map<number, ReturnType<ModelWriter['storeyWorld']>>();
  // Heights are given from the storey, so points are brought into world coordinates. Otherwise a
  // board and a device on different storeys could not be compared.
  const pointOf = ({ storey, at: [x, y], height }: Device): Point3 => {
    if (!worlds.has(storey)) worlds.set(storey, w.storeyWorld(storey));
    return apply(worlds.get(storey)!, x, y, height) as Point3;
  };
  // Follows the order of the circuit's own list, which settles the choice between devices that are
  // equally near. A GlobalId without a device drops out.
  const left = circuit.devices.flatMap((guid) => own.filter((device) => device.guid === guid)).map((device) => ({ device, p: pointOf(device) }));
  const taps: CableRoute['taps'] = [];
  let [here, long] = [pointOf(board), 0];
  while (left.length) {
    // Goes to the nearest device that is left, and from there on. With the board at 0 and devices
    // at 4000 and 2000, the first round picks 2000 and the second 4000: taps at 2 m and 4 m,
    // length 4 m. The first of equal distances wins.
    const far = left.map(({ p }) => runLength(here, p));
    const next = far.indexOf(Math.min(...far));
    long += far[next];
    const [{ device, p }] = left.splice(next, 1);
    here = p;
    taps.push({ guid: device.guid, atM: long / 1000, amps: amps(device) });
  }
  return { lengthM: long / 1000, typed: false, taps };
}

/**
 * Adds the differences along the three axes instead of taking the straight line: 3000 across, 2000
 * deep and 200 up make 5200.
 */
const runLength = (a: Point3, b: Point3): number => a.reduce((sum, value, axis) => sum + Math.abs(value - b[axis]), 0);

// Operations

function makeCircuit(w: ModelWriter, spec: CircuitChange & { panel: string; devices?: readonly string[]; guid?: string }, units: string): Circuit {
  // Makes the group, puts the devices on it and gives it breaker and cable. The board, the
  // devices, the values and the number are checked before the first line is written, so a refusal
  // there leaves nothing half made.
  const devices = readDevices(w);
  const panel = devices.find(({ guid, kind }) => guid === spec.panel && isBoard(kind)) ?? refuse('elc.err.panel');
  const others = readCircuits(w, devices).filter((each) => each.panel === panel.guid);
  // A GlobalId that is unknown or belongs to a board refuses the whole call instead of being
  // skipped.
  const own = (spec.devices ?? []).map((guid) => devices.find((device) => device.guid === guid && !isBoard(device.kind)) ?? refuse('elc.err.device'));
  const given = cleanChange(w, spec);
  const number = given.number ?? freeNumber(others);
  // Numbers are unique within a board; another board may use the same one. An empty number that
  // was given ends up here too.
  if (!number || others.some((each) => each.number === number)) refuse('elc.err.number', { number });
  // One three-phase socket is enough to make the circuit three-pole, unless the poles were given.
  const poles = given.poles ?? (own.some(({ kind }) => kind === 'socket.3ph') ? 3 : 1);
  const volts = given.volts ?? defaultVolts({ devices: own.map(({ guid }) => guid), poles }, devices, units);
  const amps = ampsOf(own.reduce((sum, { load }) => sum + load, 0), { volts, phases: poles === 3 ? 3 : 1 });
  // The larger of the load's current and a given rating picks the entry, so the conductor suits a
  // breaker that was asked for. With a rating of 25 A on a small load the metric list gives '4'.
  const usual = usualBreaker(Math.max(amps, given.rating ?? 0), own.some(({ kind }) => kind.startsWith('socket')), units);
  const guid = w.gid(spec.guid);
  const className = groupClass(w);
  const id = w.makeNamed(className, {
    GlobalId: guid,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(given.name ?? t('elc.circuit', { number })),
    ...(w.v4 ? { LongName: w.L(longName(panel, number)), PredefinedType: predefinedType(w, className, 'ELECTRICAL') } : { Description: w.X(longName(panel, number)) }),
  });
  w.noteGuid(guid, id);
  // The order of the parts is the rule of precedence: usual values first, then what was given, and
  // last the values worked out above, which already take the given ones into account.
  const circuit: Circuit = {
    rating: usual.rating, size: usual.size, material: 'cu', makeup: '', lengthM: 0, breaker: '', cable: '', name: '',
    ...given,
    id, guid: w.guidOf(id) ?? '', number, panel: panel.guid, devices: own.map((device) => device.guid), poles, phases: poles === 3 ? 3 : 1, volts,
    phase: given.phase ?? freestPhase(others, devices),
  };
  writeRows(w, circuit);
  panelSystem(w, panel);
  // Has to come before the devices are joined below, as it would take them off the new circuit as
  // well. A device thus ends up on one circuit.
  if (own.length) takeOff(w, own.map((device) => device.id), readCircuits(w, devices));
  for (const device of own) {
    w.joinRelation('IFCRELASSIGNSTOGROUP', 'RelatedObjects', device.id, 'RelatingGroup', id);
    setLabel(w, device.id, number);
  }
  return writeParts(w, circuit, devices);
}

function freeNumber(others: readonly Circuit[]): string {
  // The lowest whole number from 1 that is free: beside 1, 2 and 10 it is 3. Numbers with letters
  // block nothing, and the loop ends because the set is finite.
  const taken = new Set(others.map(({ number }) => number));
  for (let n = 1; ; n++) if (!taken.has(String(n))) return String(n);
}

/// The phase that carries the least of a board's load so far.
function freestPhase(others: readonly Circuit[], devices: readonly Device[]): Phase {
  const loads = phaseLoads(others, devices);
  // The strict comparison leaves a tie with the earlier phase, so the first circuit of a board
  // begins at L1.
  return PHASES.reduce((best, phase) => (loads[phase] < loads[best] ? phase : best));
}

/// Watts on each phase of a board.
export function phaseLoads(circuits: readonly Pick<Circuit, 'devices' | 'poles' | 'phase'>[], devices: readonly Device[]): Record<Phase, number> {
  const loads = { L1: 0, L2: 0, L3: 0 };
  // A device that is not in the list counts as 0 W.
  const watts = new Map(devices.map(({ guid, load }) => [guid, load]));
  for (const { devices: own, poles, phase } of circuits) {
    const load = own.reduce((sum, guid) => sum + (watts.get(guid) ?? 0), 0);
    const from = PHASES.indexOf(phase);
    // The load is split evenly over the poles and wraps after L3. Three poles with 11000 W put
    // 3667 on each phase; two poles from L3 with 3000 W put 1500 on L3 and 1500 on L1.
    for (let i = 0; i < poles; i++) loads[PHASES[(from + i) % 3]] += load / poles;
  }
  return loads;
}

export const addCircuit = (spec: CircuitChange & { panel: string; devices?: readonly string[]; guid?: string }, { units = 'mm' }: Options = {}): Operation<OpResult> =>
  op((w) => {
    const { id } = makeCircuit(w, spec, units);
    return { id, ids: [id] };
  });

/**
 * Reads the model afresh on each call, so several changes in one operation see one another's
 * results. Callers rely on it to update the set, the names, the labels and the parts together.
 */
function changeCircuitIn(w: ModelWriter, guid: string, change: CircuitChange): Circuit {
  const devices = readDevices(w);
  const all = readCircuits(w, devices);
  const old = all.find((each) => each.guid === guid) ?? refuse('elc.err.gone');
  const given = cleanChange(w, change);
  const next: Circuit = { ...old, ...given };
  // Comparing with old itself lets a circuit be given the number that it has. Checked before
  // anything is written.
  if (given.number !== undefined && (!given.number || all.some((each) => each !== old && each.panel === old.panel && each.number === given.number))) refuse('elc.err.number', { number: given.number });
  // Derived from poles, which may just have changed, so it can't be taken over from the old
  // circuit.
  next.phases = next.poles === 3 ? 3 : 1;
  if (given.name || given.number !== undefined) {
    const line = w.touch(old.id);
    if (given.name) line.Name = w.L(given.name);
    else if (old.name === t('elc.circuit', { number: old.number })) line.Name = w.L(t('elc.circuit', { number: next.number }));
    if (given.number !== undefined) {
      // Holds the number in both schemas, but in LongName for IFC4 and in Description for IFC2X3.
      const long = longName(devices.find((device) => device.guid === old.panel), next.number);
      if (w.v4) line.LongName = w.L(long);
      else line.Description = w.X(long);
    }
    w.write(line);
  }
  writeRows(w, next);
  // The labels on the devices repeat the number and have to change with it, or the devices would
  // name a circuit that no longer exists.
  if (given.number !== undefined) for (const device of devices) if (old.devices.includes(device.guid)) setLabel(w, device.id, next.number);
  return writeParts(w, next, devices);
}

export const changeCircuit = (guid: string, change: CircuitChange, _options: Options = {}): Operation<OpResult> =>
  op((w) => {
    const { id } = changeCircuitIn(w, guid, change);
    return { id, ids: [id] };
  });

export function changeCircuits(w: ModelWriter, changes: ReadonlyMap<string, CircuitChange>): OpResult {
  // Changes are made one after another in the order of the map, so a number given up by an earlier
  // entry is free for a later one.
  const ids = [...changes].map(([guid, change]) => changeCircuitIn(w, guid, change).id);
  return { id: ids[0] ?? null, ids };
}

export const setMakeup = (guids: readonly string[], makeup: string, _options: Options = {}): Operation<OpResult> =>
  op((w) => {
    if (!guids.length) refuse('elc.err.gone');
    // A circuit named twice is changed once. An empty makeup name takes the makeup off.
    const ids = [...new Set(guids)].map((guid) => changeCircuitIn(w, guid, { makeup }).id);
    return { id: ids[0], ids };
  });

/// Replaces the project's makeups. Circuits keep theirs, under its new name where it got one.
export const setMakeups = (list: readonly unknown[], { renames = {} }: Options & { renames?: Record<string, string> } = {}): Operation<OpResult> =>
  op((w) => {
    if (!w.index.ofType('IFCPROJECT').length) refuse('elc.err.noproject');
    const next: Makeup[] = [];
    // The whole list is cleaned and checked for double names before it replaces the stored one.
    for (const each of list) {
      const makeup = cleanMakeup(each);
      if (next.some(({ name }) => name === makeup.name)) refuse('elc.err.mk.dup', { name: makeup.name });
      next.push(makeup);
    }
    const used = readCircuits(w).filter(({ makeup }) => makeup);
    // Looks at own properties only, since a makeup could be named like something that every object
    // inherits.
    const nameOf = (name: string) => (Object.hasOwn(renames, name) ? renames[name] : name);
    // A makeup may go when no circuit uses it. One that is in use has to be in the new list, under
    // its old name or the one that renames gives it.
    const dropped = used.filter(({ makeup }) => !next.some(({ name }) => name === nameOf(makeup)));
    if (dropped.length) refuse('elc.err.mk.inuse', { name: dropped[0].makeup, circuits: dropped.map(({ name }) => name).join(', ') });
    // Written before the circuits are changed, because cleanChange looks the new names up in the
    // stored list.
    writeMakeups(w, next);
    // Circuits hold a copy of the conductor, so those with a makeup are written again. Renaming A
    // to B with size 4 gives a circuit of A the name B and the size 4.
    return { id: null, ids: used.map(({ guid, makeup }) => changeCircuitIn(w, guid, { makeup: nameOf(makeup) }).id) };
  });

/// Takes devices out of the circuits that hold them, and gives these.
function takeOff(w: ModelWriter, ids: readonly number[], circuits: readonly Circuit[]): Circuit[] {
  // Returns the circuits that lost a device, so the caller can measure their cables again. The
  // circuits passed in keep their old device lists.
  const gone = new Set(ids);
  const touched = new Set<Circuit>();
  for (const circuit of circuits) {
    for (const relation of w.relationsOf(circuit.id, 'IFCRELASSIGNSTOGROUP', 'RelatingGroup')) {
      const now = w.read.refs(w.read.a(relation, 'RelatedObjects'));
      const left = now.filter((id) => !gone.has(id));
      // A relation that holds none of these devices is left unwritten.
      if (left.length === now.length) continue;
      touched.add(circuit);
      // IFC wants at least one member in such a relation, so an emptied one is removed. The
      // circuit itself stays, without devices.
      if (left.length) w.write({ ...w.touch(relation), RelatedObjects: left.map((id) => w.H(id)) });
      else w.remove(relation);
    }
  }
  return [...touched];
}

function assignIn(w: ModelWriter, circuitGuid: string, guids: readonly string[]): { id: number | null; ids: number[] } {
  const devices = readDevices(w);
  const circuits = readCircuits(w, devices);
  // An empty GlobalId means "no circuit": the devices are just taken off. A GlobalId that is given
  // but not found is refused.
  const circuit = circuitGuid ? (circuits.find(({ guid }) => guid === circuitGuid) ?? refuse('elc.err.gone')) : null;
  const own = [...new Set(guids)].map((guid) => devices.find((device) => device.guid === guid && !isBoard(device.kind)) ?? refuse('elc.err.device'));
  // The target circuit is searched too. A device that is on it already comes off and is joined
  // again below, so it can't be a member twice.
  const before = takeOff(w, own.map(({ id }) => id), circuits);
  for (const { id } of own) {
    if (circuit) w.joinRelation('IFCRELASSIGNSTOGROUP', 'RelatedObjects', id, 'RelatingGroup', circuit.id);
    setLabel(w, id, circuit?.number ?? '');
  }
  // their cables got longer or shorter
  const changed = new Set([...before, ...(circuit ? [circuit] : [])].map(({ guid }) => guid));
  // Read again, because the lists from above still show the old members and labels. writeParts
  // would otherwise measure the way as it was before.
  const now = readDevices(w);
  for (const each of readCircuits(w, now)) if (changed.has(each.guid)) writeParts(w, each, now);
  return { id: circuit?.id ?? null, ids: own.map(({ id }) => id) };
}

/// Puts devices on a circuit, or takes them off every one when none is named.
export const assignDevices = (circuitGuid: string, guids: readonly string[], _options: Options = {}): Operation<OpResult> => op((w) => assignIn(w, circuitGuid, guids));

function dropCircuits(w: ModelWriter, circuits: readonly Circuit[]): void {
  // A breaker or cable that can't be found any more is passed over, so a circuit that lost its
  // parts can still be removed.
  const parts = circuits.flatMap(({ breaker, cable }) => [breaker, cable].flatMap((guid) => w.productByGuid(guid) ?? []));
  // Ports are found through their breaker and cable, so they are gathered while those still exist,
  // and all goes in one call.
  const gone = [...portsOfParts(w, parts), ...parts, ...circuits.map(({ id }) => id)];
  if (gone.length) w.dropProduct(gone);
}

export const removeCircuits = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    const devices = readDevices(w);
    const all = readCircuits(w, devices);
    // One unknown circuit refuses the call before a label is cleared.
    const gone = [...new Set(guids)].map((guid) => all.find((each) => each.guid === guid) ?? refuse('elc.err.gone'));
    const loose = new Set(gone.flatMap((circuit) => circuit.devices));
    // The labels go as well, otherwise circuitsFromLabels would bring the circuits back.
    for (const { id, guid } of devices) if (loose.has(guid)) setLabel(w, id, '');
    dropCircuits(w, gone);
    return { id: null, ids: [] };
  });

/// Makes circuits of the devices that carry a circuit's name and are on none yet.
export const circuitsFromLabels = (panel: string, { units = 'mm' }: Options = {}): Operation<OpResult> =>
  op((w) => {
    const devices = readDevices(w);
    if (!devices.some(({ guid, kind }) => guid === panel && isBoard(kind))) refuse('elc.err.panel');
    const circuits = readCircuits(w, devices);
    // Devices on circuits of other boards count as taken too, so none is drawn away from them.
    const taken = new Set(circuits.flatMap((circuit) => circuit.devices));
    const numbers = new Set(circuits.filter((circuit) => circuit.panel === panel).map(({ number }) => number));
    const labelled = new Map<string, string[]>();
    for (const { guid, kind, circuit } of devices) if (circuit && !isBoard(kind) && !taken.has(guid)) labelled.set(circuit, [...(labelled.get(circuit) ?? []), guid]);
    // Numbers that the board has already are left alone, and their loose devices stay loose. The
    // order by tag gives 1, 2, 10, and it also decides the phases, as each new circuit goes to the
    // phase with the least load so far.
    const ids = [...labelled].filter(([number]) => !numbers.has(number)).sort(([a], [b]) => cmpTag(a, b)).map(([number, own]) => makeCircuit(w, { panel, number, devices: own }, units).id);
    if (!ids.length) refuse('elc.err.nolabels');
    return { id: ids[0], ids };
  });

/// Writes the circuit's name on devices. Where one circuit has that number, they are put on it.
function nameCircuit(w: ModelWriter, guids: readonly string[], number: string): void {
  const circuits = readCircuits(w);
  // The boards that feed these devices now. They settle which circuit is meant when a number
  // occurs on several boards.
  const boards = new Set(circuits.filter(({ devices }) => devices.some((guid) => guids.includes(guid))).map(({ panel }) => panel));
  const fitting = number ? circuits.filter((each) => each.number === number) : [];
  const there = fitting.filter(({ panel }) => boards.has(panel));
  const [circuit, ...more] = there.length ? there : fitting;
  // A single match is joined. With circuit 7 on two boards, a device fed by the first goes to that
  // board's 7; a device on no circuit has two matches and gets just the label.
  if (circuit && !more.length) return void assignIn(w, circuit.guid, guids);
  // No single circuit was found, so the devices leave the ones that they are on. This clears their
  // labels, and the line below then writes the new number.
  if (boards.size) assignIn(w, '', guids);
  for (const { id, guid } of readDevices(w)) if (guids.includes(guid)) setLabel(w, id, number);
  return undefined;
}

export const setCircuitOf = (guids: readonly string[], number: string): Operation<OpResult> =>
  op((w) => {
    // Trimmed and cut to 20 characters as cleanChange does with a circuit's number, so that the
    // two can be equal.
    nameCircuit(w, guids, number.trim().slice(0, 20));
    return { id: null, ids: [] };
  });

/// Places a device and puts it on the circuit that it names, if there is one.
export const placeOnCircuit = (spec: DeviceSpec): Operation<OpResult> =>
  op((w) => {
    const { id, guid, circuit } = placeDeviceIn(w, spec);
    // The device has to be placed first, since it is looked up by its GlobalId. In a model without
    // circuits there is nothing to join and the label alone is enough.
    if (circuit && inUse(w, CIRCUIT_PSET)) nameCircuit(w, [guid], circuit);
    return { id, ids: [id] };
  });

// Following

/// A board takes its circuits along. The devices keep the names of theirs, for the next board.
atRemoval.push((w, gone) => {
  const boards = new Set(gone.filter(({ kind }) => isBoard(kind)).map(({ guid }) => guid));
  if (!boards.size) return;
  // Circuits are matched by the GlobalId in their set, so it does not matter here whether the
  // board can still be read. Labels are left as they are, unlike in removeCircuits.
  dropCircuits(w, readCircuits(w).filter(({ panel }) => boards.has(panel)));
  const systems = inUse(w, PANEL_SYS_PSET) ? w.index.ofType(w.v4 ? 'IFCDISTRIBUTIONSYSTEM' : 'IFCSYSTEM').filter((id) => boards.has(ownSet(w, id, PANEL_SYS_PSET)?.text('Panel') ?? '')) : [];
  if (systems.length) w.dropProduct(systems);
});

/// Cables are as long as the way between the devices now.
steps.circuits = (w) => {
  if (!inUse(w, CIRCUIT_PSET)) return;
  const devices = readDevices(w);
  for (const circuit of readCircuits(w, devices)) {
    const cable = w.productByGuid(circuit.cable);
    // A circuit whose cable is missing is skipped here; writeParts makes a new one at the next
    // change.
    if (cable === null) continue;
    const long = cableRoute(w, circuit, devices).lengthM * 1000;
    // Differences up to 1 mm are let pass, so rounding does not cause writes. A missing quantity
    // counts as 0 and is filled in as soon as the way is longer than that.
    if (Math.abs((quantity(w, cable, CABLE_QTO, 'Length', 'length') ?? 0) - long) > 1) w.upsertQto(cable, CABLE_QTO, [['Length', 'length', long]]);
  }
};

