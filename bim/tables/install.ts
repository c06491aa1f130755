/// Tables over the model's elements and the project's own records: what was found as a sheet to type in, marks
/// by rule, and property sets of the project's own. Dialogs are loaded when they are first opened.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { installFindTable } from './found/find-table-ui';
import { linkedModels } from '../links/linked-models';
import { linkedPlans } from '../links/linked-plans';
import { linksInView } from '../links/links-in-view';
import { linkedWalls } from '../links/linked-walls';
import { linkPlacer } from '../links/place-link-ui';
import './tables.css';

export function install(app: HalvynContext): Dispose {
  const { commands, ribbon } = app;
  const why = () => (app.cur() ? '' : app.t('app.why.nomodel'));
  const links = linkedModels(app);
  const modelUi = app.ST.modelUi!;
  app.ST.linksInView = linksInView(app, links);
  const placer = linkPlacer(app, () => modelUi.kit, links);
  modelUi.extend(linkedPlans(app, () => modelUi.kit, links));
  modelUi.extend(placer);
  const walls = linkedWalls(app, () => modelUi.kit, links);
  modelUi.extend(walls.extension);
  return dispose(
    links.dispose,
    walls.dispose,
    // shown, hidden, added or closed
    app.on('models', () => modelUi.kit.buildScene()),
    commands.add({ id: 'model.links', label: 'links.title', tip: 'links.tip', icon: 'link', why, run: async () => (await import('../links/linked-models-ui')).openLinks(app, links, placer) }),
    ribbon.add({ id: 'model.links', group: 'models' }),
    installFindTable(app),
    commands.add({ id: 'model.number', label: 'nr.title', tip: 'nr.tip', icon: 'list-numbers', why, run: async () => (await import('./numbering/number-rules-ui')).openNumbering(app) }),
    ribbon.add({ id: 'model.number', group: 'data' }),
    commands.add({ id: 'model.ownsets', label: 'ops.title', tip: 'ops.tip', icon: 'forms', why, run: async () => (await import('./own-sets/own-psets-ui')).openOwnSets(app) }),
    ribbon.add({ id: 'model.ownsets', group: 'data' }),
  );
}
