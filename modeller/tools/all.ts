/// Which class serves which tool.

import { ArcTool, CircleTool, LineTool, RectTool } from './draw';
import { EraseTool, OffsetTool, PaintTool, TapeTool } from './edit';
import { DimTool, SectionTool } from './mark';
import { PushTool } from './push';
import { CamTool, SelectTool } from './select';
import type { Tool, ToolDesk } from './tool';
import { MoveTool, RotateTool, ScaleTool } from './transform';

const TOOLS: Readonly<Record<string, new (desk: ToolDesk, name: string) => Tool>> = {
  ...{ select: SelectTool, line: LineTool, rect: RectTool, circle: CircleTool, polygon: CircleTool, arc: ArcTool },
  ...{ push: PushTool, move: MoveTool, rotate: RotateTool, scale: ScaleTool, offset: OffsetTool },
  ...{ erase: EraseTool, paint: PaintTool, tape: TapeTool, dim: DimTool, section: SectionTool },
  ...{ orbit: CamTool, pan: CamTool, zoom: CamTool },
};

export const TOOL_IDS: readonly string[] = Object.keys(TOOLS);

export const makeTool = (desk: ToolDesk, name: string): Tool => new (TOOLS[name] ?? SelectTool)(desk, name);
