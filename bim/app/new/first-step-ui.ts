/// What an empty building shows in its plan: that it is empty, and the first step. It leaves with the first
/// tool in hand.

import type { Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { soon } from '../../../shell/workspace/soon';
import { runTool } from '../adapter';
import type { Core } from '../context';

const FIRST = 'wall.draw';
const [wallIcon] = iconNames('wall');

export function installFirstStep(core: Core): Dispose {
  const { app } = core;
  const begin = h('button', { type: 'button', class: 'button', onclick: () => void runTool(core, FIRST, 'plan') }, icon(wallIcon, 'small'), t('new.first.walls'));
  const element = h('div', { class: 'empty first-step', hidden: true }, h('p', null, t('new.first')), begin);
  app.stage.plan.append(element);
  const show = soon(() => {
    const entry = app.cur();
    // a picture to trace, something drawn or a linked building is a beginning too
    const begun = () => app.models.some(({ model }) => model.classOf.size > 0) || entry!.ifc.api.file(entry!.ifc.mid).ofType('IFCANNOTATION').length > 0;
    element.hidden = !entry || !!app.tool || !app.commands.get(FIRST) || begun();
  });
  const events = (['active', 'models', 'edit', 'tool'] as const).map((event) => app.on(event, show));
  return () => {
    for (const off of events) off();
    element.remove();
  };
}
