/// The dialogs of manufacturers' products: what the model has, and one of them with its connections, read from a file
/// that the maker hands out.

import { Refusal } from '../../../base/refusal';
import { openDialog } from '../../../shell/dialogs/dialog';
import { rowList } from '../../../shell/dialogs/row-list';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { pipeRows } from '../runs/run';
import { DUCT_SYSTEMS, PIPE_SYSTEMS, systemLabel } from '../runs/systems';
import { INLINE } from '../runs/valves';
import { idFor } from '../specs/spec';
import { cleanFamily, FAMILY_LIMITS, planHull, type Family, type FamilyPort } from './family';
import { modelFamilies, removeFamily, saveFamily } from './families-in-model';
import { MESH_FILES, readBodyFile, settled, UNITS, type ReadBody } from './mesh-file';
import './families.css';

const [importIcon, editIcon, removeIcon] = iconNames('file-import', 'pencil', 'trash');

/**
 * Outward directions in the product's own frame, with z up and the front towards negative y.
 */
const FACES: Record<string, readonly [number, number, number]> = { left: [-1, 0, 0], right: [1, 0, 0], front: [0, -1, 0], back: [0, 1, 0], top: [0, 0, 1], bottom: [0, 0, -1] };

/**
 * Compares each part of the axis within 0.001. A missing axis gives `left`, but so does a slanted
 * one that matches no face, so a caller that must tell them apart compares again.
 */
const faceOf = (axis: readonly number[] | undefined) => (axis ? Object.keys(FACES).find((face) => FACES[face].every((value, i) => Math.abs(value - axis[i]) < 1e-3)) : 'left') ?? 'left';

/**
 * Settles when the dialog closes. The list is filled once before opening and again after each
 * edit, removal or import.
 */
export async function openFamilies(app: HalvynContext, kit: () => DrawKit): Promise<void> {
  const list = h('ul', { class: 'stack families-list' });
  // Takes a new writer each time, so the list shows the model as it is after the last change.
  const show = () => {
    const families = [...modelFamilies(kit().writer()).values()];
    const tool = (symbol: string, label: string, run: () => unknown) => h('button', { type: 'button', class: 'icon-button', 'aria-label': t(label), 'data-tip': t(label), onclick: () => void run() }, icon(symbol, 'small'));
    list.replaceChildren(
      ...(families.length
        ? families.map((family) =>
            h('li', { class: 'line' }, h('span', { class: 'grow' }, family.name, h('em', { class: 'muted' }, ` ${[family.maker, family.model].filter(Boolean).join(' ')}`)), h('span', { class: 'muted' }, t(`mep.oem.role.${family.role}`)),
              tool(editIcon, 'mep.oem.edit', () => editFamily(app, kit, family).then(show)),
              tool(removeIcon, 'mep.oem.remove', () => {
                kit().commit(removeFamily(family.id), { label: family.name, verb: t('model.verb.deleted') });
                show();
              })),
          )
        : [h('li', { class: 'muted' }, t('mep.oem.none'))]),
    );
  };
  const load = async () => {
    const [file] = await app.host.openFile([{ description: t('mep.oem.files'), extensions: MESH_FILES }], false);
    // Nothing was chosen, so there is no file to read.
    if (!file) return;
    try {
      await newFamily(app, kit, await readBodyFile(file), file.name);
    } catch (error) {
      // A refusal, such as a body with too many triangles, is told in the status line; other
      // errors are passed on.
      if (!(error instanceof Refusal)) throw error;
      app.status(t(error.key, error.fill), true);
    }
    show();
  };
  show();
  await openDialog({
    title: t('mep.oem.title'),
    content: h('div', { class: 'stack' }, list, h('div', null, h('button', { type: 'button', class: 'button', onclick: () => void load() }, icon(importIcon, 'small'), t('mep.oem.import')))),
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
  }).closed;
}

function newFamily(app: HalvynContext, kit: () => DrawKit, read: ReadBody, file: string): Promise<void> {
  const triangles = read.body.indices.length / 3;
  // cleanFamily has the same limit, but would apply it only on keeping, after the user had filled
  // in the whole form.
  if (triangles > FAMILY_LIMITS.triangles) throw new Refusal('mep.oem.err.big', { n: FAMILY_LIMITS.triangles, have: triangles });
  // An id already in use would make saveFamily replace that product, so the new one gets an id
  // apart from these.
  const taken = [...modelFamilies(kit().writer()).keys()];
  // The body goes along as `raw` only when the reader did not report millimetres; otherwise unit
  // and axis are not asked for.
  return editFamily(app, kit, { id: idFor(read.name, taken), name: read.name, maker: read.maker, model: read.model, role: 'equipment', base: '', ports: [], body: read.body, source: { file, format: read.format }, rev: 1 }, read.mm ? undefined : read);
}

/// `raw` is the body as the file has it, while its unit and axes can still be chosen.
async function editFamily(app: HalvynContext, kit: () => DrawKit, family: Family, raw?: ReadBody): Promise<void> {
  const input = (label: string, value: unknown = '', more: Record<string, unknown> = {}) => h('input', { class: 'input', 'aria-label': label, placeholder: label, value: String(value), autocomplete: 'off', ...more });
  const select = (label: string, choices: readonly (readonly [string, string])[], value: string, changed = () => {}) =>
    h('select', { class: 'select', 'aria-label': label, onchange: changed }, choices.map(([each, words]) => h('option', { value: each, selected: each === value }, words)));
  const [name, maker, model] = [input(t('mep.oem.name'), family.name), input(t('mep.oem.maker'), family.maker), input(t('mep.oem.model'), family.model)];

  // STL and OBJ start at millimetres, other formats at metres. Without `raw` the field is not
  // shown and its value is not used.
  const unit = select(t('mep.oem.unit'), Object.keys(UNITS).map((key) => [key, key]), raw?.format === 'stl' || raw?.format === 'obj' ? 'mm' : 'm', () => draw());
  // Formats with `gl` in their name start with Y up, as glTF defines it.
  const up = select(t('mep.oem.up'), [['z', 'Z'], ['y', 'Y']], raw && /gl/.test(raw.format) ? 'y' : 'z', () => draw());
  // Starts from the body as read each time, so switching from mm to m and back does not scale it
  // twice.
  const bodyNow = () => (raw ? settled(raw.body, UNITS[unit.value], up.value as 'y' | 'z') : family.body);
  const picture = h('div', { class: 'family-picture' });
  const size = h('span', { class: 'muted' });

  const kinds = Object.entries(INLINE).map(([key, { on }]) => [key, `${t(`mep.valve.${key}`)} (${t(`mep.run.${on}`)})`] as const);
  const base = select(t('mep.oem.base'), kinds, family.base);
  const role = select(t('mep.oem.role'), [['equipment', t('mep.oem.role.equipment')], ['inline', t('mep.oem.role.inline')]], family.role, () => draw());

  // The kind is put before the key, as in `pipe:hhw`, so that one choice carries both; read()
  // splits it at the colon.
  const systems = [...Object.keys(PIPE_SYSTEMS).map((key) => [`pipe:${key}`, systemLabel('pipe', key)] as const), ...Object.keys(DUCT_SYSTEMS).map((key) => [`duct:${key}`, systemLabel('duct', key)] as const)];
  const sizes = [['', '–'] as const, ...pipeRows('steel', '40').map((row) => [row.size, `${row.size}"`] as const)];
  const ports = rowList<FamilyPort>(t('mep.oem.ports'), family.ports, (port) => {
    const [title, diameter] = [input(t('mep.oem.port'), port.name), input(t('mep.oem.size'), port.size ?? '', { inputMode: 'decimal' })];
    const system = select(t('mep.system'), systems, `${port.kind ?? 'pipe'}:${port.system ?? 'hhw'}`);
    const way = select(t('mep.oem.way'), [['in', t('mep.oem.in')], ['out', t('mep.oem.out')]], port.direction ?? 'in');
    // Choosing a nominal size fills in the diameter, from inches to tenths of a millimetre: 1.66 ×
    // 254 rounds to 422, which gives 42.2. The empty choice leaves the diameter alone.
    const nominal = select(t('mep.oem.nominal'), sizes, port.nominal ?? '', () => {
      const row = pipeRows('steel', '40').find((each) => each.size === nominal.value);
      if (row) diameter.value = String(Math.round(row.od * 254) / 10);
    });
    const at = (['x', 'y', 'z'] as const).map((axis) => input(axis, port[axis] ?? '', { inputMode: 'decimal', onchange: () => draw() }));
    // on a face, a connection sits in its middle until it is told where
    const face = select(t('mep.oem.face'), Object.keys(FACES).map((key) => [key, t(`mep.oem.face.${key}`)]), faceOf(port.axis), () => draw());
    // Holds an axis that lies on none of the six faces, and is null otherwise. The select can only
    // show such an axis as `left`, so it is kept here to survive an edit.
    const own = !port.axis || FACES[faceOf(port.axis)].every((value, i) => Math.abs(value - port.axis![i]) < 1e-3) ? null : port.axis;
    return {
      cells: [title, system, way, nominal, diameter, face, ...at],
      read() {
        // A row with neither name nor diameter counts as not filled in, even if its selects have
        // values.
        if (!title.value.trim() && !diameter.value.trim()) return null;
        const [kind, key] = system.value.split(':');
        const middle = faceMiddle(bodyNow(), FACES[face.value]);
        // Each blank coordinate is filled on its own: with only z typed, x and y still come from
        // the middle of the face.
        const [x, y, z] = at.map((field, i) => (field.value.trim() ? field.value : middle[i]));
        // A slanted axis stays as long as the select says `left`; choosing another face replaces
        // it.
        const kept = own && faceOf(own) === face.value ? own : FACES[face.value];
        // The fields are still text here, hence the cast; cleanFamily makes numbers of them.
        // Spreading `port` first keeps what the row has no field for, such as `shape` and `h`.
        return { ...port, name: title.value, kind, system: key, direction: way.value, nominal: nominal.value, size: diameter.value, x, y, z, axis: [...kept] } as unknown as FamilyPort;
      },
    };
  }, () => draw());
  const problem = h('p', { class: 'spec-problem', role: 'alert', hidden: true });
  // Empty text hides the line, so the same call shows a problem and clears it.
  const say = (text: string) => {
    problem.textContent = text;
    problem.hidden = !text;
  };

  // Redraws everything that depends on the form. Being a function declaration, it can be named by
  // the fields above, but it uses `ports` and `baseField`, so it may run only once both exist.
  function draw(): void {
    const body = bodyNow();
    const hull = planHull(body);
    const box = boxOf(body);
    size.textContent = box.map(([from, to]) => Math.round(to - from)).join(' × ') + ' mm';
    // A connection whose x or y is not yet a number gets no mark.
    const marks = ports.read().map((port) => [Number(port.x), Number(port.y)]).filter((p) => p.every(Number.isFinite));
    // Half the side of a square view around the product's origin: a body 200 wide and 100 deep
    // gives 120, so the view runs from -120 to 120. The 1 keeps a body without extent from giving
    // an empty view.
    const reach = Math.max(1, ...box.slice(0, 2).map(([from, to]) => to - from)) * 0.6;
    // SVG elements have to be made in their own namespace, or the browser does not draw them.
    const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
    svg.setAttribute('viewBox', `${-reach} ${-reach} ${2 * reach} ${2 * reach}`);
    const shape = document.createElementNS(svg.namespaceURI, 'polygon');
    // SVG counts y downwards and the plan upwards, so y changes its sign, here and for the marks.
    shape.setAttribute('points', hull.map(([x, y]) => `${x},${-y}`).join(' '));
    svg.append(shape as SVGPolygonElement);
    for (const [x, y] of marks) {
      const dot = document.createElementNS(svg.namespaceURI, 'circle');
      // The radius follows the view, so marks look equally large for small and big products: 120
      // gives 4.8.
      for (const [key, value] of [['cx', x], ['cy', -y], ['r', reach / 25]] as const) dot.setAttribute(key, String(value));
      svg.append(dot as SVGCircleElement);
    }
    picture.replaceChildren(svg);
    // The hidden field is still read on keeping; cleanFamily empties the base of equipment.
    baseField.hidden = role.value !== 'inline';
  }
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);
  const baseField = field('mep.oem.base', base);
  const content = h(
    'div', { class: 'stack' },
    h('div', { class: 'family-head' }, picture, h('div', { class: 'spec-fields' }, field('mep.oem.name', name), field('mep.oem.maker', maker), field('mep.oem.model', model), field('mep.oem.role', role), baseField, raw && field('mep.oem.unit', unit), raw && field('mep.oem.up', up), size)),
    h('h3', null, t('mep.oem.ports')),
    h('div', { class: 'family-ports' }, ports.element),
    problem,
  );
  // The first drawing waits until the fields, rows and `baseField` are all made.
  draw();
  await openDialog({
    title: family.name || t('mep.oem.title'),
    size: 'wide',
    content,
    buttons: [{ id: 'keep', label: t('mep.spec.keep') }],
    accept() {
      // Spreading `family` first carries over the id and the source, which the form does not show.
      const made = cleanFamily({ ...family, name: name.value, maker: maker.value, model: model.value, role: role.value, base: base.value, ports: ports.read(), body: bodyNow() });
      say(made.error ? t(made.error.key, made.error.fill) : '');
      if (made.error) return false;
      // Asked before the commit, after which the product would be found in either case.
      const isNew = !modelFamilies(kit().writer()).has(family.id);
      // What the operation itself refuses, such as one product too many, appears in the same line
      // as the form's own problems.
      const done = kit().commit(saveFamily(made.family), { label: made.family.name, verb: t(isNew ? 'model.verb.added' : 'model.verb.changed'), onError: (_, text) => say(text) });
      if (done) app.status(t(`mep.oem.saved.${made.family.role}`, { name: made.family.name }), false, true);
      return !!done;
    },
  }).closed;
}

/**
 * Gives the lowest and highest value for x, y and z in that order.
 */
function boxOf({ positions }: Family['body']): [number, number][] {
  return [0, 1, 2].map((axis) => {
    let [from, to] = [Infinity, -Infinity];
    for (let i = axis; i < positions.length; i += 3) [from, to] = [Math.min(from, positions[i]), Math.max(to, positions[i])];
    return [from, to];
  });
}

/**
 * An axis part that is not zero picks that side of the box, and zero picks the middle. For x -100
 * to 100, y -50 to 50 and z 0 to 200, the right face gives [100, 0, 100].
 */
const faceMiddle = (body: Family['body'], axis: readonly number[]): number[] => boxOf(body).map(([from, to], i) => (axis[i] > 0 ? to : axis[i] < 0 ? from : (from + to) / 2));
