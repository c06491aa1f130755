/// Brings the 3D view's tools into the application: section, looks, measuring and walking.

import { dispose, type Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import type { HalvynContext } from '../core/state';
import { getDisplayUnits, lengthHooks } from '../core/units';
import { mountMeasuring } from './measure/measure-ui';
import { keepBoxMargin, readBoxMargin } from './section/box-margin';
import { buildingTurn } from './section/building-turn';
import { applySection, refitSection, sectionOff, toggleSection } from './section/section-cut';
import { mountSectionPanel } from './section/section-ui';
import { mountSun } from './look/sun-ui';
import { FourViewports } from './panes/viewports-ui';
import { mountSavedViews } from './saved/saved-ui';
import { mountWalking } from './walk/walk-ui';
import { mountRoomView } from './xr/ar-ui';
import { mountHeadset } from './xr/xr-ui';

const ICONS = iconNames('cube', 'box-model-2', 'cube-3d-sphere', 'shadow', 'sphere', 'pencil');
/**
 * Names and icons are paired by position, so `edges` gets the first icon, `cube`, and `ink` the
 * sixth, `pencil`. Both lists must keep the same length and order.
 */
const LOOKS = (['edges', 'shaded', 'wireframe', 'soft', 'clay', 'ink'] as const).map((name, at) => [name, ICONS[at]] as const);

/**
 * Mounts the tools first, because the commands below call into what the mounting returns. Then it
 * registers commands, ribbon entries and event handlers, and hands back one disposer.
 */
export function install(app: HalvynContext): Dispose {
  const { ST, t, commands, ribbon, stage } = app;
  const { viewer } = ST;
  // The reason a command can't run, as text. An empty string means that nothing stands in its way.
  const none = () => (app.cur() ? '' : t('app.why.nomodel'));
  // Less strict than `none`: content in `ST.pc` is enough, even without an active model. Section
  // and measuring use it; walking and the looks ask for a model.
  const nothing = () => (ST.pc?.has() ? '' : none());
  const turnOfBuilding = () => {
    // Looked up at every call, so the angle is that of the model active at that moment. The
    // revision goes along with the model, and without an active model the turn is 0.
    const entry = app.cur();
    return entry ? buildingTurn(entry.model, entry.editor.revision) : 0;
  };
  const section = mountSectionPanel(app, stage.view3d, { lengths: lengthHooks(getDisplayUnits), buildingTurn: turnOfBuilding, boxMargin: readBoxMargin, keepMargin: keepBoxMargin });
  const measuring = mountMeasuring(app);
  ST.measureTools = measuring;
  const walking = mountWalking(app);
  const headset = mountHeadset(app);
  const inRoom = mountRoomView(app);
  const sun = mountSun(app);
  const four = new FourViewports(stage.view3d, () => viewer, t);
  // The workspace is optional here, so a look that changes while there is none is simply not
  // announced.
  viewer.onLookChange = () => ST.workspace?.refresh();
  viewer.onLookFail = () => app.status(t('look.failed'), true);

  /// What is done in the 3D view can be seen there, also when the plan had the stage to itself.
  const shown = (run: () => unknown) => () => {
    // Only the plan layout is changed; any other stays as the user set it. The switch comes before
    // `run`, so the tool starts with the 3D view already on the stage.
    if (stage.layout === 'plan') stage.show('split');
    run();
  };
  const looks = LOOKS.map(([name, icon]) =>
    commands.add({
      id: `look.${name}`,
      label: `look.${name}`,
      icon,
      why: none,
      // Two settings share one row of buttons. While `viewer.look` is `shaded`, the display mode
      // decides, so `edges` can be the pressed one. With look `clay` and display mode `edges`,
      // only `clay` is pressed. Running follows the same split: `edges` and `shaded` set the
      // display mode, the other four set the look.
      pressed: () => (viewer.look === 'shaded' ? viewer.displayMode : viewer.look) === name,
      run: shown(() => (name === 'edges' || name === 'shaded' ? viewer.setDisplayMode(name) : viewer.setLook(name))),
    }),
  );
  // Commands, ribbon entries and event subscriptions stand in one list because the final `dispose`
  // takes them all alike.
  const parts = [
    commands.add({
      id: 'view.section',
      label: 'view.section',
      icon: 'slice',
      why: nothing,
      pressed: () => !!ST.cut,
      run: shown(() => toggleSection(ST)),
    }),
    commands.add({
      id: 'view.section.around',
      label: 'view.section.around',
      icon: 'box',
      keys: 'Shift+X',
      // The first reason that isn't empty wins, so a missing model is reported before an empty
      // selection.
      why: () => none() || (viewer.selection.size ? '' : t('sec.box.nopick')),
      run: shown(() => section.boxRoundPick()),
    }),
    commands.add({ id: 'view.measure', label: 'view.measure', icon: 'ruler-measure', keys: 'M', why: nothing, pressed: () => ST.meas?.mode === 'distance' || app.tool?.id === 'measure-plan', run: () => (ST.measureInPlan && stage.used === 'plan' ? ST.measureInPlan() : measuring.measureOn('distance')) }),
    commands.add({ id: 'view.measure.area', label: 'view.measure.area', icon: 'ruler-measure-2', why: nothing, pressed: () => ST.meas?.mode === 'area', run: shown(() => measuring.measureOn('area')) }),
    commands.add({ id: 'view.walk', label: 'view.walk', icon: 'walk', why: none, pressed: () => !!ST.walking, run: shown(() => walking.walkOn()) }),
    commands.add({ id: 'view.headset', label: 'view.headset', icon: 'cardboards', why: none, pressed: () => !!ST.headset, run: shown(() => headset.toggle()) }),
    commands.add({ id: 'view.ar', label: 'view.ar', icon: 'augmented-reality', why: () => none() || inRoom.why(), pressed: () => app.tool?.id === 'view.ar', run: shown(() => inRoom.open()) }),
    commands.add({ id: 'view.sun', label: 'view.sun', icon: 'sun', why: none, pressed: () => app.tool?.id === 'view.sun', run: shown(() => sun.open()) }),
    ribbon.add({ id: 'view.sun', group: 'look' }),
    commands.add({ id: 'view.four', label: 'view.four', icon: 'layout-grid', why: none, pressed: () => four.wanted === 'four', run: shown(() => four.set(four.wanted === 'four' ? 'single' : 'four')) }),
    ribbon.add({ id: 'view.four', group: 'views' }),
    ribbon.add({ id: 'view.section', group: 'section', big: true }),
    ribbon.add({ id: 'view.section.around', group: 'section' }),
    ...LOOKS.map(([name]) => ribbon.add({ id: `look.${name}`, group: 'look', big: name === 'edges' })),
    ribbon.add({ id: 'view.measure', group: 'measure', big: true }),
    ribbon.add({ id: 'view.measure.area', group: 'measure' }),
    ribbon.add({ id: 'view.walk', group: 'walk', big: true }),
    ribbon.add({ id: 'view.headset', group: 'walk' }),
    ribbon.add({ id: 'view.ar', group: 'walk' }),
    // what an undo took away is not selected any more
    app.on('edit', ({ entry }) => {
      const { selection } = ST.viewer;
      // Keys carry the base of their model: with a base of 1000, key 1042 is looked up in the file
      // as 42.
      const file = entry.ifc.api.file(entry.ifc.mid);
      // Keys of other models are kept unasked, since the edit concerned only this entry and its
      // file knows nothing of them.
      const there = [...selection].filter((key) => app.entryOf(key) !== entry || file.has(key - entry.model.keyBase));
      // `there` is a subset of the selection, so a smaller count means that something fell out.
      // Otherwise the selection isn't set again.
      if (there.length < selection.size) app.select(there);
    }),
    // the model may have grown, and the section counts from its corner
    app.on('edit', () => {
      if (ST.cut) applySection(ST);
      sun.follow();
    }),
    app.on('active', () => {
      // Another active model may be turned differently, and `turnOfBuilding` now answers for that
      // one.
      if (ST.cut) section.syncTurn();
      sun.follow();
    }),
    // the section ends with what it cut
    app.on('models', (models) => (models.length || ST.pc?.has() ? refitSection(ST) : ST.cut && sectionOff(ST))),
  ];
  const saved = mountSavedViews(app);
  // The four panes are put back to a single one as part of the teardown.
  return dispose(...looks, ...parts, section.dispose, measuring.dispose, saved.dispose, () => four.set('single'));
}
