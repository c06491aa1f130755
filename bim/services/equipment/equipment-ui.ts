/// Equipment in the application: a kind with its values is taken in the hand and placed with every click, and its
/// values can be changed where it stands.

import { Matrix4 } from 'three';
import type { Point } from '../../../base/plane';
import { dispose, type Dispose } from '../../../base/dispose';
import { Refusal } from '../../../base/refusal';
import { openDialog } from '../../../shell/dialogs/dialog';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, PropertyRow, SectionContent } from '../../core/state';
import { isMetric, lenMark } from '../../core/units';
import type { Placing } from '../../edit/modify/placing-tool-ui';
import { againstWall, facesOf } from '../../library/placed';
import { undersideAt } from '../../library/overhead-ui';
import { apply } from '../../ifc/geometry/math';
import type { DrawKit } from '../../plan/draw/kit';
import { createOptions, type Choices, type OptionField } from '../../plan/tools/options-ui';
import { rowsFor } from '../../plan/tools/rows-ui';
import { drawnSection } from '../../plan/tools/section-ui';
import { reading } from '../../plan/tools/reading-ui';
import { baseItem } from '../../write/library-item';
import { together } from '../../write/together';
import { pipeMaterials, pipeRows } from '../runs/run';
import { connectionsOf, portsOfParts } from '../runs/ports';
import { DUCT_SYSTEMS, PIPE_SYSTEMS, systemLabel } from '../runs/systems';
import type { Built } from './built';
import { compareProduct } from './compare-product';
import { portName, portSize } from './port-words';
import { edgesOf, outlineOf } from './edges';
import { builtOf, changeEquipment, EQUIPMENT_PSET, kindName, placed, placeEquipment, portsAt, readEquipment, removeEquipment, type Equipment, type EquipmentChange, type PlacedPort } from './equipment';
import { buildEquipment, EQUIPMENT, equipmentValues, type Field, type FieldType, type Value, type Values } from './kinds';

const [equipmentIcon] = iconNames('engine');

/// What a choice of families adds; told by whoever keeps them.
export const familyChoices = { read: (): Choices => [] };

/// The values that a field offers, or null where one is typed.
export function choicesOf(kit: DrawKit, type: FieldType): Choices | null {
  const { t, units } = kit;
  if (type === 'len' || type === 'kw') return null;
  // The value kept is the inch size in both unit systems; metric changes just the label, so size 2
  // reads as DN 50 (2").
  if (type === 'nps') return pipeRows('steel', '40').map(({ size, dn }) => [size, isMetric(units) ? `DN ${dn} (${size}")` : `${size}"`]);
  if (type === 'sys:pipe') return Object.keys(PIPE_SYSTEMS).map((system) => [system, systemLabel('pipe', system)]);
  if (type === 'sys:duct') return Object.keys(DUCT_SYSTEMS).map((system) => [system, systemLabel('duct', system)]);
  if (type === 'fam') return familyChoices.read();
  // "1/2" gets an inch mark, "12" stays as it is, and a word such as "gas" is looked up among the
  // texts.
  return type.map((word) => [word, /^\d/.test(word) ? (word.includes('/') ? `${word}"` : word) : t(`mep.eq.c.${word}`)]); // sizes and counts are words themselves
}

const USUAL_CEILING = 2500; // mm

/// The next tag: "AHU-1" gives "AHU-2".
export const nextTag = (tag: string): string => tag.replace(/\d+$/, (number) => String(Number(number) + 1));

/**
 * Without a model view there is nothing to extend, and the disposer does nothing. Otherwise `held`
 * describes the piece in hand: the option fields write to it, start() builds it and hands it to
 * the placing tool, and put() commits it at a click.
 */
export function installEquipment(app: HalvynContext): Dispose {
  const ui = app.ST.modelUi;
  if (!ui) return () => {};
  const kit = () => ui.kit;
  const { t } = app;
  // `values` has just what was chosen; missing ones fall back to the usual values of the kind. `z`
  // is null until a height is typed, which lets heightAt look for a ceiling.
  const held = { kind: 'radiator', values: {} as Record<string, Value>, z: null as number | null, tag: '' };
  const here = reading(kit, (w, level) => readEquipment(w).filter(({ storey }) => storey === level), []);
  // The placing tool serves other things too, so its name alone does not tell that equipment is in
  // hand.
  let on = false;

  // Gives null where the values cannot be built. A Refusal carries a text key for the status line;
  // callers go on with an empty ghost or place nothing.
  const build = (): Built | null => {
    try {
      return buildEquipment(held.kind, equipmentValues(held.kind, held.values));
    } catch (error) {
      if (error instanceof Refusal) kit().status(t(error.key, error.fill), true);
      return null;
    }
  };

  // The list is made from `held` at each call, because the fields after the first depend on the
  // kind chosen.
  const fields = (): OptionField[] => [
    { kind: 'choice', id: 'kind', label: t('mep.eq.kind'), value: held.kind, choices: Object.keys(EQUIPMENT).filter((kind) => kind !== 'oem' || familyChoices.read().length).map((kind) => [kind, kindName(kind)] as const), set(kind) {
      // Values belong to a kind, so a new kind drops them together with the typed height; a
      // product begins with the first family offered. start() comes last because it builds from
      // `held`.
      Object.assign(held, { kind, values: kind === 'oem' ? { family: familyChoices.read()[0]?.[0] ?? '' } : {}, z: null });
      start();
    } },
    ...EQUIPMENT[held.kind].fields.map(([key, type, usual]): OptionField => {
      // The usual value is shown but not stored, so `held.values` keeps to what somebody set.
      const value = held.values[key] ?? usual;
      const set = (next: Value) => {
        held.values[key] = next;
        start();
      };
      const field = { id: `eq-${key}`, label: t(`mep.eq.f.${key.toLowerCase()}`) };
      const choices = choicesOf(kit(), type);
      if (choices) return { ...field, kind: 'choice', choices, value: String(value), set };
      if (type === 'kw') return { ...field, kind: 'number', least: 0.1, most: 5000, unit: 'kW', value: Number(value), set };
      return { ...field, kind: 'length', least: 10, value: Number(value), set };
    }),
    { kind: 'length', id: 'height', label: t('mep.height'), least: -Infinity, value: held.z ?? usualHeight(), set: (z) => ((held.z = z), start()) },
    { kind: 'text', id: 'tag', label: t('mep.eq.tag'), value: held.tag, set: (tag) => void (held.tag = tag) },
  ];
  const options = createOptions(kit, fields);

  // The build that start() made last, or null if it was refused. usualHeight reads it, so it has
  // to be set before the options are refreshed.
  let shown: Built | null = null;
  // Hanging pieces with one port go to 2500; with more ports their top is there, so a height of
  // 300 gives 2200. A piece whose z0 is not 0, such as a manifold with -60, gets 400, a radiator
  // with a back 100, and the rest stand on the floor.
  const usualHeight = () => (shown?.hangs ? USUAL_CEILING - (shown.ports.length === 1 ? 0 : shown.h) : shown?.z0 ? 400 : shown?.back && held.kind === 'radiator' ? 100 : 0);
  /// What hangs goes under the ceiling or floor over the place: air terminals with their face in it, others below it.
  const heightAt = (built: Built, [x, y]: Point): number => {
    // A typed height wins over what is overhead, and what does not hang needs no search.
    if (held.z !== null || !built.hangs) return held.z ?? usualHeight();
    const { S, storeyMatrix } = kit();
    const matrix = storeyMatrix(S.level);
    // The click is in the storey's plan; the ceiling and the underside are looked up with the
    // point after the storey's matrix.
    const at = matrix && apply(matrix, x, y, 0);
    const over = at && (kit().ceilingZ(S.level, at[0], at[1]) ?? undersideAt(app, at));
    // With a ceiling at 2700 and a height of 300, a piece with one port goes to 2700 and another
    // to 2400. Where no ceiling is found but an underside is, one with a single port goes down by
    // its height as well. With nothing overhead the usual height holds.
    return over ? over - (built.ports.length === 1 && kit().ceilingZ(S.level, at[0], at[1]) ? 0 : built.h) : usualHeight();
  };

  const put = (p: Point, rot: number): boolean => {
    const { level, commit, kb, S } = kit();
    const built = build();
    // False tells the placing tool that nothing was placed; neither the tag nor `after` has been
    // touched by then.
    if (!built || !level) return false;
    const name = familyChoices.read().find(([id]) => id === held.values.family)?.[1] ?? kindName(held.kind);
    const made = commit(placeEquipment({ storey: level.guid, name, kind: held.kind, values: held.values, x: p[0], y: p[1], z: heightAt(built, p), rot, tag: held.tag }), { label: name, verb: t('model.verb.placed') });
    if (!made) return false;
    // The tag counts on once the commit has succeeded, so a failed click uses up no number. The
    // refresh below shows the new tag.
    held.tag = nextTag(held.tag);
    S.reselect = () => [kb + made.id!];
    options.refresh();
    const then = after;
    // Cleared before it is called, so it runs once and may itself ask for another piece through
    // placeKind. The microtask lets put() return to the placing tool first.
    after = null;
    if (then) queueMicrotask(then);
    return true;
  };

  const start = () => {
    // `shown` is set first, since both the edges and the height field below ask usualHeight. A
    // refused build still starts the tool, with an empty ghost.
    const built = (shown = build());
    const { segs, arcs } = built ? outlineOf(built) : { segs: [], arcs: [] };
    const placing: Placing = {
      label: kindName(held.kind),
      icon: equipmentIcon,
      hint: t('mep.hint.equipment'),
      ghosts: [{ segs, arcs }],
      edges: built ? [{ positions: edgesOf(built), matrix: new Matrix4().makeTranslation(0, 0, held.z ?? usualHeight()) }] : [],
      from: [0, 0],
      options: options.element,
      // its back goes to a wall; library items stand in front of theirs, equipment behind it
      fit: !built?.back && !built?.rear ? undefined : (p) => {
        // The piece is described to againstWall as a box whose y runs from -d to 0, though its own
        // origin need not lie there.
        const found = againstWall(p, { ...baseItem(''), body: { type: 'box', x: -built.w / 2, y: -built.d, z: 0, w: built.w, d: built.d, h: built.h } }, facesOf(kit().S.outlines.values()));
        // Library items face the other way, so half a turn is added. Without a wall near, the
        // empty result is passed on.
        if (!found || !built.rear) return found && { p: found.p, turn: found.turn + 180 };
        // its pipes go to the wall, with room for their bends
        const [a, off] = [(found.turn * Math.PI) / 180, built.d / 2 + built.rear];
        // The piece is moved out from the wall by half its depth and the room for bends: at turn
        // 0, with d 180 and rear 100, that is 190 towards negative y.
        return { p: [found.p[0] + off * Math.sin(a), found.p[1] - off * Math.cos(a)], turn: found.turn };
      },
      put,
    };
    options.refresh();
    // Set before the tool is asked for; toolChanged leaves it standing as long as the name is
    // "placing".
    on = true;
    kit().ask('startPlacing', placing);
  };

  /// Other tools put a piece in hand that they need, and go on once it is placed.
  let after: (() => void) | null = null;
  const placeKind = (kind: unknown, then: unknown): true => {
    // The tag stays, while values and height of the piece held before would not fit the new kind.
    Object.assign(held, { kind, values: {}, z: null });
    start();
    // Set after start(), so that a tool change on the way, which may clear `after`, cannot lose
    // the new one.
    after = then as () => void;
    return true;
  };

  const isOn = () => on && kit().S.tool === 'placing';
  ui.extend({
    tools: [],
    placeKind,
    toolChanged(name) {
      // Leaving the tool also forgets `after`; otherwise a later, unrelated placing would set off
      // the tool that once waited.
      on &&= name === 'placing';
      if (name !== 'placing') after = null;
    },
    scene(scene) {
      const { S, kb } = kit();
      // Symbols are drawn in plans and ceiling plans; other views leave here.
      if (S.kind !== 'plan' && S.kind !== 'rcp') return;
      for (const eq of here()) {
        const { segs, arcs } = outlineOf(builtOf(eq), (p) => placed(eq, [...p, 0]).slice(0, 2) as Point);
        // The corners are turned with the piece, so a piece at 45 degrees has a slanted box and
        // not a larger upright one. The same four points serve as outline and fill.
        const poly = corners(builtOf(eq)).map((p) => placed(eq, [...p, 0]).slice(0, 2) as Point);
        scene.symbols.push({ key: kb + eq.id, lines: segs, arcs, poly, fills: [poly] });
      }
    },
    ownKeys(keys, kb) {
      for (const { id } of here()) keys.add(kb + id);
    },
    pick(key) {
      // Undoes the key made in scene(), which is the model's base plus the element's id.
      const eq = here().find(({ id }) => id === key - kit().kb);
      return eq ? { kind: 'equipment', guid: eq.guid, label: eq.tag || eq.name } : null;
    },
    remove: (items) => removeEquipment(items.filter(({ kind }) => kind === 'equipment').map(({ guid }) => guid)),
  });

  return dispose(
    app.commands.add({
      id: 'equipment.place', label: 'mep.eq.place', tip: 'mep.eq.place.tip', icon: equipmentIcon,
      // A second press puts the piece down and goes back to selecting.
      run: () => (isOn() ? kit().setTool('select') : start()),
      pressed: isOn,
      why: () => (app.cur() ? kit().whyTool('placing') : t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'equipment.place', group: 'services', big: true }),
    drawnSection(app, kit, 'equipment', (ids) => equipmentSection(kit(), here().filter(({ id }) => ids.has(id)), ids.size)),
  );
}

/// The box round a piece in its own plan.
function corners({ plan, w, d }: Built): Point[] {
  // The extent comes from the symbol, which may reach beyond the body. A circle counts by two
  // opposite corners: centre 0, 0 and radius 50 give -50, -50 and 50, 50.
  const points = plan.flatMap((entity): Point[] => (entity.type === 'poly' ? entity.pts.map(([x, y]): Point => [x, y]) : entity.type === 'circle' ? [[entity.x - entity.r, entity.y - entity.r], [entity.x + entity.r, entity.y + entity.r]] : []));
  // Without points, Math.min would give Infinity, so the size is laid about the origin: w 400
  // gives -200 to 200.
  const range = (axis: 0 | 1, size: number) => (points.length ? [Math.min(...points.map((p) => p[axis])), Math.max(...points.map((p) => p[axis]))] : [-size / 2, size / 2]);
  const [[x0, x1], [y0, y1]] = [range(0, w), range(1, d)];
  return [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
}

function equipmentSection(kit: DrawKit, picked: readonly Equipment[], count: number): SectionContent[] | null {
  const { t } = kit;
  // `count` is the whole selection, so one with other things in it gets no section here.
  if (!picked.length || picked.length !== count) return null;
  const [{ kind }] = picked;
  const rows = rowsFor<Equipment, EquipmentChange>(kit, picked, (to) => {
    // The same change goes to each piece picked, joined in one operation, so they are committed as
    // one.
    kit.commit(together(picked.map(({ guid }) => changeEquipment(guid, to))), {
      label: picked.length === 1 ? picked[0].name : t('model.elements', { n: picked.length }),
      verb: t('model.verb.changed'),
      select: picked.map(({ id }) => kit.kb + id),
    });
  });
  const valueRow = ([key, type]: Field) => {
    const label = `mep.eq.f.${key.toLowerCase()}`;
    const value = ({ values }: { values: Values }) => values[key];
    // Just the changed value is sent; changePieces lays it over the others, so new outlets keep
    // the pitch.
    const to = (next: Value): EquipmentChange => ({ values: { [key]: next } });
    const choices = choicesOf(kit, type);
    if (choices) return rows.choice(label, (eq) => String(value(eq)), choices, to);
    if (type === 'kw') return rows.number(label, (eq) => Number(value(eq)), to, [0.1, 5000], 'kW');
    // The limits here and for kW repeat those of the option fields in installEquipment; change
    // them in both places.
    return rows.length(label, (eq) => Number(value(eq)), to, 10);
  };
  /// A product takes the place of pieces once the person has seen what changes with it.
  const replace = async (family: string) => {
    const name = familyChoices.read().find(([id]) => id === family)?.[1];
    // A family that is not on offer changes nothing.
    if (!name) return;
    const product = buildEquipment('oem', equipmentValues('oem', { family }));
    const w = kit.writer();
    // A set, because several alike pieces would give the same line again.
    const said = new Set(picked.flatMap((eq) => {
      // The names of the ports that something is joined to; compareProduct marks a difference
      // there as used, which picks the sterner text.
      const used = new Set(portsOfParts(w, [eq.id]).filter((id) => connectionsOf(w, id).length).map((id) => w.read.str(w.read.a(id, 'Name')) ?? ''));
      return compareProduct(builtOf(eq), product, used).map((diff) => {
        if (diff.what === 'missing') return t(diff.used ? 'mep.swap.missing.used' : 'mep.swap.missing', { port: portName(diff.port.name) });
        if (diff.what === 'port') return t(diff.used ? 'mep.swap.port.used' : 'mep.swap.port', { port: portName(diff.port.name), from: portSize(diff.port, kit.units), to: portSize(diff.to, kit.units) });
        const length = (value: string | number) => lenMark(Number(value), kit.units);
        return t('swapcheck.size', { name: t(`swapcheck.dim.${diff.name}`), from: length(diff.from), to: length(diff.to) });
      });
    }));
    // With no difference to tell, the swap goes ahead without asking.
    if (said.size) {
      const list = h('ul', { class: 'stack' }, [...said].map((line) => h('li', null, line)));
      const answer = await openDialog({ title: t('mep.swap.title', { name }), content: list, size: 'small', buttons: [{ id: 'no', label: t('shell.cancel') }, { id: 'yes', label: t('mep.swap.yes'), kind: 'primary' }] }).closed;
      if (answer !== 'yes') return;
    }
    rows.change({ kind: 'oem', values: { family }, name });
  };
  // Value rows need one kind, as kinds differ in their fields; tag, height and rotation are common
  // to mixed kinds.
  const alike = picked.every((eq) => eq.kind === kind);
  const ports = picked.length === 1 ? portsAt(picked[0]) : [];
  return [
    {
      id: EQUIPMENT_PSET,
      title: alike ? kindName(kind) : t('model.elements', { n: picked.length }),
      rows: [
        rows.text('mep.eq.tag', ({ tag }) => tag, (tag) => ({ tag })),
        ...(kind !== 'oem' && familyChoices.read().length
          ? [{ ...rows.choice('mep.eq.product', () => '', [['', t('mep.oem.generic')], ...familyChoices.read()], () => ({})), edit: (family: string) => void replace(family) }]
          : []),
        ...(alike ? EQUIPMENT[kind].fields.map(valueRow) : []),
        rows.length('mep.height', ({ z }) => z, (z) => ({ z }), -Infinity),
        rows.number('mep.eq.rotation', ({ rot }) => rot, (rot) => ({ rot }), [-360, 360], '°'),
      ],
    },
    ...(ports.length ? [{ id: 'ports', title: t('mep.eq.ports', { n: ports.length }), rows: portRows(kit, ports, (portMats) => rows.change({ portMats: { ...picked[0].portMats, ...portMats } })) }] : []),
  ];
}

/// The connections of a piece; the many pairs of a manifold are one row.
function portRows({ t, units }: DrawKit, ports: readonly PlacedPort[], change: (mats: Record<string, string>) => void): PropertyRow[] {
  // Counting the flow ports alone gives the outlets: twelve outlets have 24 paired ports but
  // twelve of these.
  const outlets = ports.filter(({ name }) => /^flow-\d+$/.test(name));
  const pair = /^(flow|return)-\d+$/;
  const single = ports.filter(({ name }) => !pair.test(name)).map((port) => ({ label: portName(port.name), value: `${portSize(port, units)}, ${systemLabel(port.kind, port.system)}` }));
  // pipes that are drawn from a connection begin in its material
  const mats = [['', t('mep.port.mat.usual')] as const, ...pipeMaterials(t)].map(([value, label]) => ({ value, label }));
  // One choice is written for each name in `of`. The empty choice takes a material back, since
  // writeSets leaves empty ones out; `mixed` shows where the ports differ.
  const material = (label: string, of: readonly PlacedPort[]): PropertyRow => ({
    label, value: of[0].mat ?? '', choices: mats, mixed: of.some(({ mat }) => mat !== of[0].mat), edit: (mat) => change(Object.fromEntries(of.map(({ name }) => [name, mat]))),
  });
  // Duct connections get no material row, and paired ones share the row for outlets.
  const pipes = ports.filter(({ kind, name }) => kind === 'pipe' && !pair.test(name));
  return [
    ...single,
    ...(outlets.length ? [{ label: t('mep.port.outlets', { n: outlets.length }), value: portSize(outlets[0], units) }] : []),
    ...pipes.map((port) => material(t('mep.port.mat', { port: portName(port.name) }), [port])),
    ...(outlets.length ? [material(t('mep.port.mat.outlets'), ports.filter(({ name }) => pair.test(name)))] : []),
  ];
}
