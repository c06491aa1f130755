/// What physical networks are made of. One set of equations serves every domain: at the nodes stand the across values
/// (voltage, velocity, temperature, pressure), through the elements go the through values (current, force, heat, flow).

export type Domain = 'electrical' | 'translational' | 'rotational' | 'thermal' | 'hydraulic';

/// R, G: through value in proportion to the across value, by a resistance or a conductance.  D: diode.  Q: drag, with
/// the square of the across value.  C, L: stores of the across and of the through value.  V, J: sources of them.
/// X: both sides' across values keep a ratio.  Y: each side's through value follows the other's across value.
export type ElementKind = 'R' | 'G' | 'D' | 'Q' | 'C' | 'L' | 'V' | 'J' | 'X' | 'Y';

export interface ElementType {
  kind: ElementKind;
  domain: Domain;
  other?: Domain; // of the second side
  value: string; // the parameter with its size; SI units
  inverse?: boolean; // the parameter is 1 / size, as a spring's stiffness is
  usual?: number; // taken when the parameter is left out
}

export const TYPES: Readonly<Record<string, ElementType>> = {
  R: { kind: 'R', domain: 'electrical', value: 'R' },
  G: { kind: 'G', domain: 'electrical', value: 'G' },
  C: { kind: 'C', domain: 'electrical', value: 'C' },
  L: { kind: 'L', domain: 'electrical', value: 'L' },
  V: { kind: 'V', domain: 'electrical', value: 'V' },
  I: { kind: 'J', domain: 'electrical', value: 'I' },
  D: { kind: 'D', domain: 'electrical', value: 'Is', usual: 1e-14 },
  Transformer: { kind: 'X', domain: 'electrical', other: 'electrical', value: 'n' },
  Gyrator: { kind: 'Y', domain: 'electrical', other: 'electrical', value: 'G' },

  Damper: { kind: 'G', domain: 'translational', value: 'd' },
  Drag: { kind: 'Q', domain: 'translational', value: 'c' },
  Spring: { kind: 'L', domain: 'translational', value: 'k', inverse: true },
  Mass: { kind: 'C', domain: 'translational', value: 'm' },
  Velocity: { kind: 'V', domain: 'translational', value: 'v' },
  Force: { kind: 'J', domain: 'translational', value: 'F' },

  RotationalDamper: { kind: 'G', domain: 'rotational', value: 'd' },
  TorsionSpring: { kind: 'L', domain: 'rotational', value: 'k', inverse: true },
  Inertia: { kind: 'C', domain: 'rotational', value: 'J' },
  Speed: { kind: 'V', domain: 'rotational', value: 'w' },
  Torque: { kind: 'J', domain: 'rotational', value: 'T' },
  Gear: { kind: 'X', domain: 'rotational', other: 'rotational', value: 'n' },
  Wheel: { kind: 'X', domain: 'translational', other: 'rotational', value: 'r' },
  Motor: { kind: 'X', domain: 'electrical', other: 'rotational', value: 'k' },

  ThermalResistor: { kind: 'R', domain: 'thermal', value: 'R' },
  ThermalConductor: { kind: 'G', domain: 'thermal', value: 'G' },
  ThermalMass: { kind: 'C', domain: 'thermal', value: 'C' },
  Temperature: { kind: 'V', domain: 'thermal', value: 'T' },
  HeatFlow: { kind: 'J', domain: 'thermal', value: 'Q' },

  Pipe: { kind: 'R', domain: 'hydraulic', value: 'R' },
  Accumulator: { kind: 'C', domain: 'hydraulic', value: 'C' },
  Inertance: { kind: 'L', domain: 'hydraulic', value: 'I' },
  Pressure: { kind: 'V', domain: 'hydraulic', value: 'p' },
  Flow: { kind: 'J', domain: 'hydraulic', value: 'q' },
  Cylinder: { kind: 'Y', domain: 'hydraulic', other: 'translational', value: 'A' },
};

export type NodeName = string | number | null | undefined;

/// An element between nodes. Its through value goes from `a` to `b` inside it; a source drives it that way too.
/// A second side has `a2` and `b2`.
export interface Element {
  id?: string;
  type: string;
  a?: NodeName;
  b?: NodeName;
  a2?: NodeName;
  b2?: NodeName;
  ic?: number; // what a store holds at the start: its across or through value
  amp?: number; // a source's sine on top of its value: peak, Hz and radians
  freq?: number;
  phase?: number;
  [parameter: string]: NodeName | unknown;
}
