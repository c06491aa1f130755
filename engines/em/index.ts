/// Circuits, from decks or parts to waveforms; power converters and drives; fields and antennas.

export const VERSION = 1;

export { MESSAGES, msg, setTranslator } from './messages';
export { problem, type Problem, type Severity } from './problem';
export { nextBend, parseValue, waveAt, type Wave } from './circuit/waves';
export { MODEL_KEYS, NODE_COUNT, type Element, type History, type Kind, type ModelKey, type State, type Values } from './circuit/elements';
export { Circuit, type Complex, type OperatingPoint, type Response, type Sweep } from './circuit/circuit';
export type { Context, Index, Options, Solution } from './circuit/system';
export type { Transient, TransientOptions } from './circuit/transient';
export * as digital from './circuit/digital';
export * from './deck/cards';
export * from './deck/deck';
export * from './deck/models';
export * as labparts from './circuit/labparts';
export * from './deck/spread';
export * from './deck/ibis';
export { Converter, type ConverterElement, type ConverterOptions, type ConverterRun, type SimulateOptions, type SineSource } from './power/converter';
export { gateAt, nextGateEdge, type Gate, type PulseTrain } from './power/gates';
export { expm1, solveMat, type Matrix } from './power/matrix';
export * from './power/stages';
export * from './power/compensator';
export * from './power/tables';
export * from './power/drives';
export { agmKE, annulusMesh, biotSavart, circleLoop, electrostatic2d, EPS0, gridMesh, maxwellForce, MU0, mutualInductance, solve2d } from './field/field';
export type { CurrentSegment, Electrostatic, Mesh, Point, Solved2d, Vec } from './field/field';
export { Antenna, segDist, type AntennaSpec, type Intensity, type Pattern, type Wire } from './field/antenna';
