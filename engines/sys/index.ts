/// Systems and control: control design, signals and filters, physical networks.

export const VERSION = 1;

export { MESSAGES, msg, setTranslator } from './messages';
export { problem, type Problem, type Severity } from './problem';
export * from './control/control';
export { expm, matInv, rank, type Matrix } from './control/matrix';
export { polyFromRoots, type Complex } from './control/polynomial';
export * from './control/signal';
export { TYPES, type Domain, type Element, type ElementKind, type ElementType } from './network/elements';
export { Model, type CompiledNetwork } from './network/model';
export type { System } from './network/system';
export * from './network/solve';
export { evalExpr } from './modelica/expression';
export { classKey, splitTop, stripModelica } from './modelica/text';
export { readModelica, type ModelicaModel } from './modelica/read';
