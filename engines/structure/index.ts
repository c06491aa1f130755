/// Structural analysis: frames, plates and what holds them.

export const VERSION = 1;
export * from './model';
export { totalLines, totalRows, totalsOf, type Total, type TotalRow } from './totals';
export { figuresOf, figuresOfSides, iShapeJ, openJ, rectangleJ, tubeJ, type SectionFigures, type Side } from './sections';
export { solveFrame, solving, type Prepared, type ResultSet, type Solution, type SolveError, type SolveOptions } from './solve';
export { ACTIONS, diagram, memberExtremes, type Action, type Diagram, type Extreme, type Extremes } from './diagram';
export { asce7Combos, comboScaled, generateCombos, type MadeCombos } from './combos';
export { cleanDesign, EN_NA, gradeProps, gradesOf, usualConcrete, type Design, type DesignCode, type JointSettings } from './steel/settings';
export { BOLTS, BOLT_TABLE } from './steel/bolt-sizes';
export { checkJoints, type Joint, type JointAnswer } from './steel/joints';
export { designSlabs, type SlabAnswer, type SlabDesign } from './slab-design';
export { SLAB_LAYERS, type SlabLayer, type SlabSettings } from './slab-settings';
export { checkFrame, checking, utilRamp, type CheckAnswer, type CheckName, type CheckRow, type FrameCheck, type MemberCheck, type WhyNot } from './steel/check';
export { inside, meshOutline, type MeshFailure } from './mesh';
export { slabPlates, type PlateRecord } from './slabs';
export { baseOf, floorWeights, spread, storyDrifts, suggestFloors, type Floor, type StoryDrift } from './floors';
export { FORM, type RcForm } from './concrete';
export { driftCheck, elf, IMPORTANCE, RISKS, SEISMIC_SYSTEMS, type Elf, type Risk, type SeismicSystem } from './seismic';
export { designValues, parseUsgs, SITE_CLASSES, USGS, usgsUrl, type DesignValues, type UsgsValues } from './site';
export { GROUNDS, windStories } from './wind';
export { findingModes, modal, type ModalAnswer, type ModalOptions, type Mode, type ModeRow } from './modes';
export { responseSpectrum, shaking, type Axis, type ShakeOptions, type ShakeResult, type SpectrumResult } from './dynamics';
export { asceSpectrum, COMBINATIONS, inMm, parseGroundMotion, SHAKES, spectrumFn, syntheticMotion, type AccelerationUnit, type Combination, type Motion, type Shake } from './spectrum';
export { storiesOf, type DriftRow, type Story } from './stories';
export { pushing, type Hinge, type PushAnswer, type PushOptions } from './push';
export { floodRun, frameBuilding, groundMotion, quakeRun, shearBuilding, staticSway, windRun, type BadBuilding, type FloodDoor, type FloodRoom, type FloodRun, type QuakeRun, type StoreyModel, type WindRun, type WindStorey } from './hazard';
export { reserves, type ComboReserve } from './reserve';
