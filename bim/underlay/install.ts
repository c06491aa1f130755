/// Pictures to trace. What shows them is loaded with the first one, or with a model that has some.

import { dispose, type Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import type { HalvynContext, ModelEntry } from '../core/state';
import type { Underlays } from './underlay-ui';
import './underlay.css';

const [pictureIcon, pasteIcon] = iconNames('photo', 'photo-plus');

export function install(app: HalvynContext): Dispose {
  const { ST, t } = app;
  let room: Promise<Underlays> | null = null;
  const load = () =>
    (room ??= import('./underlay-ui').then(({ underlays }) => {
      const made = underlays(app, () => ST.modelUi!.kit);
      ST.modelUi!.kit.buildScene();
      return made;
    }));
  const follow = (entry: ModelEntry | null) => {
    const file = entry?.ifc.api.file(entry.ifc.mid);
    if (file?.ofType('IFCANNOTATION').some((id) => file.attr(id, 'ObjectType') === 'Orvane_Picture')) void load();
  };
  return dispose(
    app.on('active', follow),
    app.commands.add({ id: 'underlay.picture', label: 'pic.insert', tip: 'pic.insert.tip', icon: pictureIcon, why: () => (app.cur() ? '' : t('app.why.nomodel')), run: async () => (await load()).insert() }),
    // the keys are those of pasting elements, which go first when some were copied
    app.commands.add({ id: 'underlay.paste', label: 'pic.paste', tip: 'pic.paste.tip', icon: pasteIcon, keys: 'Ctrl+V', why: () => (app.cur() ? '' : t('app.why.nomodel')), run: async () => (await load()).paste() }),
    app.ribbon.add({ id: 'underlay.picture', group: 'place', more: true }),
    app.ribbon.add({ id: 'underlay.paste', group: 'import', more: true }),
    app.ribbon.add({ id: 'underlay.picture', group: 'import' }),
    () => void room?.then((made) => made.dispose()),
  );
}
