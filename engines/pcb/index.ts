/// Printed circuit boards: from a netlist to a placed, routed and checked board, and from the board to the files that
/// makers and mechanical designers take.

export const VERSION = 1;

export { MESSAGES, msg, setTranslator } from './messages';
export { problem, type Problem, type Severity } from './problem';
export type { Box, Point, Polygon } from './geometry/plane';
export { Grid } from './geometry/grid';

export * from './board/board';
export * from './board/copper';
export { connectivity, ratsnest, type Connectivity } from './board/connectivity';
export { footprint } from './board/footprints';
export { fillPours } from './board/pours';
export { partHeight } from './board/height';
export { readBoard } from './board/read';

export * from './netlist/circuit';
export { cleanNetlist, type Netlist, type NetlistPart } from './netlist/netlist';
export * from './netlist/text';

export type { CodeProblem } from './checks/clean';
export { drc, RULES, type DrcOptions } from './checks/drc';
export * from './checks/fab';
export * from './checks/probe';

export * from './layout/build';
export { hpwl, place, type Placement, type PlaceOptions } from './layout/place';
export { route, type Routing } from './layout/route';
export * as handroute from './layout/hand';
export * as lengthmatch from './layout/length-match';

export * from './signal/field';
export * from './signal/formulas';
export * from './signal/impedance';
export * from './signal/stackup';

export { compareFab, type FabComparison, type LayerRow } from './fabrication/compare';
export * from './fabrication/drill';
export { gerberJob, uuidFor, writeGerber, type FileOptions, type FileSet } from './fabrication/gerber';
export { cleanPanel, fitPanel, makePanel, PANEL_DEFAULTS, panelFiles, type Panel, type PanelOptions } from './fabrication/panel';

export * from './drawing/ents';
export * as browse from './drawing/browse';

export * from './body/enclosure';
export { exampleEnclosureBoard } from './body/example';
export * from './body/mesh';

export * from './exchange/collaboration';
export * from './exchange/gds';
export { readIdfLibrary, readIdfSections, type IdfPart, type IdfSection } from './exchange/idf';
export * from './exchange/idx';
export { PadStacks, writeIpc2581 } from './exchange/ipc2581';
export * from './exchange/odb';
export { writeStep, type StepFile, type StepOptions } from './exchange/step';

export * from './parts/list';
export * as partslib from './parts/library';
