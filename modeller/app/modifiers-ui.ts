/// What a mesh is shown as, in the panel of the selection: its cage, and its modifiers from the first to the last.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { cageAround, withPoints } from '../geometry/lattice';
import type { MeshDef } from '../geometry/mesh-def';
import { cleanValue, type Field, fieldsOf, type Modifier } from '../geometry/modifiers';
import { meshEdit, meshPreview } from '../model/mesh-edit';
import { choice, iconButton, lengthField, row } from './fields-ui';
import type { PanelHost } from './panels-ui';
import { MODIFIER_ICONS } from './ribbon-plan';

// Builds the rows for one mesh: a choice for its cage, then a block of controls for each modifier.
// A control shows the value from when the rows were built, but its edit is a function from a list
// of modifiers to a new one, applied to the list that the mesh has when the step runs. Finished
// edits go through `meshEdit`, and numbers that are still being typed through `meshPreview`.
iconNames('checks', 'chevron-up', 'trash', 'eye', 'eye-off');

const CAGES = [2, 3, 4, 5, 6];

export function shownRows(host: PanelHost, def: MeshDef): HTMLElement[] {
  const { model } = host;
  const { id, mods, lattice } = def;
  type Edit = (mods: readonly Modifier[]) => readonly Modifier[]; // of those that the mesh has then
  const change = (label: string, edit: Edit) =>
    host.edit(() =>
      meshEdit(model, id, label, (_, own) => {
        own.mods = edit(own.mods);
      }),
    );
  // Replaces only the modifier at place i and only the keys that `part` returns: with three
  // modifiers and i = 1, the first and third stay the same objects.
  const set = (i: number, part: (mod: Modifier) => Partial<Modifier>): Edit => (now) => now.map((mod, k) => (k === i ? { ...mod, ...part(mod) } : mod));
  const fieldRow = (mod: Modifier, i: number, name: string, field0: Field): HTMLElement => {
    const label = t(`wexlan.mod.${name}`);
    const title = t(`wexlan.mod.${mod.kind}`);
    const value = mod.values[name];
    // The value is cleaned here because min and max of a number input don't stop typed digits. For
    // a mirror, a new axis also resets `at`: if the mesh ends at 4 along axis 1, choosing 1 sets
    // it to 4, and a mesh without bounds gives 0.
    const withValue = (next: number): Edit =>
      set(i, (own) => {
        const values = { ...own.values, [name]: cleanValue(field0, next) };
        // a mirror that looks another way stands at another side
        return own.kind === 'mirror' && name === 'axis' ? { values: { ...values, at: def.mesh.bounds()?.max[next] ?? 0 } } : { values };
      });
    if (field0.type === 'length') return lengthField(host, label, value, (next) => change(title, withValue(next)));
    if (field0.type === 'axis') return choice(label, String(value), [0, 1, 2].map((k): [string, string] => [String(k), t(`wexlan.mod.axis.${k}`)]), (next) => change(title, withValue(Number(next))));
    if (field0.type === 'flag') {
      const box = h('input', { type: 'checkbox', checked: value > 0, 'aria-label': label });
      box.onchange = () => change(title, withValue(box.checked ? 1 : 0));
      return row(label, box);
    }
    const step = field0.type === 'factor' ? '0.05' : field0.type === 'angle' ? '5' : '1';
    const input = h('input', { class: 'input', type: 'number', min: String(field0.least), max: String(field0.most), step, value: String(value), 'aria-label': label });
    // An empty or half-typed field reads as NaN and shows nothing. The key of mesh, place and
    // field tells `host.show` which value goes on, so two fields don't share a step.
    const show = (done: boolean) => {
      if (Number.isFinite(input.valueAsNumber)) host.show(title, `${id}/${i}/${name}`, () => meshPreview(model, id, (_, own) => void (own.mods = withValue(input.valueAsNumber)(own.mods))), done);
    };
    input.oninput = () => show(false);
    input.onchange = () => show(true);
    return row(label, input);
  };
  const blocks = mods.map((mod, i) => {
    const name = t(`wexlan.mod.${mod.kind}`);
    // The up button swaps two neighbours: with [a, b, c] and i = 2, place 1 takes c and place 2
    // takes b. The first block has none, as nothing stands above it.
    const head = h(
      'div',
      { class: 'wexlan-mod' },
      icon(MODIFIER_ICONS[mod.kind], 'small'),
      h('b', null, name),
      i > 0 && iconButton('chevron-up', t('wexlan.mods.up'), () => change(name, (now) => now.map((_, k) => now[k === i ? i - 1 : k === i - 1 ? i : k]))),
      iconButton(mod.off ? 'eye-off' : 'eye', t(mod.off ? 'wexlan.mods.on' : 'wexlan.mods.off'), () => change(name, set(i, () => ({ off: mod.off ? undefined : true }))), { 'aria-pressed': String(!!mod.off) }),
      iconButton('trash', t('wexlan.delete'), () => change(name, (now) => now.filter((_, k) => k !== i))),
    );
    const fine = def.tooFine.includes(i) && h('p', { class: 'muted wexlan-mod-note' }, t('wexlan.mods.fine'));
    return h('div', { role: 'group', 'aria-label': name }, head, fine, Object.entries(fieldsOf(mod.kind)).map(([key, each]) => fieldRow(mod, i, key, each)));
  });
  // The empty choice sets the cage to null. A cage that is there is passed on to `withPoints` with
  // the new count; otherwise one is begun around the bounds of the shown mesh, and without bounds
  // there is none.
  const cage = choice(t('wexlan.cage'), lattice ? String(lattice.n) : '', [['', t('wexlan.cage.none')], ...CAGES.map((n): [string, string] => [String(n), `${n} × ${n} × ${n}`])], (next) => {
    const bounds = def.shown.bounds();
    host.edit(() => meshEdit(model, id, t('wexlan.cage'), (_, own) => void (own.lattice = next && bounds ? (lattice ? withPoints(lattice, Number(next)) : cageAround(bounds, Number(next))) : null)));
  });
  return [cage, ...blocks];
}
