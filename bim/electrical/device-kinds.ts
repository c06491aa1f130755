/// The kinds of electrical devices: where they are mounted, what they usually draw, and as what they are written. Sizes
/// and heights are starting values in millimetres; who works in feet and inches gets them round in those.

import { isMetric } from '../core/units';

export type Mount = 'wall' | 'ceiling' | 'free';

export interface DeviceKind {
  mount: Mount;
  height: number; // mm from the floor to its middle; what hangs from the ceiling has none of its own
  load: number; // W
  volts: readonly [metric: number, imperial: number];
  size: readonly [width: number, depth: number, height: number]; // mm; the depth stands out of the wall
  occ: readonly [cls: string, old: string]; // the old one in IFC2X3
  type: string; // class of its type
  predefined: readonly string[]; // the first one that the file's schema has
}

const OUTLET = { occ: ['IFCOUTLET', 'IFCFLOWTERMINAL'], type: 'IFCOUTLETTYPE', predefined: ['POWEROUTLET'] } as const;
const SWITCH = { mount: 'wall', height: 1050, load: 0, volts: [230, 120], size: [80, 11, 80], occ: ['IFCSWITCHINGDEVICE', 'IFCFLOWCONTROLLER'], type: 'IFCSWITCHINGDEVICETYPE' } as const;
const LIGHT = { volts: [230, 120], occ: ['IFCLIGHTFIXTURE', 'IFCFLOWTERMINAL'], type: 'IFCLIGHTFIXTURETYPE', predefined: ['POINTSOURCE'] } as const;
const SENSOR = { volts: [230, 120], occ: ['IFCSENSOR', 'IFCDISTRIBUTIONCONTROLELEMENT'], type: 'IFCSENSORTYPE' } as const;

export const DEVICES = {
  socket: { ...OUTLET, mount: 'wall', height: 300, load: 200, volts: [230, 120], size: [80, 11, 80] },
  'socket.double': { ...OUTLET, mount: 'wall', height: 300, load: 400, volts: [230, 120], size: [151, 11, 80] },
  'socket.outdoor': { ...OUTLET, mount: 'wall', height: 600, load: 200, volts: [230, 120], size: [85, 55, 95] },
  'socket.3ph': { ...OUTLET, mount: 'wall', height: 1050, load: 11_000, volts: [400, 208], size: [95, 70, 130] },
  cooker: { ...OUTLET, mount: 'wall', height: 600, load: 7200, volts: [230, 240], size: [85, 30, 85] },
  'socket.data': { ...OUTLET, mount: 'wall', height: 300, load: 0, volts: [0, 0], size: [80, 11, 80], predefined: ['DATAOUTLET', 'COMMUNICATIONSOUTLET'] },
  'socket.tv': { ...OUTLET, mount: 'wall', height: 300, load: 0, volts: [0, 0], size: [80, 11, 80], predefined: ['AUDIOVISUALOUTLET'] },
  switch: { ...SWITCH, predefined: ['TOGGLESWITCH'] },
  'switch.2way': { ...SWITCH, predefined: ['TOGGLESWITCH'] },
  'switch.dimmer': { ...SWITCH, predefined: ['DIMMERSWITCH', 'TOGGLESWITCH'] },
  pushbutton: { ...SWITCH, predefined: ['MOMENTARYSWITCH', 'TOGGLESWITCH'] },
  sensor: { ...SENSOR, mount: 'wall', height: 2200, load: 1, size: [80, 55, 100], predefined: ['MOVEMENTSENSOR'] },
  luminaire: { ...LIGHT, mount: 'ceiling', height: 0, load: 20, size: [300, 300, 80] },
  downlight: { ...LIGHT, mount: 'ceiling', height: 0, load: 8, size: [90, 90, 12], predefined: ['DIRECTIONSOURCE'] },
  'luminaire.wall': { ...LIGHT, mount: 'wall', height: 1900, load: 10, size: [120, 110, 220] },
  smoke: { ...SENSOR, mount: 'ceiling', height: 0, load: 1, size: [110, 110, 45], predefined: ['SMOKESENSOR'] },
  board: {
    mount: 'wall', height: 1500, load: 0, volts: [0, 0], size: [350, 110, 550],
    occ: ['IFCELECTRICDISTRIBUTIONBOARD', 'IFCELECTRICDISTRIBUTIONPOINT'], type: 'IFCELECTRICDISTRIBUTIONBOARDTYPE', predefined: ['DISTRIBUTIONBOARD'],
  },
} satisfies Record<string, DeviceKind>;

export type Kind = keyof typeof DEVICES;
export const KINDS = Object.keys(DEVICES) as Kind[];

export const isKind = (text: string): text is Kind => Object.hasOwn(DEVICES, text);
export const kindOf = (kind: Kind): DeviceKind => DEVICES[kind];

const SWITCHES: readonly Kind[] = ['switch', 'switch.2way', 'switch.dimmer', 'pushbutton', 'sensor'];
const LIGHTS: readonly Kind[] = ['luminaire', 'downlight', 'luminaire.wall'];

export const isSwitch = (kind: Kind): boolean => SWITCHES.includes(kind);
export const isLight = (kind: Kind): boolean => LIGHTS.includes(kind);
export const isBoard = (kind: Kind): boolean => kind === 'board';

/// The kinds as people look for them, each group with the tool that places it.
export const GROUPS = {
  socket: KINDS.filter((kind) => kind.startsWith('socket') || kind === 'cooker'),
  switch: SWITCHES,
  light: [...LIGHTS, 'smoke'],
  board: ['board'],
} as const satisfies Record<string, readonly Kind[]>;
export type Group = keyof typeof GROUPS;
export const groupOf = (kind: Kind): Group => (Object.keys(GROUPS) as Group[]).find((group) => (GROUPS[group] as readonly Kind[]).includes(kind))!;

/// The supply that a kind asks for; the display units tell the country's.
export const voltsOf = (kind: Kind, units: string): number => DEVICES[kind].volts[isMetric(units) ? 0 : 1];

/// Tags begin with it: S1, L4.
export const letterOf = (kind: Kind): string => ({ socket: 'S', switch: 'W', light: 'L', board: 'P' })[groupOf(kind)];
