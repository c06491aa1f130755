/// What can be put into a run: valves, meters, dampers and the like, by where they go.

import type { Vector } from '../../../base/plane-frame';
import type { RunSection } from './run';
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

/// A manufacturer's product.
export const OEM_KIND = 'oem';

export interface InlineProduct {
  name: string;
  base: string; // the kind that it stands for
  L: number;
  stamp: string; // changes with its shape
  misfit(sec: RunSection): string; // in words, when it is made for another size
  body(at: Vector, d: Vector, up: Vector): { positions: number[]; indices: number[] };
}

/// The products that the model has for runs; told by whoever keeps them.
export const products = { of: (_id: string | undefined): InlineProduct | null => null, all: (): readonly (readonly [id: string, name: string, on: RunKind])[] => [] };

export const valveClass = (given: string, fam?: string): { name: string; predefined: string } => {
  const kind = given === OEM_KIND ? (products.of(fam)?.base ?? '') : given;
  const { cls, predefined } = Object.hasOwn(INLINE, kind) ? INLINE[kind] : INLINE.ball;
  return { name: cls, predefined };
};
