/// Brings the tools for what sits in walls, for their corners, and for walls that go up to a roof or a floor.

import { dispose, type Dispose } from '../../base/dispose';
import { menu } from '../../shell/dialogs/menu';
import { iconNames } from '../../shell/icons/icon';
import { officeTextHeight } from '../core/office/store';
import type { HalvynContext } from '../core/state';
import { steps } from '../model/following';
import { elementsToOpenings, openingToElement } from './openings/opening-ops';
import { halfWallProps, halfWallTool } from './half/half-wall-ui';
import { followGround } from './shapes/ground';
import { attachChoices } from './shapes/surfaces';
import { setWallsShape } from './shapes/shape-ops';
import { cornerTool, freeEndsTool } from './tools/corner-tool';
import { curtainFaceTool } from './tools/curtain-face-tool';
import { curtainGridTool, mullionTool } from './tools/curtain-grid-tools';
import { curtainSection, curtainTool } from './tools/curtain-tool';
import { cutOuts, cutOutSection } from './tools/cut-outs';
import { installDrawing } from './tools/drawing-ui';
import { moreProperties } from './tools/more-properties';
import { wallsInPlan } from './plan/walls-in-plan';
import { DIMENSION_HEIGHT } from './dimension-text';
import { dimensionSection, dimensionTool } from './tools/dimension-tool';
import { holeTool } from './tools/hole-tool';
import { openingStyleSection } from './tools/opening-styles';
import { rollover } from './tools/rollover';
import { segmentTool } from './tools/segment-tool';
import { shapeTool } from './tools/shape-tool';
import { swapSection } from './types/swap-ui';
import { wallSchedules } from './tools/wall-schedules';
import { upgradeOnOpening } from './upgrade';

/**
 * The names are matched to the constants by position, so a new icon has to go into both lists at
 * the same place.
 */
const [top, base] = iconNames('arrow-bar-to-up', 'arrow-bar-to-down');
const [holeIcon, nicheIcon, cornerIcon, curtainIcon] = iconNames('building-arch', 'box-model-2', 'border-corner-square', 'curtain-wall');
const [arcIcon, halfIcon] = iconNames('vector-spline', 'half-wall');
const [dimensionIcon, faceIcon, shapeIcon] = iconNames('arrow-autofit-width', 'border-sides', 'hexagon');
const [endsIcon, segmentIcon] = iconNames('unlink', 'border-all-split-vertical');
const [byFaceIcon, gridIcon, mullionIcon] = iconNames('cube-unfolded', 'table-plus', 'table-column');
const attachIcons = { top, base };
// This is set when the module loads, not by install, and the dispose that install returns leaves
// it in place.
steps.wallsOnGround = followGround;

/**
 * Registers extensions, commands, ribbon entries and property sections with the app. Without a
 * model UI nothing is registered, and the caller still gets a function that it can call to
 * dispose. The extensions go in first, because the sections further down need the readers of the
 * cut-outs and of the dimension tool.
 */
export function install(app: HalvynContext): Dispose {
  const ui = app.ST.modelUi;
  if (!ui) return () => {};
  const { t } = app;
  // A getter and not a value: each tool and command asks for the kit when it runs, so it works on
  // the one that the UI holds at that moment.
  const kit = () => ui.kit;
  const drawn = wallsInPlan(app, kit);
  ui.extend(drawn.extension); // before all others, since they draw over it
  const stopDrawing = installDrawing(app, ui);
  // One instance serves both hole tools and the cut-outs section, which all take its read
  // function. A second instance would give them separate readers.
  const holes = cutOuts(kit);
  ui.extend(holes);
  ui.extend(wallSchedules(kit));
  ui.extend(rollover(kit));
  ui.extend(holeTool(kit, 'hole', holes.read));
  ui.extend(holeTool(kit, 'niche', holes.read));
  ui.extend(cornerTool(kit));
  ui.extend(freeEndsTool(kit));
  ui.extend(segmentTool(kit));
  ui.extend(shapeTool(kit, 'warc'));
  ui.extend(shapeTool(kit, 'wshape'));
  ui.extend(halfWallTool(kit));
  ui.extend(halfWallProps(kit));
  ui.extend(curtainTool(kit));
  ui.extend(curtainGridTool(kit));
  ui.extend(mullionTool(kit));
  ui.extend(curtainFaceTool(app, kit));
  // The height is looked up at each call, so a change of the office's text height counts from the
  // next call. The constant steps in only for null or undefined, so a height of 0 would be kept.
  const dimensions = dimensionTool(kit, () => officeTextHeight(app.cur(), 'dimension') ?? DIMENSION_HEIGHT);
  ui.extend(dimensions);
  // Adds a command and its ribbon entry under one id and returns both disposers, which the list at
  // the end spreads. The name is the kit's name for the tool, while id is the command's: 'warc' is
  // started by 'wall.arc'.
  const tool = (name: string, id: string, label: string, icon: string, group: string, more = false) => [
    app.commands.add({
      id, label, icon,
      // Running the command of the active tool goes back to 'select', so the same button switches
      // the tool on and off.
      run: () => kit().setTool(kit().S.tool === name ? 'select' : name),
      pressed: () => kit().S.tool === name,
      why: () => (app.cur() ? kit().whyTool(name) : t('app.why.nomodel')),
    }),
    app.ribbon.add({ id, group, more }),
  ];

  /// Offers what the picked walls can go up to, or stand on.
  const attach = (end: 'top' | 'base') => {
    // The walls are taken when the menu opens, so a choice applies to these even if the selection
    // changes before the click. The keys to select afterwards are read only at the commit.
    const guids = ui.wallsPicked();
    const key = end === 'top' ? 'attachTop' : 'attachBase';
    const set = (guid: string) => kit().commit(setWallsShape(guids, { [key]: guid }), { label: t('wall'), verb: t('model.verb.changed'), select: kit().selectedKeys() });
    const choices = attachChoices(kit().writer()).filter((choice) => choice[end]);
    const { x, y } = ui.planRect();
    // The entry for none commits an empty string under the same key as the others. It asks for a
    // line only when there are choices above it.
    menu({ x: x + 16, y: y + 16 }, t(`wall.attach.${end}`), [
      ...choices.map(({ guid, label }) => ({ label, action: () => set(guid) })),
      { label: t('wall.attach.none'), action: () => set(''), line: choices.length > 0 },
    ]);
  };
  // Each end gives a command and a ribbon entry, so this is a flat list of four disposers.
  const attaching = (['top', 'base'] as const).flatMap((end) => [
    app.commands.add({
      id: `wall.attach-${end}`,
      label: `wall.attach.${end}`,
      icon: attachIcons[end],
      run: () => attach(end),
      // The missing model is reported first; an empty string means that nothing stands in the way.
      why: () => (!app.cur() ? t('app.why.nomodel') : ui.wallsPicked().length ? '' : t('wall.attach.why')),
    }),
    app.ribbon.add({ id: `wall.attach-${end}`, group: 'walls', more: true }),
  ]);

  /// The one wall or curtain system that is picked.
  const faceOf = (): { kind: 'wall' | 'curtain'; guid: string } | null => {
    // Picked walls take precedence: with two of them the answer is null, even if a curtain system
    // is selected too.
    const [guid, ...others] = ui.wallsPicked();
    if (guid) return others.length ? null : { kind: 'wall', guid };
    const entry = app.cur();
    const [key, ...more] = kit().selectedKeys();
    // The key is compared with undefined because 0 is a number like any other and would fail a
    // plain truth test.
    if (!entry || key === undefined || more.length) return null;
    const file = entry.ifc.api.file(entry.ifc.mid);
    const id = key - kit().kb;
    return file.type(id) === 'IFCCURTAINWALL' ? { kind: 'curtain', guid: String(file.attr(id, 'GlobalId')) } : null;
  };
  const editFace = async () => {
    // The face is settled before the editor's module loads, so a change of selection during the
    // load doesn't alter which one opens.
    const face = faceOf();
    if (face?.kind === 'wall') await (await import('./elevation/wall-face-ui')).openWallFace(kit, face.guid);
    else if (face) await (await import('./elevation/curtain-face-ui')).openCurtainFace(kit, face.guid);
  };

  /// Holes and doors or windows become each other, in the same place and size.
  const hole = () => {
    // Only a single picked hole counts; with none or several the result is null, and the commands
    // below give their reason.
    const [picked, ...others] = kit().pickedElements().ext.filter(({ it }) => it.kind === 'hole');
    return picked && !others.length ? picked.it.guid : null;
  };
  const becoming = (kind: 'door' | 'window') =>
    app.commands.add({
      id: `opening.to${kind}`, label: `opening.to${kind}`, icon: kind,
      // The assertion relies on the check in why, which gives a reason whenever there isn't
      // exactly one hole.
      run: () => kit().commit(openingToElement(hole()!, kind), { label: t(kind), verb: t('model.verb.changed') }),
      why: () => (!app.cur() ? t('app.why.nomodel') : hole() ? '' : t('opening.toelement.why')),
    });

  // The arguments are evaluated in order, so building this list is what registers the commands,
  // sections and ribbon entries. Whatever is added here must return its disposer, or it would
  // outlast the rest.
  return dispose(
    drawn.dispose,
    stopDrawing,
    upgradeOnOpening(app),
    app.properties.section({ id: 'wall-more', order: 25, content: moreProperties(app, kit) }),
    becoming('door'),
    becoming('window'),
    app.commands.add({
      id: 'opening.tohole', label: 'opening.tohole', icon: holeIcon,
      // Unlike the way back, which takes one hole at a time, this turns all picked openings into
      // holes in one commit.
      run: () => kit().commit(elementsToOpenings(kit().pickedElements().openings), { label: t('wshape.opening'), verb: t('model.verb.changed') }),
      why: () => (!app.cur() ? t('app.why.nomodel') : kit().pickedElements().openings.length ? '' : t('opening.tohole.why')),
    }),
    ...['opening.todoor', 'opening.towindow', 'opening.tohole'].map((id) => app.ribbon.add({ id, group: 'walls', more: true })),
    ...tool('warc', 'wall.arc', 'walls.tool.arc', arcIcon, 'walls'),
    ...tool('wshape', 'wall.shape', 'walls.tool.shape', shapeIcon, 'walls'),
    ...tool('halfwall', 'wall.half', 'model.hw', halfIcon, 'walls', true),
    ...tool('curtain', 'wall.curtain', 'curtain.system', curtainIcon, 'walls'),
    ...tool('byface', 'wall.curtain-face', 'curtain.tool.face', byFaceIcon, 'walls', true),
    ...tool('curtaingrid', 'wall.curtain-grid', 'curtain.tool.grid', gridIcon, 'walls', true),
    ...tool('mullion', 'wall.mullions', 'curtain.tool.mullion', mullionIcon, 'walls', true),
    ...tool('hole', 'wall.opening', 'wshape.opening', holeIcon, 'walls'),
    ...tool('niche', 'wall.niche', 'niche.name', nicheIcon, 'walls', true),
    ...tool('wcorner', 'wall.corner', 'walls.tool.corners', cornerIcon, 'modify', true),
    ...tool('wdisjoin', 'wall.ends', 'walls.tool.ends', endsIcon, 'modify', true),
    ...tool('wsegment', 'wall.segment', 'walls.tool.segment', segmentIcon, 'modify', true),
    ...tool('wdim', 'wall.dimension', 'walls.dim.title', dimensionIcon, 'walls', true),
    app.ribbon.add({ id: 'wall.dimension', group: 'dimensions', big: true }),
    ...attaching,
    app.commands.add({
      id: 'wall.types', label: 'assembly.title', tip: 'assembly.tip', icon: 'stack-2',
      // The picked walls are read after the module has loaded. None need be picked, since only a
      // model is asked for.
      run: async () => (await import('./types/assembly-ui')).openWallTypes(app, ui.wallsPicked()),
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'wall.types', group: 'walls' }),
    app.commands.add({
      id: 'wall.face', label: 'face.edit', icon: faceIcon,
      run: () => editFace(),
      why: () => (!app.cur() ? t('app.why.nomodel') : faceOf() ? '' : t('face.edit.why')),
    }),
    app.ribbon.add({ id: 'wall.face', group: 'walls', more: true }),
    app.properties.section({ id: 'opening-style', order: 22, content: openingStyleSection(app, kit) }),
    app.properties.section({ id: 'type-swap', order: 21, content: swapSection(app, kit) }),
    app.properties.section({ id: 'wall-dimension', order: 10, content: dimensionSection(app, kit, dimensions.read) }),
    app.properties.section({ id: 'curtain', order: 10, content: curtainSection(app, kit) }),
    app.properties.section({ id: 'cut-outs', order: 10, content: cutOutSection(app, kit, holes.read) }),
  );
}
