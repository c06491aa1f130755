/// Parametric families without a model: their recipes, what they come to at a size, and every change of one. Texts are
/// told as keys with values; lengths are millimetres.

export { ExprError, evaluate, formatNumber, literal, parse, renameIn, RESERVED, UNITS, type Said } from './expression';
export * from './recipe';
export { exprFields, symFields, type Field } from './fields';
export { namesOf, readFamily, type ReadResult } from './read';
export { evaluateFamily, exprAt, WALL, type BodyNode, type EvalContext, type Evaluation, type EvConnector, type EvHotspot } from './evaluate';
export { arcPoints, flattened, inSpace, mirrored, planBounds, quarterTurn, shifted, solidBox, solidZ, type Box6, type Corner, type EvSolid, type Vec2, type Vec3 } from './solids';
export { boundsOf } from './bounds';
export { ruleOf, symbolGeometry, type EvSymbolPart, type SymbolItem } from './symbol';
export * from './edit';
export { dragHandle, dragHotspot, hotspotHandles, sizeHandles, snap, solve1, type DragResult, type Handle } from './handles';
export * from './block';
export { atan2, sinCos, sinCosDeg } from './trig';
