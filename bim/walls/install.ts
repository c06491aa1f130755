/// Brings the tools for what sits in walls, for their corners, and for walls that go up to a roof or a floor.

import { dispose, type Dispose } from '../../base/dispose';
import { menu } from '../../shell/dialogs/menu';
import { iconNames } from '../../shell/icons/icon';
import type { HalvynContext } from '../app/state';
import { attachChoices } from './shapes/surfaces';
import { setWallsShape } from './shapes/shape-ops';
import { cornerTool } from './tools/corner-tool';
import { cutOuts, cutOutSection } from './tools/cut-outs';
import { holeTool } from './tools/hole-tool';

const [top, base, holeIcon, nicheIcon, cornerIcon] = iconNames('arrow-bar-to-up', 'arrow-bar-to-down', 'building-arch', 'box-model-2', 'border-corner-square');
const attachIcons = { top, base };

export function install(app: HalvynContext): Dispose {
  const ui = app.ST.modelUi;
  if (!ui) return () => {};
  const { t } = app;
  const kit = () => ui.kit;
  const holes = cutOuts(kit);
  ui.extend(holes);
  ui.extend(holeTool(kit, 'hole'));
  ui.extend(holeTool(kit, 'niche'));
  ui.extend(cornerTool(kit));
  const tool = (name: string, id: string, label: string, icon: string, group: string) => [
    app.commands.add({
      id, label, icon,
      run: () => kit().setTool(kit().S.tool === name ? 'select' : name),
      pressed: () => kit().S.tool === name,
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
    }),
    app.ribbon.add({ id, group }),
  ];

  /// Offers what the picked walls can go up to, or stand on.
  const attach = (end: 'top' | 'base') => {
    const guids = ui.wallsPicked();
    const key = end === 'top' ? 'attachTop' : 'attachBase';
    const set = (guid: string) => kit().commit(setWallsShape(guids, { [key]: guid }), { label: t('wall'), verb: t('model.verb.changed'), select: kit().selectedKeys() });
    const choices = attachChoices(kit().writer()).filter((choice) => choice[end]);
    const { x, y } = ui.planRect();
    menu({ x: x + 16, y: y + 16 }, t(`wall.attach.${end}`), [
      ...choices.map(({ guid, label }) => ({ label, action: () => set(guid) })),
      { label: t('wall.attach.none'), action: () => set(''), line: choices.length > 0 },
    ]);
  };
  const attaching = (['top', 'base'] as const).flatMap((end) => [
    app.commands.add({
      id: `wall.attach-${end}`,
      label: `wall.attach.${end}`,
      icon: attachIcons[end],
      run: () => attach(end),
      why: () => (!app.cur() ? t('app.why.nomodel') : ui.wallsPicked().length ? '' : t('wall.attach.why')),
    }),
    app.ribbon.add({ id: `wall.attach-${end}`, group: 'walls', more: true }),
  ]);

  return dispose(
    ...tool('hole', 'wall.opening', 'wshape.opening', holeIcon, 'walls'),
    ...tool('niche', 'wall.niche', 'niche.name', nicheIcon, 'walls'),
    ...tool('wcorner', 'wall.corner', 'walls.tool.corner', cornerIcon, 'modify'),
    ...attaching,
    app.properties.section({ id: 'cut-outs', order: 10, content: cutOutSection(app, kit, holes.read) }),
  );
}
