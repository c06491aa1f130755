/// Building regulations as packs of rules: what a pack may hold, which packs apply, and a value held against a rule. No
/// regulation is built in. Lengths are millimetres.

export { cleanPack, RULE_OPS, type Pack, type Rule, type Table } from './pack';
export { type Figure, type Notes, type Process, type Satisfy, type Scale, type Source, type Step, type Submission, type SubmissionItem } from './sections';
export { keepPins, MODES, packStore, pinStatus, ruleBounds, ruleSource, type DrawingChoice, type ListedPack, type Mode, type PackStore, type Profile } from './profiles';
export { judge, row, type CheckRow } from './rows';
export { clearOpening, leastWidth, overlaps, wallsHit, type Outline } from './measure';
