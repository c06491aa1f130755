/// Which class serves which tool.

import { AxesTool } from './axes';
import { CageTool } from './cage';
import { ArcTool, CircleTool, LineTool, RectTool } from './draw';
import { EraseTool, OffsetTool, PaintTool, TapeTool } from './edit';
import { LightTool } from './light';
import { DimTool, SectionBoxTool, SectionTool, TextTool } from './mark';
import { PlaceTool } from './place';
import { PushTool } from './push';
import { CamTool, SelectTool } from './select';
import { FollowTool, FreehandTool, ProtractorTool } from './shape';
import { SculptTool } from './sculpt';
import { SplineTool } from './spline';
import type { Tool, ToolDesk } from './tool';
import { MoveTool, RotateTool, ScaleTool } from './transform';

/**
 * Maps the names of tools to classes, from which `makeTool` builds the tool asked for. Names may
 * share a class, as circle and polygon do, or orbit, pan and zoom, so the constructor is given the
 * name as well as the desk.
 */
const TOOLS: Readonly<Record<string, new (desk: ToolDesk, name: string) => Tool>> = {
  ...{ select: SelectTool, line: LineTool, rect: RectTool, circle: CircleTool, polygon: CircleTool, arc: ArcTool, freehand: FreehandTool },
  ...{ push: PushTool, move: MoveTool, rotate: RotateTool, scale: ScaleTool, offset: OffsetTool, follow: FollowTool },
  ...{ erase: EraseTool, paint: PaintTool, tape: TapeTool, protractor: ProtractorTool, dim: DimTool, text: TextTool, section: SectionTool, box: SectionBoxTool },
  ...{ sculpt: SculptTool, cage: CageTool, light: LightTool, place: PlaceTool, axes: AxesTool, curve: SplineTool, orbit: CamTool, pan: CamTool, zoom: CamTool },
};

/**
 * In the order of the table, as an object keeps such keys in the order in which they were added.
 */
export const TOOL_IDS: readonly string[] = Object.keys(TOOLS);

/**
 * Where the lookup finds nothing a SelectTool is made, still with the name asked for.
 */
export const makeTool = (desk: ToolDesk, name: string): Tool => new (TOOLS[name] ?? SelectTool)(desk, name);
