/// Reads walls, doors and windows out of the lines of a plan, whichever way these came: from a PDF, a drawing of a CAD

export { findWalls, type FinderOptions, type FoundOpening, type FoundPlan, type FoundWall, type PlanLines } from './find-walls';
export { roomLabels, type PageText, type RoomLabel } from './room-labels';
