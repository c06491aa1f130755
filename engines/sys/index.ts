/// Systems and control: control design, signals and filters, physical networks, block diagrams and
/// statecharts with their C code.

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
export { BLOCKS, CAPS, type BlockType, type Param, type Params } from './blocks/table';
export * from './blocks/diagram';
export { dtfCoefficients, type Coefficients } from './blocks/dynamics';
export { compile, type Compiled, type CompiledBlock } from './blocks/compile';
export { simulate, type Inputs, type Simulation } from './blocks/simulate';
export { compareToFloat, simulateFixed, type Deviation, type FixedOptions, type FixedRun, type Format, type Formats, type Rounding } from './blocks/fixed';
export { lit } from './code/literal';
export type { Generated } from './code/module';
export { generateC, type CodeOptions } from './code/float';
export { generateFixedC } from './code/fixed';
export * from './code/sil';
export { testMain } from './code/test-main';
export { checkC, type CFunction, type CodeCheck, type CodeLimits } from './code/check';
export { cExpr, typeOf, type Ast, type CContext, type Scope, type Vars, type VarType } from './chart/expression';
export { parseActions, runActions, type Action, type Actions } from './chart/actions';
export { emptyChart, FORMAT, fromJSON, runChart, type Chart, type ChartRun, type ChartStep, type State, type Transition, type Variable } from './chart/chart';
export { generateChartC } from './chart/code';
