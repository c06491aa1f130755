/// The library: furniture and fittings to place, and what can be said of them once they stand. The panel is built when
/// it is first seen.

import { dispose, type Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { LOOSE } from '../core/context-menu';
import type { HalvynContext } from '../core/state';
import { watchSight } from '../core/watch-sight';
import { PSETS } from '../write/placer';
import type { LibraryPanel } from './library-ui';
import { placedSchedule, placedSection } from './placed-ui';
import type {} from './swap-ui';
import './library.css';

const [libraryIcon, keepIcon, rowIcon] = iconNames('armchair', 'bookmark-plus', 'link');

/**
 * Needs the plan editor to be there already and throws without it. What is registered here is
 * light; the panel, dragging and what hangs above the cut are loaded when first needed.
 */
export function install(app: HalvynContext): Dispose {
  const { ST, t } = app;
  const { modelUi } = ST;
  if (!modelUi) throw new Error('The library needs the plan editor.');
  // Asks modelUi at each call instead of keeping the kit, so code that runs later gets the one
  // that is there then.
  const kit = () => modelUi.kit;
  const element = h('div', { class: 'library-place' });
  const actions = h('div', { class: 'line' });
  let making: Promise<LibraryPanel> | null = null;
  // The promise is kept, not the panel. Opening by command and coming into sight can both ask
  // before the import is done, and they then share one panel.
  const panel = () =>
    (making ??= import('./library-ui').then(({ createLibraryPanel }) => {
      const made = createLibraryPanel(app, kit);
      // The two empty boxes are handed to the palette at once and filled here, when the panel
      // exists.
      element.replaceChildren(made.element);
      actions.replaceChildren(...made.actions);
      return made;
    }));
  const open = async () => {
    ST.workspace?.reveal('library');
    const made = await panel();
    // The panel may have been made long before, so it is brought up to date each time it is
    // opened.
    made.refresh();
    made.focus();
  };
  // Without a panel there is nothing to refresh, and this must not cause it to load.
  const refresh = () => void making?.then((made) => made.refresh());
  // The target is an element of the model that was active, so it has to go before the panel is
  // drawn anew.
  const drop = () => {
    ST.swapTarget = null;
    refresh();
  };

  const loose = () => {
    const { classOf, keyBase } = app.cur()?.model ?? {};
    // Selected keys are shifted by the model's keyBase, while classOf goes by the plain ids. One
    // loose element in the selection is enough; without a model the answer is no.
    return !!classOf && [...ST.viewer.selection].some((key) => LOOSE.test(classOf.get(key - keyBase!) ?? ''));
  };
  const keep = async () => {
    await import('./keep-ui').then(({ keepSelected }) => keepSelected(app, kit()));
    // If the panel was never made, making is null and nothing is reloaded.
    await (await making)?.reload();
  };

  // who turns from the library to an element in a view wants to know about that; what was just placed is selected, too
  let clicked = false;
  const press = (event: PointerEvent) => {
    // Only the main button counts, and only while no tool is at work.
    clicked = !app.tool && event.button === 0;
  };
  // Listens in the capture phase, so it hears of the press before the elements inside the stage
  // do. Removing it takes the same function and the same true.
  app.stage.element.addEventListener('pointerdown', press, true);

  modelUi.extend(placedSchedule(kit));
  let dragged: Promise<typeof import('./dragging-ui')> | null = null;
  const dragging = () =>
    (dragged ??= import('./dragging-ui').then((made) => {
      modelUi.extend(made.draggedFurniture(app, kit));
      // The extension arrives after the selection was drawn, so the overlay is drawn again.
      kit().redrawOverlay();
      return made;
    }));
  let hung = false;
  const showHung = () => {
    // Called again at each edit and change of model, as the first placed item may come later.
    if (hung || !app.cur() || !kit().writer().index.withText('IFCPROPERTYSET', 'Name', PSETS.placement).length) return;
    // Set before the import, or an edit during loading would add the extension twice.
    hung = true;
    void import('./above-cut').then(({ aboveCut }) => {
      modelUi.extend(aboveCut(kit));
      kit().buildScene();
    });
  };
  showHung();
  const joined = async () => {
    const keys = (await dragging()).joinedKeys(kit());
    // One key alone is no row.
    if (keys.length > 1) app.select(keys);
    else app.status(t('library.row.why'), true);
  };
  return dispose(
    () => app.stage.element.removeEventListener('pointerdown', press, true),
    app.commands.add({ id: 'library.row', label: 'library.row', icon: rowIcon, run: joined, why: () => (loose() ? '' : t('library.row.why')) }),
    app.on('selection', ({ keys }) => {
      // Dragging is loaded with the first loose element selected, and not asked for again.
      if (!dragged && keys.size && loose()) void dragging();
      if (clicked && keys.size && element.checkVisibility()) ST.workspace?.reveal('panel');
      clicked = false;
    }),
    watchSight(element, () => void panel()),
    app.palettes.add({ id: 'library', label: 'library.title', icon: libraryIcon, side: 'right', with: 'panel', element, actions: [actions] }),
    app.commands.add({ id: 'library.open', label: 'library.open', tip: 'library.open.tip', icon: libraryIcon, run: open, why: () => (app.cur() ? '' : t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'library.open', group: 'place', big: true }),
    app.commands.add({ id: 'library.keep', label: 'library.keep', tip: 'library.keep.tip', icon: keepIcon, run: () => app.guard(keep), why: () => (loose() ? '' : t('library.keep.why')) }),
    app.ribbon.add({ id: 'library.keep', group: 'place' }),
    app.properties.section({
      id: 'library',
      order: 15,
      content: placedSection(app, kit, (guid, name) => {
        // Set before opening, so that it is there when open refreshes the panel.
        ST.swapTarget = { guid, name };
        void open();
      }),
    }),
    app.on('edit', refresh),
    app.on('edit', showHung),
    app.on('active', drop),
    app.on('active', showHung),
  );
}
