/// Solar power: modules on roofs and in rows, the light on them in a year, their shadows, yield, strings and one-line diagram.

export { cleanModule, cleanModules, STARTER_MODULE, type ModuleError, type PvModule } from './module';
export { dayIrradiance, dayOfYear, skyYear, sunAt, type MonthDay, type Sky, type SolarSite } from './sun';
export { basisOf, tiltAzimuthOf, winterPitch } from './plane';
export { cornersOf, fitFace, groundLayout, hasRoom, liesOn, roofFaces, type Layout, type Orient, type Placed, type RoofFace, type Rows, type RowsAsk } from './faces';
export { shadeArrays, type Shaded } from './shade';
export { DEFAULT_LOSSES, yieldOf, type Losses, type YieldArray, type YieldResult } from './yield';
export { DEFAULT_STRING, designSystem, STARTER_INVERTER, type Inverter, type PvProblem, type StringLimits, type SystemDesign } from './strings';
export { buildOneline, DEFAULT_CODE, onelineProblems, onelineRecord, type OnelineDiagram, type OnelineEdge, type OnelineNode, type WireCode } from './oneline';
