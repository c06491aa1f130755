/// Reads walls, doors and windows out of the lines of a plan, whichever way these came: from a PDF, a drawing of a CAD
/// program, or a picture of which `pictureLines` makes lines first.

export type { Arc } from './arcs';
export { findWalls, type FinderOptions, type FoundPlan, type FoundWall, type PlanLines } from './find-walls';
export { layOver } from './over';
export { pictureLines, type Picture, type PictureLines, type PictureOptions } from './picture';
export type { FoundOpening } from './runs';
export { roomLabels, type PageText, type RoomLabel } from './room-labels';
