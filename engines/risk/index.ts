/// Reliability and functional safety: redundant safety functions, fault trees, block diagrams, failure rates of
/// assemblies, and how long things last.

import { solveRow } from './shared/linear';

export const VERSION = 1;

export { MESSAGES, msg, setTranslator } from './messages';
export { problem, type Problem, type Severity } from './problem';
export { method, type Method } from './shared/method';
export { pfdAvg, pfh, type SafetyFunction } from './fmeda';
export { check, faultTree, type Analysis, type CutSet, type Event, type Events, type Importance, type Tree, type TreeResult } from './tree';
export { rbd, rbdMttf, type Block, type BlockResult, type Component, type Components, type MeanTime } from './blocks';
export * from './rates';
export * from './scales';
export * from './weibull';

/// x of A·x = b, or null when A is singular.
export const solve = (a: readonly (readonly number[])[], b: readonly number[]): number[] | null => solveRow(a, b, 1e-300);
