/// The panels beside the view: what is selected, the groups of the model, its tags and its scenes.

import { typedNumber } from '../../base/typed-number';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { curveInfo } from '../geometry/curves';
import { type Def, faceArea, type Placement } from '../geometry/def';
import { MeshDef } from '../geometry/mesh-def';
import { plainPaint } from '../geometry/paint';
import { type Item, signature } from '../geometry/selection';
import { GROUNDS, standsFor } from '../geometry/stands-on';
import { setCurveRadius } from '../geometry/splines';
import { solidInfo } from '../geometry/surface';
import { distance, mmul } from '../geometry/vec';
import { IFC_CLASSES, setBuildingClass, STATUSES } from '../model/building-class';
import { dimScope, setDimLength } from '../model/dimensions';
import { addFolder, deleteFolder, type Folder, freeName, putIn } from '../model/folders';
import { cleanLight, type Light, LIGHT_KINDS } from '../model/lights';
import type { Model } from '../model/model';
import { moveTo } from '../model/outline';
import { figuresOf } from '../model/report';
import { setDefSize } from '../model/resize';
import { addTag, deleteTag, renameTag } from '../model/tags';
import { formatArea, formatLength, formatVolume } from '../units/units';
import { askCutLook } from './cut-look-ui';
import { askName, choice, dots, field, iconButton, lengthField, more, rename, renew, row } from './fields-ui';
import { dragRows, type OutlineRow, type Where } from './outline-drag-ui';
import { shownRows } from './modifiers-ui';

/**
 * Builds the panels beside the view, each made once and filled again by its `refresh`, which reads
 * the model, the selection and the open path from the host. Handlers change the model through the
 * host's `change`, `edit` or `show`, and find what they alter again by id or place inside that
 * step, since the objects the rows were drawn from may be out of date by then. The outline also
 * keeps state of its own between refreshes: which groups are folded, which version is drawn and
 * which selection was last scrolled to. For the rest, rows hold no state that has to outlive a
 * refresh.
 */
export interface PanelHost {
  model: Model;
  readonly sel: Item[];
  /**
   * Placement ids from the root down to the open group, empty at the root. The selected faces,
   * edges and placements are looked up in the definition this leads to, so path and selection have
   * to be changed together.
   */
  readonly path: number[];
  readonly units: string;
  setSel(items: Item[]): void;
  setPath(path: number[]): void;
  /// One undo step; the panels follow by themselves.
  change(label: string, work: (def: Def, model: Model) => unknown): void;
  /// Runs an edit that is a step of its own, and says what is refused.
  edit(work: () => unknown): void;
  /// Shows again what holds, when a value was refused.
  refresh(): void;
  /// Shows an edit while a value is dragged or typed; `done` makes it a step. The same value set again goes on with its
  /// step: arrow keys end an edit with each press.
  show(label: string, value: string, frame: () => unknown, done: boolean): void;
  goTo(scene: number): void;
  /**
   * With an index it is asked to renew that scene, without one to add a scene.
   */
  keepScene(scene?: number): void;
}

export interface Panel {
  element: HTMLElement;
  refresh(): void;
}

const [cubeIcon, cubesIcon, tagIcon, cameraIcon, eyeIcon, shutIcon] = iconNames('cube', 'packages', 'tag', 'camera', 'eye', 'eye-off');
iconNames('folder', 'folder-lock', 'chevron-right', 'pointer', 'vector', 'line', 'square');

/**
 * Undefined and 0 both remove the key, so a plain look is the absence of `secStyle`. A placement
 * that isn't found is passed over.
 */
function setLook(each: { secStyle?: number } | undefined, look: number | undefined): void {
  if (each && look) each.secStyle = look;
  else delete each?.secStyle;
}

/**
 * Empty names count as missing: the placement's own name comes first, then that of its definition,
 * then the general word for a group.
 */
const plain = (p: Placement, model: Model): string => p.name || model.def(p.def)?.name || t('wexlan.group');

/**
 * `rev` goes up by hand with a write to the definition itself, here as for `stands` below. Writes
 * to a placement leave it as it is.
 */
const named = (def: Def, name: string): void => {
  def.name = name;
  def.rev++;
};

export function createInfo(host: PanelHost): Panel {
  const element = h('div', { class: 'wexlan-info' });
  // A colour input can't be empty, so it shows a stand-by colour when there is none, and the
  // hidden button is what tells the two apart. `take` gets undefined when the colour is removed.
  // Listening to change rather than input makes one step of a whole visit to the picker.
  const colorOf = (color: string | undefined, take: (color: string | undefined) => void) => {
    const input = h('input', { type: 'color', value: color ?? '#f2efe7', 'aria-label': t('wexlan.info.colour') });
    input.onchange = () => take(input.value);
    return row(t('wexlan.info.colour'), h('span', { class: 'line' }, input, iconButton('x', t('wexlan.info.plain'), () => take(undefined), { hidden: !color })));
  };
  /// What placements have in common: colour, tag, what they are, and what becomes of them. Where they differ, nothing is
  /// chosen.
  const commonRows = (def: Def, ids: readonly number[]): HTMLElement[] => {
    // There are three outcomes: a value that all share, '' when all have none, and null when they
    // differ. Tags A and A give A; A and a missing one make a set of two, so null.
    const common = (key: 'color' | 'tag' | 'ifcClass' | 'ifcStatus') => {
      const all = new Set(ids.map((id) => def.insts.get(id)?.[key] ?? ''));
      return all.size === 1 ? [...all][0] : null;
    };
    const [cls, status, tag] = [common('ifcClass'), common('ifcStatus'), common('tag')];
    // The extra '?' entry exists only while the values differ, so that the list has something to
    // stand on that isn't one of the real choices.
    const differ = (value: string | null): [string, string][] => (value === null ? [['?', t('wexlan.differ')]] : []);
    // An empty or undefined value deletes the key instead of storing it. All ids are written
    // within one change, so one undo takes the whole selection back.
    const give = (label: string, key: 'color' | 'tag', value: string | undefined) =>
      host.change(label, (now) => {
        for (const id of ids) {
          const inst = now.insts.get(id)!;
          if (value) inst[key] = value;
          else delete inst[key];
        }
      });
    const set = (label: string, next: { cls?: string; status?: string }) => host.change(label, (now) => setBuildingClass(now, ids, next));
    const rows = [
      colorOf(common('color') || undefined, (color) => give(t('m3d.undo.paint'), 'color', color)),
      choice(t('wexlan.info.tag'), tag ?? '?', [...differ(tag), ['', t('wexlan.tag.none')], ...host.model.tags.map(({ name }): [string, string] => [name, name])], (name) => give(t('wexlan.undo.tag'), 'tag', name)),
      choice(t('wexlan.info.class'), cls ?? '?', [...differ(cls), ['', t('wexlan.class.none')], ...IFC_CLASSES.map((name): [string, string] => [name, t(`wexlan.class.${name}`)])], (name) => set(t('wexlan.undo.class'), { cls: name })),
    ];
    // Status is offered only beside a class. When classes differ `cls` is null, not '', so the row
    // is still there.
    if (cls !== '') rows.push(choice(t('wexlan.info.status'), status ?? '?', [...differ(status), ['', t('wexlan.status.none')], ...STATUSES.map((name): [string, string] => [name, t(`wexlan.status.${name}`)])], (name) => set(t('wexlan.info.status'), { status: name })));
    return rows;
  };
  let shown = ''; // what the rows are about
  const refresh = () => {
    const { model, sel, units } = host;
    const open = model.context(host.path);
    // A path that leads nowhere leaves the panel with the rows it had.
    if (!open) return;
    const { def } = open;
    const of = (kind: Item['t']) => sel.filter((item) => item.t === kind).map(({ id }) => id);
    const [faces, edges, groups] = [of('f'), of('e'), of('i')];
    const head = (symbol: string, title: string, about: string) => h('div', { class: 'wexlan-what' }, icon(symbol), h('div', null, h('b', null, title), h('span', null, about)));
    const rows: HTMLElement[] = [];
    if (groups.length === 1 && sel.length === 1) {
      const inst = def.insts.get(groups[0]);
      const own = inst && model.def(inst.def);
      if (!inst || !own) return;
      const component = own.kind === 'component';
      // Finds the placement by id and its definition anew inside the change, because `inst` and
      // `own` outside are those from the time of drawing.
      const edit = (label: string, work: (inst: Placement, own: Def) => void) => host.change(label, (now, m) => work(now.insts.get(groups[0])!, m.def(inst.def)!));
      // Both matrices go in, that of the open group and that of the placement, so a scaled parent
      // counts in the area and volume. The side lengths below use the placement's alone.
      const { area, volume, closed } = figuresOf(model, own, mmul(open.m, inst.m));
      rows.push(head(component ? cubesIcon : cubeIcon, plain(inst, model), t(component ? 'wexlan.component' : closed ? 'wexlan.group.solid' : 'wexlan.group')));
      // Clearing the text deletes the name, and `plain` falls back to that of the definition.
      // Others are cut at 120 characters.
      rows.push(field(t('wexlan.info.name'), inst.name ?? '', (text) => edit(t('wexlan.undo.name'), (each) => (text ? (each.name = text.slice(0, 120)) : delete each.name))));
      if (component) {
        // The definition must keep a name, so an empty text changes nothing. `uniqueName` is asked
        // within the step, against the names that hold then.
        rows.push(field(t('wexlan.info.definition'), own.name, (text) => text && host.change(t('wexlan.undo.name'), (_, m) => named(m.def(own.id)!, m.uniqueName(text.slice(0, 120))))));
        // Counts placements in the definitions, not appearances in the model: a component placed
        // twice in a group that itself stands three times gives 2, not 6.
        const count = [...model.defs.values()].reduce((sum, each) => sum + [...each.insts.values()].filter((other) => other.def === own.id).length, 0);
        rows.push(row(t('wexlan.info.copies'), String(count)));
        const stand = (on: string) =>
          host.change(t('wexlan.info.stands'), (_, m) => {
            const each = m.def(own.id)!;
            const ground = GROUNDS.find((known) => known === on);
            // Another ground keeps the margin that was set. The empty choice matches none of
            // `GROUNDS`, so `stands` becomes undefined and the margin goes with it.
            each.stands = ground && { ...standsFor(ground), ...(each.stands?.margin && { margin: each.stands.margin }) };
            each.rev++;
          });
        const clear = (margin: number) => {
          // Negative numbers and NaN fail this test and are dropped. Zero is stored as undefined,
          // the same as no margin.
          if (margin >= 0) host.change(t('wexlan.info.margin'), (_, m) => {
            const each = m.def(own.id)!;
            each.stands = { ...each.stands!, margin: margin || undefined };
            each.rev++;
          });
        };
        rows.push(choice(t('wexlan.info.stands'), own.stands?.on ?? '', [['', t('wexlan.stands.no')], ...GROUNDS.map((on): [string, string] => [on, t(`wexlan.stands.${on}`)])], stand));
        if (own.stands) rows.push(lengthField(host, t('wexlan.info.margin'), own.stands.margin ?? 0, clear));
      }
      const box = model.bbox(own);
      // The slices 0–3, 4–7 and 8–11 of the matrix are the placement's three axes, and the length
      // of one is its scale. With an axis of length 2 and a box 3 wide the row shows 6; typing 8
      // passes on 8 / 2 = 4, the size in the definition's own measure.
      (['width', 'depth', 'height'] as const).forEach((side, at) => {
        if (!box) return;
        // as large as it is shown here
        const size = Math.hypot(...inst.m.slice(at * 4, at * 4 + 3));
        const long = (box.max[at] - box.min[at]) * size;
        const label = t(`wexlan.info.${side}`);
        // A mesh shows its sides as plain text. For others `setDefSize` is given the definition,
        // not the placement.
        rows.push(own.kind === 'mesh' ? row(label, formatLength(long, units)) : lengthField(host, label, long, (next) => host.change(t('wexlan.undo.size'), (_, m) => setDefSize(m, own.id, at as 0 | 1 | 2, next / size))));
      });
      if (area) rows.push(row(t('wexlan.info.area'), formatArea(area, units)));
      // Volume is tested against null, so a volume of 0 is still shown, while an area of 0 has no
      // row.
      if (volume !== null) rows.push(row(t('wexlan.info.volume'), formatVolume(volume, units)));
      rows.push(...commonRows(def, groups));
      const look = h('button', { type: 'button', class: 'button small' }, model.sectionStyles.find(({ id }) => id === inst.secStyle)?.name ?? t('wexlan.section.plain'));
      look.onclick = async () => {
        // The dialog answers with a function that is run only inside the change, so what it does
        // to the model falls into the same undo step. No answer means no change.
        const hold = await askCutLook(model, inst.secStyle);
        if (hold) host.change(t('wexlan.section'), (now, m) => setLook(now.insts.get(groups[0]), hold(m)));
      };
      rows.push(row(t('wexlan.section'), look));
      if (own instanceof MeshDef) rows.push(...shownRows(host, own));
    } else if (sel.length === 1 && sel[0].t === 'l' && model.lights.has(sel[0].id)) {
      const { id } = sel[0];
      const light = model.lights.get(id)!;
      // Lays the new part over the light as it is now and sends the whole through `cleanLight`, so
      // a limit that depends on several fields sees them together.
      const set = (part: Partial<Light>) => host.change(t('m3d.undo.light'), (_, m) => m.lights.set(id, cleanLight({ ...m.lights.get(id), ...part })!));
      const number = (key: 'lumens' | 'angle') => {
        const label = t(`wexlan.light.${key}`);
        // Text that isn't a number changes nothing; the refresh puts the old value back into the
        // field.
        return field(label, String(light[key]), (text) => (Number.isFinite(typedNumber(text)) ? set({ [key]: typedNumber(text) }) : host.refresh()));
      };
      const on = h('input', { type: 'checkbox', checked: light.on, 'aria-label': t('wexlan.light.on'), onchange: () => set({ on: on.checked }) });
      rows.push(head('bulb', light.name || t('wexlan.tool.light'), t(`wexlan.light.${light.kind}`)), field(t('wexlan.info.name'), light.name, (name) => set({ name })), row(t('wexlan.light.on'), on));
      rows.push(choice(t('wexlan.light.kind'), light.kind, LIGHT_KINDS.map((kind): [string, string] => [kind, t(`wexlan.light.${kind}`)]), (kind) => set({ kind: kind as Light['kind'] })), number('lumens'));
      if (light.kind === 'spot') rows.push(number('angle'));
      rows.push(colorOf(light.color, (color) => set({ color })));
    } else if (sel.length === 1 && sel[0].t === 'd' && model.dims.has(sel[0].id)) {
      const { id } = sel[0];
      const dim = model.dims.get(id)!;
      const { length: size } = model.dimLine(dim);
      rows.push(head('dimensions', t(dim.text ? 'wexlan.tool.text' : 'wexlan.tool.dim'), dim.text ?? ''));
      // For a corner the measured length is an angle in radians: π / 2 gives 90. `Number` takes
      // off the zeros that `toFixed` adds, so it reads 90° and not 90.00°.
      if (dim.corner) rows.push(row(t('wexlan.info.angle'), `${Number(((size * 180) / Math.PI).toFixed(2))}°`));
      else if (!dim.text) {
        // Calls `model.change` itself because `dimScope` has to go along as a third argument, for
        // which `host.change` has no room. `host.edit` is there to say what is refused.
        rows.push(lengthField(host, t('wexlan.info.length'), size, (next) => host.edit(() => model.change(t('m3d.undo.dimension'), () => setDimLength(model, id, next), dimScope(model, id)))));
        // 'b' is the default and is stored as undefined. The dimension is replaced by a new
        // object, not altered in place.
        const move = (end: string) => host.change(t('m3d.undo.dimension'), (_, m) => m.dims.set(id, { ...m.dims.get(id)!, move: end === 'a' || end === 'both' ? end : undefined }));
        if (!dim.round) rows.push(choice(t('wexlan.dim.moves'), dim.move ?? 'b', (['b', 'a', 'both'] as const).map((end): [string, string] => [end, t(`wexlan.dim.${end}`)]), move));
      }
    } else if (sel.length) {
      // Ids that the definition no longer has add 0 here, as do the edges below, so a selection
      // that is out of date doesn't fail.
      const area = faces.reduce((sum, id) => sum + (def.faces.has(id) ? faceArea(def, def.faces.get(id)!) : 0), 0);
      const size = edges.reduce((sum, id) => {
        const edge = def.edges.get(id);
        return sum + (edge ? distance(def.verts.get(edge.a)!, def.verts.get(edge.b)!) : 0);
      }, 0);
      const curve = edges.length && !faces.length ? def.edges.get(edges[0])?.curve : undefined;
      // Counts as a curve only when every selected edge names the same one and no face is
      // selected. A single edge from elsewhere turns the whole into loose edges, without a radius.
      // The title takes the part of the curve's name before the colon.
      const round = curve && edges.every((id) => def.edges.get(id)?.curve === curve) ? curveInfo(def, curve) : null;
      const title = faces.length && !edges.length && !groups.length ? t('wexlan.faces', { n: faces.length }) : round ? t(`wexlan.curve.${curve!.split(':')[0]}`) : edges.length && !faces.length && !groups.length ? t('wexlan.edges', { n: edges.length }) : t('wexlan.things', { n: sel.length });
      // Kinds with a count of 0 fall out of the list, so two faces and one group give two parts,
      // not three.
      const parts = [faces.length && t('wexlan.faces', { n: faces.length }), edges.length && t('wexlan.edges', { n: edges.length }), groups.length && t('wexlan.groups', { n: groups.length })].filter(Boolean).join(', ');
      rows.push(head(faces.length ? 'square' : edges.length ? 'line' : cubeIcon, title, parts));
      if (round) rows.push(lengthField(host, t('wexlan.info.radius'), round.radius, (next) => host.change(t('m3d.undo.radius'), (now) => setCurveRadius(now, curve!, next))), row(t('wexlan.info.sides'), String(edges.length)));
      // Only with nothing but placements selected, as these rows write tags and classes, which
      // faces and edges don't get here.
      if (groups.length && !faces.length && !edges.length) rows.push(...commonRows(def, groups));
      if (edges.length) rows.push(row(t('wexlan.info.length'), formatLength(size, units)));
      if (faces.length) {
        rows.push(row(t('wexlan.info.area'), formatArea(area, units)));
        // One shared colour is shown; several different ones, like none at all, pass undefined on.
        const colours = new Set(faces.map((id) => plainPaint(def.faces.get(id)?.color)));
        rows.push(colorOf(colours.size === 1 ? [...colours][0] : undefined, (color) => host.change(t('m3d.undo.paint'), (now) => {
          for (const id of faces) if (color) now.faces.get(id)!.color = color; else delete now.faces.get(id)!.color;
        })));
      }
    } else {
      const box = model.box();
      // The area and volume are those of the open group's own faces, whereas the box above spans
      // the model. The volume also needs the faces to be closed.
      const { closed, volume, faces: n, area } = solidInfo(def);
      rows.push(head('pointer', t('wexlan.info.nothing'), t('wexlan.info.hint')));
      if (box) rows.push(...(['width', 'depth', 'height'] as const).map((side, i) => row(t(`wexlan.info.${side}`), formatLength(box.max[i] - box.min[i], units))));
      if (n) rows.push(row(t('wexlan.info.area'), formatArea(area, units)));
      if (closed && volume !== null) rows.push(row(t('wexlan.info.volume'), formatVolume(volume, units)));
    }
    // Has to be counted before `renew` replaces the rows, to tell below whether a modifier was
    // added.
    const had = element.querySelectorAll('.wexlan-mod').length;
    renew(element, rows);
    // a modifier that was just added may stand below what the panel has room for
    const mods = element.querySelectorAll('.wexlan-mod');
    const about = `${host.path.join()}|${signature(sel)}`;
    // Scrolls only when the selection is the same and the blocks have grown in number; choosing
    // another mesh with more modifiers leaves the panel where it is. The parent is taken to bring
    // in the fields with the head.
    if (about === shown && mods.length > had) mods[mods.length - 1].parentElement!.scrollIntoView({ block: 'nearest' });
    shown = about;
  };
  return { element, refresh };
}

/// The groups within groups, and the folders that hold those of the model. A click selects, a double click opens, and
/// rows are dragged to another place.
export function createOutline(host: PanelHost): Panel {
  const list = h('ul', { class: 'tree', 'aria-label': t('wexlan.panel.outline') });
  const empty = h('div', { class: 'empty' }, icon(cubeIcon), h('p', null, t('wexlan.outline.empty')));
  const element = h('div', { class: 'wexlan-list' }, list, empty, more(t('wexlan.folder.add'), () => newFolder()));
  // Folders hold placements of the root alone, so while a group is open nothing counts as held.
  const held = () => (host.path.length ? [] : host.sel.filter((item) => item.t === 'i').map(({ id }) => id));
  const putAll = (model: Model, ids: readonly number[], folder: string | undefined) => {
    for (const id of ids) putIn(model.root, model.root.insts.get(id)!, folder);
  };
  const newFolder = (parent?: string) =>
    host.change(t('wexlan.undo.folder'), (_, model) => {
      const { id } = addFolder(model, '', parent);
      putAll(model, held(), id);
    });
  const folderRow = (folder: Folder, depth: number, ids: readonly number[]): HTMLElement => {
    const { id, name, shut, locked } = folder;
    // Makes a new list with one new folder in it, found by id, and leaves the other folders as
    // they are.
    const set = (label: string, part: Partial<Folder>) => host.change(label, (_, model) => (model.folders = model.folders.map((each) => (each.id === id ? { ...each, ...part } : each))));
    const fold = h('button', { type: 'button', class: 'fold', tabIndex: -1, 'aria-hidden': 'true' }, icon('chevron-right', 'small'));
    fold.onclick = (event) => {
      // Without this the click would reach the row as well and select all that the folder holds.
      event.stopPropagation();
      set(t('wexlan.undo.folder'), { shut: shut ? undefined : true });
    };
    // The selection is read when the menu is asked for, not at drawing, because a new selection by
    // itself doesn't draw the rows again.
    const others = dots(name, () => {
      const chosen = held();
      return [
        { label: t('wexlan.folder.take'), why: chosen.length ? '' : t('wexlan.why.group'), action: () => host.change(t('wexlan.undo.folder'), (_, model) => putAll(model, chosen, id)) },
        { label: t(locked ? 'wexlan.folder.unlock' : 'wexlan.folder.lock'), action: () => set(t('wexlan.undo.folder'), { locked: locked ? undefined : true }) },
        { label: t('wexlan.folder.inside'), action: () => newFolder(id) },
        rename(name, (next) => set(t('wexlan.undo.name'), { name: freeName(host.model, next, id) }), 120),
        { label: t('wexlan.folder.delete'), action: () => host.change(t('wexlan.undo.folder'), (_, model) => deleteFolder(model, id)) },
      ];
    });
    const item = h('li', { class: 'item', role: 'treeitem', tabIndex: 0, style: `--depth: ${depth}`, 'aria-expanded': String(!shut) }, fold, icon(locked ? 'folder-lock' : 'folder', 'small'), h('span', null, name), others);
    // `ids` includes what lies in folders further in. They are ids of the root, so the path has to
    // go there with them.
    item.onclick = () => {
      host.setPath([]);
      host.setSel(ids.map((each) => ({ t: 'i', id: each })));
    };
    item.onkeydown = (event) => void (event.key === 'Enter' && item.click());
    return item;
  };
  // Keyed by the whole path, such as 3,7, so two copies of a component fold separately. It isn't
  // part of the model: folding a group makes no undo step, while shutting a folder does.
  const folded = new Set<string>();
  // `dragRows` is given this very map once, so drawing must clear and fill it and not put another
  // in its place.
  const targets = new Map<Element, OutlineRow>();
  const move = (held: OutlineRow, onto: OutlineRow, where: Where) => {
    // with one of the selection goes all of it
    const chosen = held.path.join() === host.path.join() && host.sel.some((item) => item.t === 'i' && item.id === held.id) ? host.sel.filter((item) => item.t === 'i').map(({ id }) => id) : [held.id];
    // Into a group means its path with its own id: path 3 and id 7 give 3,7. Into a folder means
    // the root, and before or after means the group that the other row stands in.
    const to = where === 'into' ? (onto.folder === undefined ? [...onto.path, onto.id] : []) : onto.path;
    const made: number[] = [];
    host.change(t('wexlan.undo.order'), (_, model) => {
      const ref = where === 'into' ? undefined : onto.id;
      // Each one is put right behind the same row, so going backwards keeps their order: for a and
      // b after x, b gives x b, then a gives x a b. Before x, the plain order already gives a b x.
      for (const id of where === 'after' ? [...chosen].reverse() : chosen) {
        const own = moveTo(model, held.path, id, to, ref, where === 'after' ? 'after' : 'before');
        // Dropped beside a row, a placement joins the folder of that row, or leaves its own when
        // that row has none. This is used only when the goal is the root.
        const folder = where === 'into' ? onto.folder : model.root.insts.get(onto.id)?.folder;
        if (!to.length) putIn(model.root, model.root.insts.get(own)!, folder);
        made.push(own);
      }
    });
    const open = host.model.context(to);
    // When the change was refused the ids aren't there, and the path and selection stay as they
    // were. `made` holds what `moveTo` returned, which need not be the ids that went in.
    if (!open || !made.length || !made.every((id) => open.def.insts.has(id))) return;
    host.setPath(to);
    host.setSel(made.map((id) => ({ t: 'i', id })));
  };
  dragRows(list, targets, { drop: move });
  /// The same by Alt and an arrow: up and down the list, out of a group, and into the one above.
  const moveByKey = (key: string, row: OutlineRow): boolean => {
    const { model } = host;
    const { insts } = model.context(row.path)!.def;
    // The neighbours as they are seen in the list: inside a group all of its placements, at the
    // root only those in the same folder. So a step up or down by key stays within the folder.
    const beside = [...insts].flatMap(([id, inst]) => (row.path.length || inst.folder === insts.get(row.id)!.folder ? [{ ...row, id, group: model.def(inst.def)?.kind !== 'mesh' }] : []));
    const at = beside.findIndex(({ id }) => id === row.id);
    const [above, below] = [beside[at - 1], beside[at + 1]];
    // At the first row `above` is undefined and at the last `below` is, so nothing moves. Leaving
    // a group puts the row right after it: id 9 in 3,7 goes behind 7 in 3. Arrows without a move
    // still return true, which keeps the browser from acting on Alt and the arrow.
    if (key === 'ArrowUp' && above) move(row, above, 'before');
    else if (key === 'ArrowDown' && below) move(row, below, 'after');
    else if (key === 'ArrowLeft' && row.path.length) move(row, { path: row.path.slice(0, -1), id: row.path.at(-1)!, group: true }, 'after');
    else if (key === 'ArrowRight' && above?.group) move(row, above, 'into');
    else return key.startsWith('Arrow');
    // Drawing replaces the rows, and the focus is lost with the old one. The selected row takes
    // it, so the next press goes on from there.
    list.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
    return true;
  };
  /// Shows which rows are selected, and in which group one is.
  const mark = () => {
    const open = host.path.join();
    const chosen = new Set(host.sel.flatMap((item) => (item.t === 'i' ? [item.id] : [])));
    let first: Element | null = null;
    for (const [item, { path, id, folder }] of targets) {
      if (folder !== undefined) continue;
      // The id alone isn't enough, since copies of one component have rows with equal ids; the
      // path must be that of the open group too.
      const selected = chosen.has(id) && path.join() === open;
      if (selected) first ??= item;
      item.setAttribute('aria-selected', String(selected));
      if ([...path, id].join() === open) item.setAttribute('aria-current', 'true');
      else item.removeAttribute('aria-current');
    }
    const about = `${open}|${[...chosen].join()}`;
    // Only a selection or path other than the last one scrolls, so a redraw after an edit doesn't
    // pull the list away from where the user has it.
    if (first && about !== marked) first.scrollIntoView({ block: 'nearest' });
    marked = about;
  };
  let marked = ''; // the selection that was brought into sight
  let drawn = -1; // the version of the model that the rows show
  // A new selection or path needs only the marks. Marking comes after drawing, because fresh rows
  // carry none.
  const refresh = () => {
    if (host.model.version !== drawn) draw();
    mark();
  };
  const draw = () => {
    const { model } = host;
    drawn = model.version;
    targets.clear();
    const rows: HTMLElement[] = [];
    const add = (def: Def, path: number[], depth = path.length, folder?: string) => {
      for (const [id, inst] of def.insts) {
        const own = model.def(inst.def);
        // The folder matters at the root only: each call there takes the placements of one folder,
        // or those of none. Once more than 2000 rows are made, the rest is left out.
        if (!own || rows.length > 2000 || (!path.length && inst.folder !== folder)) continue;
        const here = [...path, id];
        const key = here.join();
        const holds = own.insts.size > 0;
        const name = plain(inst, model);
        const eye = iconButton(inst.hidden ? shutIcon : eyeIcon, t(inst.hidden ? 'wexlan.show' : 'wexlan.hide', { name }), (event) => {
          event.stopPropagation();
          // The change works on the definition of the open group, so the group of this row has to
          // be opened first.
          host.setPath(path);
          host.change(t(inst.hidden ? 'wexlan.undo.show' : 'm3d.undo.hide'), (now) => {
            const each = now.insts.get(id)!;
            if (each.hidden) delete each.hidden;
            else each.hidden = true;
          });
        }, { class: 'icon-button small eye' });
        const fold = h('button', { type: 'button', class: 'fold', tabIndex: -1, 'aria-hidden': 'true' }, holds && icon('chevron-right', 'small'));
        fold.onclick = (event) => {
          event.stopPropagation();
          // `delete` returns false for a key that wasn't there, which makes this a switch. The
          // rows are drawn directly because the model's version hasn't changed and `refresh` would
          // only mark.
          if (!folded.delete(key)) folded.add(key);
          draw();
          mark();
        };
        const item = h('li', { class: 'item', role: 'treeitem', tabIndex: 0, style: `--depth: ${depth}`, 'aria-expanded': holds ? String(!folded.has(key)) : null }, fold, icon(own.kind === 'component' ? cubesIcon : cubeIcon, 'small'), h('span', null, name), eye);
        item.onclick = () => {
          host.setPath(path);
          host.setSel([{ t: 'i', id }]);
        };
        item.ondblclick = () => {
          host.setPath(here);
          host.setSel([]);
        };
        item.onkeydown = (event) => {
          if (event.key === 'Enter') item.click();
          else if (event.altKey && moveByKey(event.key, targets.get(item)!)) event.preventDefault();
        };
        item.draggable = true;
        targets.set(item, { path, id, group: own.kind !== 'mesh' });
        rows.push(item);
        // The limit of 32 levels ends the descent however deeply groups are nested.
        if (holds && !folded.has(key) && here.length < 32) add(own, here, depth + 1);
      }
    };
    // First the placements directly in the folder, then by recursion those of the folders in it.
    const within = (folder: string): number[] => [...[...model.root.insts].flatMap(([id, inst]) => (inst.folder === folder ? [id] : [])), ...model.folders.flatMap(({ id, parent }) => (parent === folder ? within(id) : []))];
    const addFolders = (parent: string | undefined, depth: number) => {
      for (const folder of model.folders) {
        if (folder.parent !== parent) continue;
        const line = folderRow(folder, depth, within(folder.id));
        // The id 0 is only a filler: `folder` marks the row, and `move` and `mark` look at that
        // first.
        targets.set(line, { path: [], id: 0, group: true, folder: folder.id });
        rows.push(line);
        // A shut folder hides both its inner folders and its placements. Open, the inner folders
        // come first.
        if (folder.shut) continue;
        addFolders(folder.id, depth + 1);
        add(model.root, [], depth + 1, folder.id);
      }
    };
    addFolders(undefined, 0);
    // Without a folder argument this adds the placements that are in no folder, below all folders.
    add(model.root, []);
    list.setAttribute('role', 'tree');
    list.hidden = !rows.length;
    empty.hidden = rows.length > 0;
    list.replaceChildren(...rows);
  };
  return { element, refresh };
}

/// Tags hide and show groups together.
export function createTags(host: PanelHost): Panel & { add(): void } {
  const list = h('ul', { class: 'wexlan-list', 'aria-label': t('wexlan.panel.tags') });
  const empty = h('div', { class: 'empty' }, icon(tagIcon), h('p', null, t('wexlan.tags.empty')));
  const element = h('div', null, list, empty, more(t('wexlan.tags.add'), () => void add()));
  const add = async () => {
    const name = await askName(t('wexlan.tags.add'), t('wexlan.info.name'));
    if (name) host.change(t('wexlan.undo.tag'), (def, model) => {
      // What `addTag` returns is given to the selection, not the typed text, so both agree if the
      // name was altered.
      const own = addTag(model, name);
      // who names a tag with something selected means that
      for (const item of host.sel) if (item.t === 'i') def.insts.get(item.id)!.tag = own;
    });
  };
  const refresh = () => {
    const { tags, defs } = host.model;
    const counts = new Map<string, number>();
    // Goes over the definitions, so a tagged placement inside a component counts once, however
    // many copies there are.
    for (const def of defs.values()) for (const { tag } of def.insts.values()) if (tag) counts.set(tag, (counts.get(tag) ?? 0) + 1);
    list.replaceChildren(
      ...tags.map(({ name, hidden, secStyle }, at) => {
        const others = dots(name, () => [
          { label: t('wexlan.tags.assign'), why: host.sel.some((item) => item.t === 'i') ? '' : t('wexlan.why.group'), action: () => host.change(t('wexlan.undo.tag'), (def) => { for (const item of host.sel) if (item.t === 'i') def.insts.get(item.id)!.tag = name; }) },
          rename(name, (next) => host.change(t('wexlan.undo.tag'), (_, model) => renameTag(model, name, next))),
          {
            label: t('wexlan.section'),
            action: async () => {
              const hold = await askCutLook(host.model, secStyle);
              if (hold) host.change(t('wexlan.section'), (_, model) => {
                // Run once, before the tags are gone through, so that a look isn't made anew for
                // each tag.
                const look = hold(model);
                model.tags = model.tags.map((tag, i) => (i === at ? { ...tag, secStyle: look } : tag));
              });
            },
          },
          { label: t('wexlan.delete'), action: () => host.change(t('wexlan.undo.tag'), (_, model) => deleteTag(model, name)) },
        ]);
        // The tag is found by its place in the list, so the rows must be refreshed after tags are
        // added, removed or reordered. Shown is stored as undefined, not false.
        const turn = () => host.change(t('wexlan.undo.tag'), (_, model) => (model.tags = model.tags.map((tag, i) => (i === at ? { ...tag, hidden: hidden ? undefined : true } : tag))));
        return h(
          'li',
          { class: 'item' },
          icon(tagIcon, 'small'),
          h('span', null, name),
          h('em', null, String(counts.get(name) ?? 0)),
          iconButton(hidden ? shutIcon : eyeIcon, t(hidden ? 'wexlan.show' : 'wexlan.hide', { name }), turn, { 'aria-pressed': String(!!hidden) }),
          others,
        );
      }),
    );
    empty.hidden = tags.length > 0;
  };
  return { element, refresh, add: () => void add() };
}

/// Scenes keep a camera and what is hidden.
export function createScenes(host: PanelHost): Panel {
  const list = h('ul', { class: 'wexlan-list', 'aria-label': t('wexlan.panel.scenes') });
  const empty = h('div', { class: 'empty' }, icon(cameraIcon), h('p', null, t('wexlan.scenes.empty')));
  const element = h('div', null, list, empty, more(t('wexlan.scenes.add'), () => host.keepScene()));
  const refresh = () => {
    const { scenes } = host.model;
    list.replaceChildren(
      ...scenes.map(({ name }, at) => {
        // Scenes are known by place alone, also to `goTo` and `keepScene`. After one is deleted
        // the later ones move up, and rows that weren't refreshed would point one too far.
        const others = dots(name, () => [
          { label: t('wexlan.scenes.update'), action: () => host.keepScene(at) },
          rename(name, (next) => host.change(t('wexlan.undo.scene'), (_, model) => (model.scenes = model.scenes.map((scene, i) => (i === at ? { ...scene, name: next } : scene))))),
          { label: t('wexlan.delete'), action: () => host.change(t('wexlan.undo.scene'), (_, model) => (model.scenes = model.scenes.filter((__, i) => i !== at))) },
        ]);
        return h('li', { class: 'item' }, icon(cameraIcon, 'small'), h('button', { type: 'button', class: 'wexlan-name', onclick: () => host.goTo(at) }, name), others);
      }),
    );
    empty.hidden = scenes.length > 0;
  };
  return { element, refresh };
}

