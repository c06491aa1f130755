/// Street maps and aerial pictures under the building. Everything heavy, the projections above all, is loaded when the
/// person first asks for maps, or when a model is opened that has some.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { mapListText } from './map-list';
import type { BimMaps } from './maps-bim';
import './maps.css';

declare module '../../core/state' {
  interface State {
    maps?: BimMaps; // once they are loaded
    ensureMaps?(): Promise<BimMaps>;
  }
}

declare global {
  var halvynMaps: BimMaps | undefined;
}

/// `placing` is the command by which a building gets its place on the earth.
export function installMaps(app: HalvynContext, placing = 'site.position'): Dispose {
  const { ST, stage, commands, ribbon, t } = app;
  let loading: Promise<BimMaps> | null = null;

  /// The map layers, set up once. Everybody waits for the same loading; after a failure the next call tries again.
  const ensureMaps = (): Promise<BimMaps> =>
    (loading ??= import('./maps-bim')
      .then(({ installBimMaps }) => installBimMaps(app, { plan: stage.plan, view3d: stage.view3d }))
      .then((maps) => (globalThis.halvynMaps = ST.maps = maps))
      .catch((error: unknown) => {
        loading = null;
        throw error;
      }));
  ST.ensureMaps = ensureMaps;

  return dispose(
    commands.add({
      id: 'view.maps',
      label: 'mapl.title',
      tip: 'mapl.tip',
      icon: 'map',
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      async run() {
        const [maps, { openMaps }] = await Promise.all([ensureMaps(), import('./maps-ui')]);
        await openMaps(app, maps, placing);
      },
    }),
    ribbon.add({ id: 'view.maps', group: 'look', more: true }),
    ribbon.add({ id: 'view.maps', group: 'site' }), // beside the building's place, which it needs
    app.on('active', (entry) => {
      if (entry && !loading && mapListText(writerOf(entry))) void ensureMaps().catch((error: unknown) => console.error('Maps could not be loaded.', error));
    }),
    () => void loading?.then((maps) => maps.dispose()),
  );
}
