/// Light: what luminaires give in every direction, read from their makers' files, and how bright it is where people work.

export { candela, evenPhoto, type Photo } from './photo';
export { parsePhotometry, type ReadPhoto } from './read';
export { checkTargets, computeGrid, DEFAULT_LLF, frame, gridPoints, illuminanceAt, lightingReportCsv, stats, type Grid, type Luminaire, type TargetCheck, type Targets } from './grid';
