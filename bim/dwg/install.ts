/// What drawings and the other applications of the suite bring to an open model: the way to the detailing
/// application, where the page names one. The drawing window is opened by the files themselves.

import { dispose, type Dispose } from '../../base/dispose';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import { itemFiles, type ItemFiles } from '../library/item-files';
import { cadReader } from '../underlay/cad-reader';
import { detailingApplication, handIfc } from './handoffs';

/// The blocks of drawings are things to place.
const blocks: ItemFiles = {
  extensions: ['.dwg', '.dxf'],
  async read(file) {
    const [{ drawingKind, parseDrawing }, { drawingItems }] = await Promise.all([import('./read-drawing'), import('./blocks-as-items')]);
    const { model } = await parseDrawing(file, drawingKind(file.name) ?? 'dxf');
    const { items, notes } = drawingItems(model);
    return { notes, items: items.map((item) => ({ item, meta: { library: 'file', sourceFile: file.name, standInHeight: STAND_IN }, free: true })) };
  },
};
const STAND_IN = 900; // mm: a drawing says nothing of heights

export function install(app: HalvynContext): Dispose {
  itemFiles.push(blocks);
  cadReader.read = async (file, kind) => (await (await import('./read-drawing')).parseDrawing(file, kind)).model;
  const drop = () => void itemFiles.splice(itemFiles.indexOf(blocks), 1);
  const to = detailingApplication();
  if (!to) return drop;
  app.ribbon.add({ id: 'model.detail', group: 'export' });
  return dispose(drop, app.commands.add({
    id: 'model.detail',
    label: 'handoff.ifc',
    icon: 'external-link',
    why: () => (app.cur() ? '' : t('app.why.nomodel')),
    run: () => handIfc(app, to),
  }));
}
