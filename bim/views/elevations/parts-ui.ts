/// All that works in elevations and sections, loaded when one is first opened.

import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import type { DrawingWindow } from '../drawings/drawing-ui';
import type { ProjectViews } from '../project-views';
import { elevationEditor } from './editor-ui';
import { elevationGuides } from './guides-ui';

export function joinElevations(app: HalvynContext, views: ProjectViews, kit: () => DrawKit, window: DrawingWindow): void {
  // guides first: while they are laid, nothing else takes the pointer
  window.join(elevationGuides(app, views, kit, window));
  window.join(elevationEditor(app, views, kit, window));
}
