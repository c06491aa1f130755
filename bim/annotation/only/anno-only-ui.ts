/// The switch for annotations only: it fades or hides the model in the view shown and says so over the plan, with the
/// way back.

import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { PlanScene } from '../../plan/scene/scene';
import { classHidden } from '../../plan/scene/view-range';
import { ANNO_KINDS, ANNO_MODES, annoState, setAnnoState, type AnnoState } from '../../plan/scene/pick-scene';

/**
 * A state for each view, with a mode and a kind, is kept in step with a banner over the plan and
 * with the scene that is drawn. Changes from the banner and from the toggle go through one setter,
 * which stores the state, redraws the drawing or rebuilds the plan, and then updates the banner.
 * While a scene is being built, the extension rewrites it in place: the model is faded or dropped
 * and the annotations are filtered by kind. The banner goes by the view shown, the rewriting by
 * the view that `asked` names.
 */
export interface AnnoOnly {
  extension: DrawExtension;
  toggle(): void;
}

export function annotationsOnly(app: HalvynContext, kit: () => DrawKit, asked: () => string): AnnoOnly {
  const { t } = app;
  // An open drawing goes before the plan; this is asked anew each time, since either may change
  // while the banner stays.
  const view = () => app.ST.drawing?.key ?? kit().annoKey;
  const set = (change: Parameters<typeof setAnnoState>[1]) => {
    setAnnoState(view(), change);
    if (app.ST.drawing?.key) app.ST.drawing.redraw();
    else kit().buildScene();
    tell();
  };

  // The banner

  const choice = (label: string, of: string, values: readonly string[], take: (value: string) => void) => {
    const select = h('select', { class: 'select', 'aria-label': t(label) }, values.map((value) => new Option(t(`${of}.${value}`), value)));
    select.onchange = () => take(select.value);
    return select;
  };
  // The first mode is not offered, as switching off has its own button.
  const mode = choice('annoonly.label', 'annoonly.mode', ANNO_MODES.slice(1), (value) => set({ mode: value }));
  const kind = choice('annoonly.kind', 'annoonly.kind', Object.keys(ANNO_KINDS), (value) => set({ kind: value }));
  const note = h('span');
  const showLeft = h('button', { type: 'button', class: 'button small', onclick: () => set({ leftOut: true }) }, t('annoonly.showleft'));
  const off = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('annoonly.switchoff'), 'data-tip': t('annoonly.switchoff'), onclick: () => set({ mode: 'off' }) }, icon('x', 'small'));
  const banner = h('div', { class: 'anno-only', role: 'status', hidden: true }, h('b', { 'data-tip': t('annoonly.banner') }, t('annoonly.title')), mode, kind, note, showLeft, off);
  app.stage.plan.append(banner);
  const tell = () => {
    const state = annoState(view());
    banner.hidden = state.mode === 'off';
    Object.assign(banner.dataset, { mode: state.mode, kind: state.kind });
    if (banner.hidden) return;
    // Setting a select's value from code fires no change event, so this does not lead back into
    // `set`.
    mode.value = state.mode;
    kind.value = state.kind;
    // Only plan views are asked for hidden classes; in a drawing the note stays empty and its
    // button hidden.
    const hidden = app.ST.drawing?.key ? undefined : app.ST.views?.planSettings(view())?.hiddenClasses;
    const leaves = !!hidden && classHidden(hidden, 'IfcAnnotation');
    note.textContent = leaves ? t(state.leftOut ? 'annoonly.leftout.shown' : 'annoonly.leftout') : '';
    showLeft.hidden = !leaves || state.leftOut;
  };

  app.ST.drawing?.join({ shown: tell });

  // The scene. What is faded stays the same record as long as its original does, by which the canvas knows it

  const faded = new WeakMap<object, object>();
  const fade = <T extends object>(items: readonly T[]): T[] =>
    items.map((item) => {
      let made = faded.get(item) as T | undefined;
      // A copy is made once for each original, so an item changed in place would keep its old
      // copy. Weak keys let copies go with their originals.
      if (!made) faded.set(item, (made = { ...item, faded: true }));
      return made;
    });
  // The new lists are all worked out before `Object.assign` writes any, so each filter still sees
  // the scene as it was built.
  const reduce = (scene: PlanScene, { mode: how, kind: kept }: AnnoState) => {
    const keeps: readonly string[] = ANNO_KINDS[kept];
    const w = kit().writer();
    // Numeric room keys are element ids shifted by `kb`; taking it off gives the id to look up in
    // the file.
    const isTag = ({ key }: PlanScene['rooms'][number]) => typeof key === 'number' && w.file.type(key - kit().kb) === 'IFCANNOTATION';
    const rest = <T extends object>(items: readonly T[]): T[] => (how === 'hide' ? [] : fade(items));
    // Lines belonging to an annotation are symbols keyed by its key: annotation 7 owns the symbol
    // "7 lines".
    const own = new Set(scene.annos.map(({ key }) => `${key} lines`));
    const drawn = (symbol: PlanScene['symbols'][number]) => !!symbol.mark || !!symbol.callout || own.has(String(symbol.key));
    // Own lines go with the dimensions: if the kind lacks 'dims' they are dropped, while other
    // marks and callouts stay unfaded.
    Object.assign(scene, {
      annoOnly: true,
      walls: rest(scene.walls), through: rest(scene.through), cut: rest(scene.cut), below: rest(scene.below), above: rest(scene.above),
      symbols: [...rest(scene.symbols.filter((symbol) => !drawn(symbol))), ...scene.symbols.filter((symbol) => drawn(symbol) && (keeps.includes('dims') || !own.has(String(symbol.key))))],
      rooms: keeps.includes('text') ? scene.rooms.filter((room) => room.callout || isTag(room)).map((room) => ({ ...room, tag: true })) : [],
      dims: keeps.includes('dims') ? scene.dims.filter(({ anno }) => anno) : [],
      annos: scene.annos.filter((anno) => keeps.includes('note' in anno ? 'text' : 'dims')),
    } satisfies Partial<PlanScene>);
  };

  return {
    // Switching on starts with fading, whichever mode was used before.
    toggle: () => set({ mode: annoState(view()).mode === 'off' ? 'fade' : 'off' }),
    extension: {
      tools: [],
      refresh: tell,
      scene(scene) {
        const state = annoState(asked());
        if (state.mode !== 'off') reduce(scene, state);
      },
    },
  };
}
