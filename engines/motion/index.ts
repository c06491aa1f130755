/// Mechanisms: robot arms with their files, and planar linkages.

export const VERSION = 1;

export { MESSAGES, msg, setTranslator } from './messages';
export { problem, type Problem, type Severity } from './problem';
export * from './robot';
export * from './dynamics';
export * from './inverse';
export { readUrdf } from './urdf';
export { writeMjcf, type MjcfOptions } from './mjcf';
export * from './loops';
export { axisAngle, quatOfR, rotvec, singularValues, solve, type Rotation, type Transform, type Vec } from './spatial';
