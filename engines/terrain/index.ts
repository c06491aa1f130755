/// The ground as a triangulated surface: made from surveyed points and breaklines, graded to building pads, shaped by
/// hand, cut into contours, and measured. Lengths are millimetres wherever a figure has a unit.

export { borderOf, undersideOf, type Edge } from './border';
export { brushed, dabsAlong, near, refined, type BrushMode, type Stroke } from './brush';
export { buildSurface, joinLines, relaid } from './build';
export { contourLevels, contours, KeptContours, type Contour } from './contours';
export { cropped } from './engrave';
export { graded, type Pad } from './grade';
export { chain, clipConvex, clipZ, convexHull, distanceTo, inside, segHit, type Corner, type Keyed, type Point, type Polyline } from './plan';
export { autoOffset, clampDetail, DETAILS, groundCell, parsePointText, strays, thinned, thinReport, type GroundPoint } from './points';
export { Surface, type Slope, type Stats } from './surface';
export { cutFill, sliceParts, strokeCutFill, type CutFill } from './volume';
