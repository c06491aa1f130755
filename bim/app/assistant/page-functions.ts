/// Two functions on the page, for assistants that drive the browser itself.

import type { HalvynContext } from '../../core/state';

declare global {
  /// The key of the first element of exactly that name, else of the storey.
  var halvynKeys: ((name: string, model?: number) => number | undefined) | undefined;
  /// Shows or hides elements in the 3D view, and gives how many were found.
  var halvynSetVisible: ((guids: readonly string[], visible: boolean) => number) | undefined;
}

export function installPageFunctions(app: HalvynContext): void {
  const { ST } = app;
  globalThis.halvynKeys = (name, index) => {
    const entry = index === undefined ? app.cur() : app.models.find(({ mi }) => mi === index);
    if (!entry) return undefined;
    const { ifc, model } = entry;
    const file = ifc.api.file(ifc.mid);
    const called = (id: number) => file.attr(id, 'Name') === name;
    const id = [...model.classOf.keys()].find(called) ?? model.storeys.find((storey) => called(storey.id))?.id;
    return id === undefined ? undefined : model.keyBase + id;
  };
  globalThis.halvynSetVisible = (guids, visible) => {
    const entry = app.cur();
    if (!entry || ST.mode !== 'ifc') return 0;
    const w = ST.modelUi!.kit.writer();
    const keys = guids.flatMap((guid) => w.productByGuid(guid) ?? []).map((id) => entry.model.keyBase + id);
    const { viewer } = ST;
    if (visible) viewer.vis.unhide(keys);
    else {
      viewer.vis.hide(keys);
      if (keys.some((key) => viewer.selection.has(key))) {
        ST.pickToken++;
        app.select([]);
      }
    }
    viewer.applyVisibility();
    app.properties.refresh();
    return keys.length;
  };
}
