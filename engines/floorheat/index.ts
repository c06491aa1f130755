/// Underfloor heating: loops of pipe from a manifold through the rooms, laid so that none crosses another.

export { layLoops, type HeatAsk, type HeatLoop, type HeatOutlet, type HeatRoom, type HeatResult } from './layout';
export { bendsOf, filletPath, pathClash, segSeg, tidyPath, type Bend, type Point3 } from './paths';
