/// Families: elements that know their sizes. What they need is loaded when the panel is first seen, or when a model has some.

import { dispose, type Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { watchSight } from '../core/watch-sight';
import type { FamiliesPanel } from './families-ui';
import { itemKinds, type ItemKind } from '../library/item-kinds';
import { otherCards } from '../library/other-cards';
import { asFamily } from '../stairs/stair-sketch';
import { FAMILY_OBJECT_TYPE } from './mark';
import './families.css';

/**
 * Hooks families into the application while loading their heavier parts only on demand. The panel
 * is imported once, by whichever comes first of opening it, seeing it or editing a family; grips,
 * plan symbols and property rows come with `join`, as soon as the current model has a family in
 * it. Edits and a change of model run `follow`, which tries to join and refreshes a panel that is
 * there. All that is registered here is taken back by the returned `Dispose`.
 */
const [familyIcon] = iconNames('components');

export function install(app: HalvynContext): Dispose {
  const { ST, t } = app;
  const noModel = () => (app.cur() ? '' : t('app.why.nomodel'));
  const { modelUi } = ST;
  if (!modelUi) throw new Error('Families need the plan editor.');
  const kit = () => modelUi.kit;
  const element = h('div', { class: 'library-place' });
  const actions = h('div', { class: 'line' });
  let making: Promise<FamiliesPanel> | null = null;
  // The promise itself is kept, so callers that come while the import still runs share one panel
  // instead of making a second.
  const panel = () =>
    (making ??= import('./families-ui').then(({ createFamiliesPanel }) => {
      const made = createFamiliesPanel(app, kit);
      // The palette is given `element` and `actions` at once, while they are empty; the panel
      // fills them when it arrives, so these two must stay the same nodes.
      element.replaceChildren(made.element);
      actions.replaceChildren(...made.actions);
      return made;
    }));
  const open = async () => {
    // The palette shows before the panel is loaded, so the command answers at once.
    ST.workspace?.reveal('families');
    (await panel()).refresh();
  };
  const edit = (key: string, size?: string) => void panel().then((made) => made.edit(key, size));

  /// What elements of families need while they are changed or picked.
  let joined = false;
  const join = () => {
    // A model without a family group costs only this lookup, made again at each edit until one
    // appears.
    if (joined || !app.cur() || !kit().writer().index.withText('IFCGROUP', 'ObjectType', FAMILY_OBJECT_TYPE).length) return;
    // Set before the import, not after it: an edit during loading would otherwise join twice and
    // add the grips and symbols double.
    joined = true;
    void import('./in-model-ui').then(({ joinModel }) => {
      content = joinModel(app, kit, edit);
      // The plan and the properties were drawn before the extensions came, so both are made anew
      // to take them in.
      kit().buildScene();
      app.properties.refresh();
    });
  };
  // Null until `join` has loaded its part; the properties section shows nothing for families until
  // then.
  let content: ReturnType<typeof import('./in-model-ui').joinModel> | null = null;

  // Held in a constant because the removal below finds it by identity.
  const cards: (typeof otherCards)[number] = (...given) => import('./library-cards-ui').then(({ wallCards }) => wallCards(...given));
  otherCards.push(cards);
  asFamily.place = async (stair) => (await import('./stair-family-ui')).placeStairFamily(kit(), stair);
  // A type is taken only if its recipe has a list of layers; families go to the panel's own code.
  const kinds: ItemKind[] = [
    { fits: ({ kind, type }) => kind === 'type' && Array.isArray((type?.recipe as { layers?: unknown } | undefined)?.layers), label: 'typepack.item.add', take: async (_, __, item) => (await import('./type-pack-ui')).addTypeItem(app, kit, item) },
    { fits: ({ kind }) => kind === 'family', label: 'fam.item.add', take: async (_, __, item) => (await import('./families-ui')).addFamilyItem(app, kit, item) },
  ];
  // Pushed together, since the removal below cuts out both as one run that starts at the first.
  itemKinds.push(...kinds);
  const follow = () => {
    join();
    // Refreshes a panel that has been asked for, but doesn't load one for the sake of an edit.
    void making?.then((made) => made.refresh());
  };
  // A model may be open already, and no event would tell of it.
  follow();
  return dispose(
    () => void otherCards.splice(otherCards.indexOf(cards), 1),
    () => void (asFamily.place = null),
    () => void itemKinds.splice(itemKinds.indexOf(kinds[0]), kinds.length),
    watchSight(element, () => void panel().then((made) => made.refresh())),
    app.palettes.add({ id: 'families', label: 'fam.title', icon: familyIcon, side: 'right', with: 'panel', element, actions: [actions] }),
    app.commands.add({ id: 'family.open', label: 'fam.open', tip: 'fam.open.tip', icon: familyIcon, run: open, why: noModel }),
    app.ribbon.add({ id: 'family.open', group: 'place', big: true }),
    app.commands.add({ id: 'types.save', label: 'typepack.save', tip: 'typepack.save.tip', icon: 'package-export', run: () => import('./type-pack-ui').then(({ openSaveTypes }) => openSaveTypes(app, kit)), why: noModel }),
    app.commands.add({ id: 'types.bring', label: 'typepack.bring', tip: 'typepack.bring.tip', icon: 'package-import', run: () => import('./type-pack-ui').then(({ openBringTypes }) => openBringTypes(app, kit)), why: noModel }),
    app.ribbon.add({ id: 'types.save', group: 'export' }),
    app.ribbon.add({ id: 'types.bring', group: 'import' }),
    app.properties.section({ id: 'family', order: 14, content: (picked) => content?.(picked) }),
    app.on('edit', follow),
    app.on('active', follow),
  );
}
