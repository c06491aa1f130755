/// Networks in steady state and in faults: flows of liquids and gases in loops, load flow and short circuits of power
/// systems, how protective devices follow each other, and whether generators stay in step.

export const VERSION = 1;

export { findLoops, hardyCross, linkLaw, type FluidKind, type FluidLink, type FluidNetwork, type Loop } from './fluid';
export { buildYbus, loadFlow, ohmToPu, puToOhm, solveLinear, voltageDrop, zBase, type Branch, type Bus, type LoadFlow, type Machine, type PowerSystem } from './power';
export { buildZbus, fault, faultStudy, iecFault, peak, thermal, type FaultType } from './short-circuit';
export { generatorZ, mu, transformerZ, unitZ } from './iec-60909';
export { coordinate, IEC_CURVES, relayTime, type Selectivity, type TripCurve } from './protection';
export { criticalClearingTime, networkY, reduce, transientStability } from './stability';
export { ieee14, readCdf } from './ieee14';
export { cinvert, magnitude, type Complex } from './complex';
export { MESSAGES, msg, setTranslator } from './messages';
export { problem, type Problem } from './problem';
