/// The building in the plan editor: its elements as records, whose the picked ones are, and deleting them.

import type { HalvynContext } from '../../core/state';
import { ceilingZ } from '../../floors/ceilings/ceiling-height';
import type { DrawExtension, DrawKit, ModelUi } from '../../plan/draw/kit';
import type {} from './kit';
import { deletePicked, pickedRecord, pickSnapshot } from './picking';
import { rehearsal } from './rehearsal';
import { liveSnapshot } from './snapshot';

/**
 * Adds picking and deleting to the `ui` it is given, and returns the extension that keeps the
 * snapshot in `S.data`.
 */
export function buildingInPlan(app: HalvynContext, ui: ModelUi): DrawExtension {
  const { ST } = app;
  const { kit } = ui;
  const { S } = kit;
  S.data = null;
  // Worked out anew at each call, so it follows the selection.
  const picked = () => pickedRecord(kit, ui.extensions, app.nameOf);
  const members = {
    pickedElements: picked,
    ceilingZ: (storey: number, x: number, y: number) => (ST.editor ? ceilingZ(ST.editor, storey, x, y) : null),
  } satisfies Partial<DrawKit>;
  Object.assign(ui, {
    ...members,
    wallsPicked: () => picked().walls,
    edit(command) {
      // False tells the caller that nothing was done here, for another command or an empty
      // selection.
      if (command !== 'delete' || !ST.viewer.selection.size) return false;
      deletePicked(kit, picked());
      return true;
    },
  } satisfies Partial<ModelUi>);
  return {
    tools: [],
    members,
    // Drops the snapshot; `readModel` makes a new one once there are an editor and wall records.
    turned: () => (S.data = null),
    readModel() {
      if (ST.editor && kit.wallRecords) S.data = liveSnapshot(ST.editor, kit.wallRecords);
    },
    // The first step looks at `S.data` when it runs, so it does nothing if the snapshot has gone
    // by then.
    warm: () => [() => S.data && pickSnapshot(S.data), ...rehearsal()],
  };
}
