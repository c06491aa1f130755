/// Everything that can be done with the open model, as commands: the tools, groups, editing, views and files.

import { busy } from '../../shell/busy/busy';
import type { Commands } from '../../shell/commands/commands';
import { say } from '../../shell/dialogs/message';
import type { Host } from '../../shell/files/host';
import { sendHandoff } from '../../shell/files/handoff';
import { iconNames } from '../../shell/icons/icon';
import { t } from '../../shell/texts/i18n';
import { VIEWS } from '../../shell/view/camera';
import { viewForTarget } from '../../shell/view/cube-geometry';
import { exportIFCReport } from '../exchange/ifc-report';
import { exportMTL, exportOBJ } from '../exchange/obj';
import { exportSTL } from '../exchange/stl';
import { explode } from '../geometry/merge';
import { faceWithEdges, isolateSel, type Item } from '../geometry/selection';
import { MeshDef } from '../geometry/mesh-def';
import { type ModifierKind, suiting } from '../geometry/modifiers';
import { softenEdges } from '../geometry/surface';
import { ENDING } from '../model/file';
import { BENDABLE, ensureMesh, finerMesh, fromMesh, settleMesh, toMesh } from '../model/mesh-edit';
import type { Model } from '../model/model';
import type { Tools } from '../tools/controller';
import { deleteItems } from '../tools/edit';
import { BEAM_DEFAULT_CAP } from '../view/beams';
import type { View3D, ViewState, ViewStyle } from '../view/view3d';
import type { Clipboard } from './clipboard-ui';
import type { Panes } from './panes-ui';
import type { askPicture } from './picture-ui';
import { MODIFIER_ICONS, TOOL_ICONS } from './ribbon-plan';

export interface Desk {
  model: Model;
  tools: Tools;
  clipboard: Clipboard;
  view: View3D;
  commands: Commands;
  host: Host;
  state: ViewState;
  setSel(items: Item[]): void;
  setPath(path: number[]): void;
  save(as?: boolean): Promise<boolean>;
  create(): Promise<void>;
  close(): Promise<void>;
  isOpen(): boolean;
  name(): string;
  unsaved(): boolean;
  follow(): void;
  setStyle(style: Partial<ViewStyle>): void;
  panes: Panes;
  askPicture: typeof askPicture;
  keepScene(): void;
  addTag(): void;
  report(): void;
  import(): Promise<void>;
}

const KEYS: Readonly<Record<string, string>> = {
  ...{ select: 'Space', line: 'L', rect: 'R', circle: 'C', arc: 'A', push: 'P', move: 'M', rotate: 'Q', scale: 'S', offset: 'F' },
  ...{ erase: 'E', paint: 'B', tape: 'T', dim: 'D', orbit: 'O', pan: 'H', zoom: 'Z' },
};

iconNames('arrow-back-up', 'arrow-forward-up', 'trash', 'eye-off', 'eye', 'scissors', 'copy', 'clipboard', 'select-all', 'wave-sine', 'flip-horizontal', 'cube', 'packages', 'package', 'login', 'logout', 'copy-plus', 'focus-centered');
iconNames('file-vector', 'lamp', 'restore', 'eye-search', 'triangles', 'grid-4x4', 'file-import', 'device-floppy', 'folder-open', 'file-plus', 'file-export', 'photo', 'building', 'camera', 'tag', 'square-toggle', 'axis-x', 'section', 'x', 'file-3d', 'line-dashed', 'cube-3d-sphere', 'square', 'shadow', 'report', 'layout-columns', 'eyeglass', 'magnet');

export function addCommands(desk: Desk): void {
  const { model, tools, view, commands, host, state } = desk;
  const open = () => (desk.isOpen() ? '' : t('wexlan.why.closed'));
  const some = (...kinds: Item['t'][]) => () => open() || (state.sel.some((item) => !kinds.length || kinds.includes(item.t)) ? '' : t('wexlan.why.selection'));
  const one = () => open() || (state.sel.length === 1 && state.sel[0].t === 'i' ? '' : t('wexlan.why.group'));
  const add = (id: string, label: string, icon: string, run: () => unknown, { why = open, keys, pressed, tip }: { why?: () => string; keys?: string | string[]; pressed?: () => boolean; tip?: string } = {}) =>
    commands.add({ id, label, icon, run, why, keys, pressed, tip });

  for (const [tool, icon] of Object.entries(TOOL_ICONS)) {
    add(`tool.${tool}`, `wexlan.tool.${tool}`, icon, () => tools.set(tool), { keys: KEYS[tool], pressed: () => tools.name === tool, tip: `wexlan.tip.${tool}` });
  }

  for (const name of ['move', 'rotate', 'scale'] as const) {
    add(`tool.grab-${name}`, `wexlan.grab.${name}`, TOOL_ICONS[name], () => tools.grab(name), { keys: `Shift+${KEYS[name]}`, why: some('e', 'f', 'i'), tip: 'wexlan.tip.grab' });
  }
  add('tool.snapping', 'wexlan.snapping', 'magnet', () => {
    tools.snapping = !tools.snapping;
    tools.tool.relock();
    desk.setStyle({});
  }, { keys: 'X', pressed: () => tools.snapping, tip: 'wexlan.tip.snapping' });

  add('edit.undo', 'wexlan.undo', 'arrow-back-up', () => {
    const step = model.undo();
    if (step) say(t('wexlan.undone', { what: step.label }), 'done');
    desk.follow();
  }, { keys: 'Ctrl+Z', why: () => (model.canUndo || tools.tool.busy ? '' : t('wexlan.why.undo')) });
  add('edit.redo', 'wexlan.redo', 'arrow-forward-up', () => {
    const step = model.redo();
    if (step) say(t('wexlan.redone', { what: step.label }), 'done');
    desk.follow();
  }, { keys: ['Ctrl+Y', 'Ctrl+Shift+Z'], why: () => (model.canRedo ? '' : t('wexlan.why.redo')) });

  // ---- the selection

  add('edit.delete', 'wexlan.delete', 'trash', () => deleteItems(tools, state.sel, t('wexlan.undo.delete')), { keys: ['Delete', 'Backspace'], why: some() });
  add('edit.all', 'wexlan.all', 'select-all', () => {
    const { def } = tools.ctx();
    desk.setSel([...[...def.faces.keys()].map((id): Item => ({ t: 'f', id })), ...[...def.edges.keys()].map((id): Item => ({ t: 'e', id })), ...[...def.insts.keys()].map((id): Item => ({ t: 'i', id }))]);
  }, { keys: 'Ctrl+A' });
  add('edit.hide', 'wexlan.hide.selected', 'eye-off', () => {
    const items = [...state.sel];
    tools.step(t('m3d.undo.hide'), (def) => {
      for (const { t: kind, id } of items) {
        const each = kind === 'e' ? def.edges.get(id) : kind === 'f' ? def.faces.get(id) : kind === 'i' ? def.insts.get(id) : null;
        if (each) each.hidden = true;
      }
    });
    desk.setSel([]);
  }, { why: some('e', 'f', 'i') });
  add('edit.isolate', 'wexlan.isolate', 'eye-search', () => {
    const items = [...state.sel];
    const count = tools.step(t('wexlan.isolate'), (def) => isolateSel(def, items));
    if (count) say(t('wexlan.isolated', { n: count }));
  }, { why: some('e', 'f', 'i'), tip: 'wexlan.tip.isolate' });
  add('edit.unhide', 'wexlan.unhide', 'eye', () => {
    tools.step(t('wexlan.undo.show'), (def) => {
      for (const list of [def.edges, def.faces, def.insts]) for (const each of list.values()) delete each.hidden;
    });
  }, { why: () => open() || ([tools.ctx().def].some((def) => [def.edges, def.faces, def.insts].some((list) => [...list.values()].some((each) => each.hidden))) ? '' : t('wexlan.why.hidden')) });
  add('edit.soften', 'wexlan.soften', 'wave-sine', () => {
    const items = [...state.sel];
    tools.step(t('m3d.undo.soften'), (def) => {
      const edges = new Set(items.flatMap((item) => (item.t === 'e' ? [item.id] : item.t === 'f' ? faceWithEdges(def, item.id).filter((each) => each.t === 'e').map(({ id }) => id) : [])));
      // all soft already: hard again
      const soft = [...edges].every((id) => def.edges.get(id)?.soft);
      softenEdges(def, [...edges], soft ? 0 : 60);
    });
  }, { why: some('e', 'f') });
  add('edit.reverse', 'wexlan.reverse', 'flip-horizontal', () => {
    const items = [...state.sel];
    tools.step(t('wexlan.undo.reverse'), (def) => {
      for (const { t: kind, id } of items) if (kind === 'f') for (const loop of def.faces.get(id)?.loops ?? []) loop.reverse();
    });
  }, { why: some('f') });

  add('edit.copy', 'wexlan.copy', 'copy', () => desk.clipboard.copy(), { keys: 'Ctrl+C', why: some('e', 'f', 'i') });
  add('edit.cut', 'wexlan.cut', 'scissors', () => {
    void desk.clipboard.copy();
    deleteItems(tools, state.sel, t('wexlan.undo.cut'));
  }, { keys: 'Ctrl+X', why: some('e', 'f', 'i') });
  add('edit.paste', 'wexlan.paste', 'clipboard', () => desk.clipboard.paste(), { keys: 'Ctrl+V' });

  // ---- groups

  const group = (kind: 'group' | 'component') => {
    const items = state.sel.filter((item) => item.t === 'e' || item.t === 'f' || item.t === 'i');
    const made = tools.step(t(kind === 'group' ? 'wexlan.undo.group' : 'wexlan.undo.component'), (def) => model.group(def, items, kind, kind === 'component' ? t('wexlan.component') : ''));
    if (made) desk.setSel([made]);
  };
  add('group.make', 'wexlan.make.group', 'cube', () => group('group'), { keys: 'G', why: some('e', 'f', 'i'), tip: 'wexlan.tip.group' });
  add('group.component', 'wexlan.make.component', 'packages', () => group('component'), { keys: 'Shift+G', why: some('e', 'f', 'i'), tip: 'wexlan.tip.component' });
  add('group.open', 'wexlan.group.open', 'login', () => {
    desk.setPath([...state.path, state.sel[0].id]);
  }, { keys: 'Enter', why: one });
  add('group.close', 'wexlan.group.close', 'logout', () => desk.setPath(state.path.slice(0, -1)), { why: () => open() || (state.path.length ? '' : t('wexlan.why.inside')) });
  add('group.explode', 'wexlan.group.explode', 'package', () => {
    const items = state.sel.filter((item) => item.t === 'i');
    const made = tools.step(t('wexlan.undo.explode'), (def) => {
      const parts = items.flatMap(({ id }) => explode(def, id, (each) => model.def(each)));
      model.purge();
      return parts;
    });
    if (made) desk.setSel(made);
  }, { why: some('i') });
  add('group.unique', 'wexlan.group.unique', 'copy-plus', () => {
    const [{ id }] = state.sel;
    tools.step(t('wexlan.undo.unique'), (def) => model.makeUnique(def, id));
  }, { why: one });
  const shape = () => {
    const [item] = state.sel;
    return state.sel.length === 1 && item.t === 'i' ? model.def(tools.ctx().def.insts.get(item.id)?.def ?? '') : undefined;
  };
  const mesh = () => open() || (shape() instanceof MeshDef ? '' : t('wexlan.why.mesh'));
  add('mesh.make', 'wexlan.mesh.make', 'triangles', () => {
    const [{ id }] = state.sel;
    const made = tools.step(t('m3d.undo.to_mesh'), (def) => toMesh(model, def, id));
    const left = made && [made.loose && t('wexlan.mesh.loose', { n: made.loose }), made.dropped && t('wexlan.mesh.dropped', { n: made.dropped })].filter(Boolean).join(' ');
    if (left) say(left);
  }, { why: () => open() || (shape() && !(shape() instanceof MeshDef) ? '' : t('wexlan.why.drawn')), tip: 'wexlan.tip.mesh.make' });
  add('mesh.finer', 'wexlan.mesh.finer', 'grid-4x4', () => {
    const { id } = shape()!;
    tools.step(t('m3d.undo.refine'), () => finerMesh(model, id));
  }, { why: mesh, tip: 'wexlan.tip.mesh.finer' });
  for (const [kind, icon] of Object.entries(MODIFIER_ICONS) as [ModifierKind, string][]) {
    add(`mesh.${kind}`, `wexlan.mod.${kind}`, icon, () => {
      const [{ id }] = state.sel;
      tools.step(t(`wexlan.mod.${kind}`), (def) => {
        const own = ensureMesh(model, def, id, kind === 'bend' || kind === 'twist' ? BENDABLE : 0);
        own.mods = [...own.mods, suiting(kind, own.shown.bounds())];
        own.renew();
      });
    }, { why: one, tip: `wexlan.tip.mod.${kind}` });
  }
  add('mesh.settle', 'wexlan.mesh.settle', 'checks', () => {
    const { id } = shape()!;
    tools.step(t('wexlan.mesh.settle'), () => settleMesh(model, id));
  }, { why: () => mesh() || ((shape() as MeshDef).mods.length || (shape() as MeshDef).lattice ? '' : t('wexlan.why.mods')), tip: 'wexlan.tip.mesh.settle' });
  add('mesh.back', 'wexlan.mesh.back', 'cube', () => {
    const { id } = shape()!;
    tools.step(t('m3d.undo.from_mesh'), () => fromMesh(model, id));
  }, { why: mesh, tip: 'wexlan.tip.mesh.back' });
  add('edit.clear-guides', 'wexlan.guides.clear', 'line-dashed', () => tools.step(t('wexlan.undo.guides'), (_, m) => m.guides.clear()), { why: () => open() || (model.guides.size ? '' : t('wexlan.why.guides')) });

  add('model.report', 'wexlan.report', 'report', () => desk.report(), { why: () => open() || (model.box() ? '' : t('wexlan.why.empty')), tip: 'wexlan.tip.report' });

  // ---- views

  add('view.fit', 'wexlan.view.fit', 'focus-centered', () => view.fit(), { keys: 'Shift+Z' });
  for (const [i, name] of ['top', 'front', 'right', 'back', 'left'].entries()) {
    add(`view.${name}`, `wexlan.view.${name}`, 'square', () => view.turnTo(viewForTarget(name)!), { keys: `Alt+${i + 1}` });
  }
  add('view.iso', 'wexlan.view.iso', 'cube-3d-sphere', () => view.fit(VIEWS.iso), { keys: 'Alt+6' });
  add('view.parallel', 'wexlan.view.parallel', 'square-toggle', () => {
    view.cam.persp = !view.cam.persp;
    desk.setStyle({});
  }, { pressed: () => !view.cam.persp });
  add('view.axes', 'wexlan.view.axes', 'axis-x', () => desk.setStyle({ axes: !view.style.axes }), { pressed: () => view.style.axes });
  add('view.axes-back', 'wexlan.axes.back', 'restore', () => tools.step(t('m3d.undo.axes'), (_, m) => (m.axesM = null)), { why: () => open() || (model.axesM ? '' : t('wexlan.why.axes')) });
  add('view.shadows', 'wexlan.view.shadows', 'shadow', () => desk.setStyle({ shadows: !view.style.shadows }), { pressed: () => view.style.shadows });
  add('view.beams', 'wexlan.view.beams', 'lamp', () => tools.step(t('wexlan.view.beams'), (_, m) => (m.beams = m.beams ? null : { cap: BEAM_DEFAULT_CAP })), { pressed: () => !!model.beams, why: () => open() || ([...model.lights.values()].some(({ kind }) => kind === 'spot') ? '' : t('wexlan.why.spot')) });
  add('view.panes', 'wexlan.view.panes', 'layout-columns', () => desk.panes.toggle(), { pressed: () => desk.panes.isOpen, tip: 'wexlan.tip.panes' });
  add('view.stereo', 'wexlan.view.stereo', 'eyeglass', () => desk.setStyle({ stereo: !view.style.stereo }), { pressed: () => view.style.stereo, tip: 'wexlan.tip.stereo' });
  add('view.unseen', 'wexlan.view.unseen', 'line-dashed', () => desk.setStyle({ unseen: !view.style.unseen }), { pressed: () => view.style.unseen, tip: 'wexlan.tip.unseen' });
  const cuts = () => !!(model.section ?? model.cutBox);
  add('view.section', 'wexlan.view.section', 'section', () => {
    const on = !cuts();
    tools.step(t('m3d.undo.section'), (_, m) => {
      if (m.activeSection === null && on) m.activeSection = [...m.sections.keys()].at(-1) ?? null;
      m.sectionView = { ...m.sectionView, cuts: on };
      if (m.sectionBox) m.sectionBox = { ...m.sectionBox, off: on ? undefined : true };
    });
  }, { pressed: cuts, why: () => open() || (model.sections.size || model.sectionBox ? '' : t('wexlan.why.section')), tip: 'wexlan.tip.cut' });
  add('view.scene', 'wexlan.scenes.add', 'camera', () => desk.keepScene());
  add('view.tag', 'wexlan.tags.add', 'tag', () => desk.addTag());

  // ---- files

  const base = () => desk.name().replace(new RegExp(`\\${ENDING}$`, 'i'), '');
  const give = async (data: Uint8Array | string | Blob, name: string, type: string) => {
    const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data instanceof Blob ? new Uint8Array(await data.arrayBuffer()) : data;
    const given = await host.download(bytes, name, type);
    if (given) say(t('wexlan.exported', { file: given }), 'done');
  };
  const filled = () => open() || (model.box() ? '' : t('wexlan.why.empty'));
  add('file.save', 'wexlan.save', 'device-floppy', () => desk.save(), { keys: 'Ctrl+S' });
  add('file.saveas', 'wexlan.saveas', 'device-floppy', () => desk.save(true), { keys: 'Ctrl+Shift+S' });
  add('file.import', 'wexlan.import', 'file-import', () => desk.import(), { tip: 'wexlan.import.about' });
  add('file.close', 'wexlan.close', 'x', () => desk.close());
  add('export.stl', 'wexlan.export.stl', 'file-3d', () => give(exportSTL(model), `${base()}.stl`, 'model/stl'), { why: filled, tip: 'wexlan.tip.stl' });
  add('export.obj', 'wexlan.export.obj', 'file-export', async () => {
    await give(exportOBJ(model, `${base()}.mtl`), `${base()}.obj`, 'model/obj');
    await give(exportMTL(model), `${base().replace(/\s/g, '_')}.mtl`, 'model/mtl');
  }, { why: filled });
  for (const kind of ['dwg', 'dxf'] as const) {
    add(`export.${kind}`, `wexlan.export.${kind}`, 'file-vector', async () => {
      const [{ modelDrawing }, { writeDrawing }] = await Promise.all([import('../exchange/drawing-out'), import('../../shell/drawing/write/write-drawing')]);
      const { bytes } = await busy({ title: t('wexlan.export.writing', { file: `${base()}.${kind}` }) }, () => writeDrawing(modelDrawing(model), kind === 'dwg' ? 'AC1024' : 'dxf', null));
      await give(bytes, `${base()}.${kind}`, `image/vnd.${kind}`);
    }, { why: filled, tip: 'wexlan.tip.drawing' });
  }
  add('export.ifc', 'wexlan.export.ifc', 'building', () => give(exportIFCReport(model, base()), `${base()}.ifc`, 'application/x-step'), { why: filled, tip: 'wexlan.tip.ifc' });
  add('export.picture', 'wexlan.export.picture', 'photo', async () => {
    const asked = await desk.askPicture(view.pictureSizes());
    if (!asked) return;
    // a browser that can't write the kind gives a PNG
    const picture = await view.picture(`image/${asked.kind}`, asked.scale, 0.92);
    await give(picture, `${base()}.${picture.type.replace('image/', '').replace('jpeg', 'jpg')}`, picture.type);
  });
  add('app.halvyn', 'wexlan.halvyn', 'building', () => {
    const file = new File([exportIFCReport(model, base())], `${base()}.ifc`, { type: 'application/x-step' });
    return sendHandoff('./', file, 'Wexlan');
  }, { why: filled, tip: 'wexlan.tip.halvyn' });
}
