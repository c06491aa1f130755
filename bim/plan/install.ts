/// Puts the plan beside the 3D view, and a tab for each storey above them.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../app/state';
import { createDrawMode } from './draw/draw-mode';
import { pickedSizes } from './draw/picked-sizes';
import './plan.css';

export function install(app: HalvynContext): Dispose {
  const mode = createDrawMode(app);
  const { S } = mode.kit;
  app.ST.modelUi = mode;
  mode.extend(pickedSizes(() => mode.kit));
  let opened = false;
  return dispose(
    mode.dispose,
    app.on('active', (entry) => {
      if (entry && !opened) mode.show(true);
      opened = !!entry;
    }),
    app.views.add({
      list: () => (app.cur()?.model.storeys ?? []).map(({ id, name }) => ({ key: `plan:${guidOf(app, id)}`, name, kind: 'plan' })),
      show: (key) => {
        const storey = app.cur()?.model.storeys.find(({ id }) => `plan:${guidOf(app, id)}` === key);
        if (storey) mode.kit.showKind(storey.id);
      },
      current: () => (S.on && S.level ? `plan:${guidOf(app, S.level)}` : null),
    }),
  );
}

function guidOf(app: HalvynContext, id: number): string {
  const { ifc } = app.cur()!;
  return String(ifc.api.file(ifc.mid).attr(id, 'GlobalId') ?? id);
}
