/// What can be put into a run: valves, meters, dampers and the like, by where they go.

import type { RunKind } from './systems';

export interface InlineKind {
  on: RunKind;
  cls: string; // IFC4, upper case
  predefined: string;
}

export const INLINE: Record<string, InlineKind> = {
  ball: { on: 'pipe', cls: 'IFCVALVE', predefined: 'ISOLATING' },
  gate: { on: 'pipe', cls: 'IFCVALVE', predefined: 'STOPCOCK' },
  check: { on: 'pipe', cls: 'IFCVALVE', predefined: 'CHECK' },
  balancing: { on: 'pipe', cls: 'IFCVALVE', predefined: 'REGULATING' },
  mixing: { on: 'pipe', cls: 'IFCVALVE', predefined: 'MIXING' },
  relief: { on: 'pipe', cls: 'IFCVALVE', predefined: 'SAFETYCUTOFF' },
  regulator: { on: 'pipe', cls: 'IFCVALVE', predefined: 'PRESSUREREDUCING' },
  strainer: { on: 'pipe', cls: 'IFCFILTER', predefined: 'STRAINER' },
  meter: { on: 'pipe', cls: 'IFCFLOWMETER', predefined: 'WATERMETER' },
  damper: { on: 'duct', cls: 'IFCDAMPER', predefined: 'CONTROLDAMPER' },
  fire: { on: 'duct', cls: 'IFCDAMPER', predefined: 'FIREDAMPER' },
  silencer: { on: 'duct', cls: 'IFCDUCTSILENCER', predefined: 'RECTANGULAR' },
};

/// A manufacturer's family.
export const OEM_KIND = 'oem';

export const valveClass = (kind: string): { name: string; predefined: string } => {
  const { cls, predefined } = Object.hasOwn(INLINE, kind) ? INLINE[kind] : INLINE.ball;
  return { name: cls, predefined };
};
