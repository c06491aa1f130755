/// Pipes and ducts as calculations: the sizes they are made in, friction, sizing, and networks as trees.

export { ACR_SIZES, bendRadius, brPipeSize, brSizesFor, COPPER_CLASSES, MM, nominal, pipeSize, SEWER_CLASSES, sizesFor, type PipeSize } from './pipe-tables';
export { colebrook, diameterFor, ductForFlow, GPM, pipeForFlow, ROUGHNESS, roundLoss, sectionLoss, sizeSection, WATER, type DuctShape, type SizedDuct, type Units } from './sizing';
export { accumulate, at, buildTree, pathTo, project, turn, type Piece, type Point3, type Tree } from './network';
export { bendK, DUCT_K, fittingLoss, hazenWilliams, HW_C, PIPE_K, smoothness, type Coefficients } from './losses';
export { cleanCurve, CURVES, DEFAULT_CURVE, demandFor, parseCurveText, type DemandCurve } from './demand';
export { capacity, DRAIN_TABLES, drainSize, FIXTURES, type DrainSize, type DrainStandard, type FixtureLoad } from './drains';
export { checkPipes, lengthOf, type PipeCheck, type PipeEnd, type PipeResult, type PipeSegment, type WaterLoad, type WaterPiece } from './pipes';
export { checkGas, type GasKind, type GasPiece, type GasResult } from './gas';
export { checkDucts, type AirPiece, type DuctCheck, type DuctEnd, type DuctResult, type DuctSegment, type Terminal } from './ducts';
export { reslope, type DrainOutlet, type DrainRun, type SlopedRun, type SlopePlan, type SlopeProblem, type SlopeRequest } from './gravity';
export { conduitFill, FILL_DEFAULTS, routeCables, scheduleRows, shortest, trayFill, type Cable, type CableRoute, type CableRow, type CarrierGraph, type CarrierSegment, type ConduitFill, type Limits, type TrayFill } from './carriers';
export { airNeed, insideRoom, terminalsIn, type AirRoom, type AirRule, type AirTerminal, type RoomAir } from './ventilation';
