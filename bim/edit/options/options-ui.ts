/// The panel of design options. It chooses which option the views show, and into which new elements go.

import { dispose, type Dispose } from '../../../base/dispose';
import { ask, openDialog } from '../../../shell/dialogs/dialog';
import { menu, type MenuItem } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { soon } from '../../../shell/workspace/soon';
import type { HalvynContext, ModelEntry } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import type { PlanScene } from '../../plan/scene/scene';
import { ModelWriter } from '../../write/writer';
import { wholeOf } from '../../model/moving/placed';
import { acceptPrimary, addOption, addSet, cleanName, hiddenFor, makePrimary, options, readSets, removeOption, renameOption, toMain, toOption, type Choice, type OptionSet } from '../../model/design-options';

const [setIcon, shownIcon, otherIcon, editIcon, moreIcon, plusIcon] = iconNames('versions', 'eye', 'eye-off', 'pencil', 'dots', 'plus');

/// What is shown of a model's options. Each open model keeps its own.
interface Look {
  choice: Record<string, string>; // in the 3D view, and in plans that say nothing of their own
  gone: ReadonlySet<number>; // keys that the 3D view leaves out for it
}
const none = (): Look => ({ choice: {}, gone: new Set() });

/**
 * `choice` and `gone` belong to the active model and are swapped when another becomes active.
 * Changes to the file go through `run`, changes to what is shown through `show`; `sync` then
 * brings the 3D view in line, and `leaveOut` does the same for each plan scene.
 */
export function installOptions(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t, ST } = app;
  const { viewer } = ST;
  // Held weakly, so a model's look doesn't keep its entry alive.
  const looks = new WeakMap<ModelEntry, Look>();
  let { choice, gone }: Look = none();

  const writer = () => {
    const entry = app.cur();
    return entry ? new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid) : null;
  };
  const sets = (): OptionSet[] => {
    const w = writer();
    return w ? readSets(w) : [];
  };
  // A choice may name an option that has since been removed or renamed; the primary one counts as
  // shown then.
  const shownOf = ({ set, primary, options: all }: OptionSet) => (all.some(({ name }) => name === choice[set]) ? choice[set] : primary);

  // `choice` and `gone` are replaced rather than changed in place, so each new value has to be
  // stored again, or it would be lost on the next switch of models.
  const keep = () => {
    const entry = app.cur();
    if (entry) looks.set(entry, { choice, gone });
  };
  const keysFor = (wanted: Choice): Set<number> => {
    const w = writer();
    const guids = w ? hiddenFor(w, wanted) : new Set<string>();
    const base = app.cur()?.model.keyBase ?? 0;
    // Guids without a product are skipped, and the rest widen to their wholes, so parts disappear
    // along with what they belong to. Adding the model's key base turns ids into viewer keys.
    return new Set(guids.size ? wholeOf(w!, [...guids].flatMap((guid) => w!.productByGuid(guid) ?? [])).map((id) => base + id) : []);
  };
  const sync = () => {
    const next = keysFor(choice);
    if (!next.size && !gone.size) return;
    // Only the differences are touched: with 1 and 2 gone before and 2 and 3 wanted now, 1 comes
    // back, 3 goes and 2 stays hidden.
    viewer.vis.unhide([...gone].filter((key) => !next.has(key)));
    viewer.vis.hide([...next].filter((key) => !gone.has(key)));
    gone = next;
    // Stored before the visibility is applied, so that from here on `keepHidden` reads the new set
    // and not the old one.
    keep();
    viewer.applyVisibility();
  };
  /// Showing everything means the model, not all of its alternatives at once.
  const keepHidden = () => {
    // Goes through all open models, since those that aren't active have hidden alternatives too.
    // Once nothing is missing it returns early, so applying the visibility here can't go round
    // endlessly.
    const back = app.models.flatMap((entry) => [...(looks.get(entry)?.gone ?? [])]).filter((key) => !viewer.vis.hidden.has(key));
    if (!back.length) return;
    viewer.vis.hide(back);
    viewer.applyVisibility();
  };
  const show = (set: string, option: string) => {
    // Set before `sync` and `buildScene`, as both read the choice to find what to leave out.
    choice = { ...choice, [set]: option };
    keep();
    sync();
    if (kit().S.on) kit().buildScene();
    draw();
  };

  // The list is drawn again even when the commit gives no result. That drawing can also clear
  // `options.editing`, which matters to callers that go on afterwards.
  const run = (operation: Parameters<DrawKit['commit']>[0], label: string, done = '') => {
    const result = kit().commit(operation, { label, verb: t('dopt.verb'), select: kit().selectedKeys() });
    if (result && done) app.status(done, false, true);
    draw();
    return result;
  };
  const selectedGuids = () => {
    const { selectedKeys, kb } = kit();
    const w = kit().writer();
    return selectedKeys().flatMap((key) => w.guidOf(key - kb) ?? []);
  };
  const askName = async (title: string, value = ''): Promise<string | null> => {
    const input = h('input', { class: 'input', value, maxLength: 60 });
    const answer = await openDialog({ title, size: 'small', content: h('label', { class: 'field' }, h('span', null, t('prop.name')), input), buttons: [{ id: 'ok', label: t('dopt.ok') }] }).closed;
    // Null means the dialog was dismissed. An empty name is passed on as it is, and judging it is
    // left to the operation.
    return answer === 'ok' ? input.value : null;
  };
  const named = async (title: string, value: string, work: (name: string) => unknown) => {
    const name = await askName(title, value);
    if (name !== null) work(name);
  };

  const optionMenu = ({ set }: OptionSet, name: string, primary: boolean): MenuItem[] => {
    // Worked out when the menu is built and kept for its actions: by the time `run` returns, its
    // `draw` may have cleared `options.editing`, because the old name is gone from the file.
    const editing = options.editing?.set === set && options.editing.option === name;
    const guids = selectedGuids();
    return [
      { label: t(editing ? 'dopt.edit.end' : 'dopt.edit'), icon: editIcon, action: () => edit(editing ? null : { set, option: name }) },
      ...(guids.length ? [{ label: t('dopt.put'), icon: plusIcon, action: () => void run(toOption(guids, set, name), name) }] : []),
      ...(primary ? [] : [{ label: t('dopt.primary'), action: () => void run(makePrimary(set, name), name) }]),
      {
        label: t('dopt.rename'),
        action: () =>
          void named(t('dopt.rename'), name, (to) => {
            if (!run(renameOption(set, name, to), name)) return;
            const now = cleanName(to);
            // Takes up editing again under the new name, after the drawing inside `run` has
            // dropped the old one.
            if (editing) options.editing = { set, option: now };
            // The choice still holds the old name. Without moving it along, the set would fall
            // back to its primary option.
            if (choice[set] === name) show(set, now);
            else draw();
          }),
      },
      {
        label: t('dopt.remove'),
        action: () => {
          // Editing ends only if the removal went through and this was the option being edited.
          if (run(removeOption(set, name), name) && editing) edit(null);
        },
      },
    ];
  };
  const setMenu = ({ set, primary, options: all }: OptionSet): MenuItem[] => [
    { label: t('dopt.add'), icon: plusIcon, action: () => void named(t('dopt.add'), '', (name) => run(addOption(set, name), name)) },
    {
      label: t('dopt.accept', { name: primary }),
      action: async () => {
        // Counts the elements in the options that aren't primary: with 4 in the primary and 3 and
        // 2 in the others, the question names 5. With none there, it isn't asked.
        const others = all.filter(({ name }) => name !== primary).reduce((sum, { count }) => sum + count, 0);
        // Any answer but "yes" stops here, so closing the dialog is the same as cancelling.
        if (others && (await ask(t('dopt.accept.title', { name: primary }), t('dopt.accept.text', { n: others }), [{ id: '', label: t('shell.cancel') }, { id: 'yes', label: t('dopt.accept.go'), kind: 'danger' }])) !== 'yes') return;
        const result = run(acceptPrimary(set), set) as { kept?: number; deleted?: number } | null;
        if (result) app.status(t('dopt.accepted', { kept: result.kept, n: result.deleted }), false, true);
      },
    },
  ];
  const edit = (next: typeof options.editing) => {
    options.editing = next;
    // The option being edited is also shown, so that work on it is visible. Ending the editing
    // leaves the shown option as it is.
    if (next) show(next.set, next.option);
    app.status(t(next ? 'dopt.editing' : 'dopt.edit.ended', { name: next?.option }));
    draw();
  };

  const list = h('div', { class: 'options-list' });
  const button = (id: string) => h('button', { type: 'button', class: 'button small', onclick: () => void app.commands.execute(id) }, t(id === 'options.new' ? 'dopt.new' : 'dopt.main'));
  const toMainButton = button('options.main');
  const more = (label: string, items: () => MenuItem[]) => {
    const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'aria-haspopup': 'menu', onclick: () => void menu(button, '', items()) }, icon(moreIcon, 'small'));
    return button;
  };
  // Rebuilds the whole list from the file, so it needs no record of what changed. The menus it
  // makes work on the sets as read at this drawing.
  const draw = () => {
    const all = sets();
    toMainButton.hidden = !all.length;
    const { editing } = options;
    // Ends the editing of an option that the file no longer has, whichever change took it away.
    if (editing && !all.some(({ set, options: own }) => set === editing.set && own.some(({ name }) => name === editing.option))) options.editing = null;
    list.replaceChildren(
      ...all.map((each) => {
        const shown = shownOf(each);
        return h(
          'section',
          null,
          h('div', { class: 'option-set' }, icon(setIcon, 'small'), h('b', null, each.set), more(t('dopt.set.more', { name: each.set }), () => setMenu(each))),
          h(
            'div',
            { role: 'radiogroup', 'aria-label': each.set },
            each.options.map(({ name, primary, count }) =>
              h(
                'div',
                { class: 'option-row' },
                h(
                  'button',
                  { type: 'button', class: 'item', role: 'radio', 'aria-checked': name === shown, onclick: () => show(each.set, name) },
                  icon(name === shown ? shownIcon : otherIcon, 'small'),
                  h('span', { title: name }, name),
                  h('em', null, [primary && t('dopt.is.primary'), options.editing?.set === each.set && options.editing.option === name && t('dopt.is.edited'), String(count)].filter(Boolean).join(' · ')),
                ),
                more(t('dopt.more', { name }), () => optionMenu(each, name, primary)),
              ),
            ),
          ),
        );
      }),
      ...(all.length ? [] : [h('p', { class: 'options-none' }, t('dopt.none'))]),
    );
  };

  /// Plans leave out what their view, or the panel, doesn't show.
  const leaveOut = (scene: PlanScene) => {
    const own = kit().viewRange.designChoice ?? {};
    // The view's own choice wins set by set: if the panel says A and the view says B for the same
    // set, B is drawn, while sets that the view doesn't mention follow the panel.
    const keys = keysFor({ ...choice, ...own });
    if (!keys.size) return;
    // Entries with a text key always stay, since the keys to leave out are numbers.
    const stays = ({ key }: { key: number | string }) => typeof key !== 'number' || !keys.has(key);
    // Each list is replaced by a filtered copy on the same scene object, so whoever holds the
    // scene sees the shorter lists.
    for (const name of ['walls', 'through', 'cut', 'below', 'above', 'symbols', 'dims'] as const) Object.assign(scene, { [name]: (scene[name] as { key: number | string }[]).filter(stays) });
  };

  const redraw = soon(draw);
  ST.modelUi!.extend({ tools: [], scene: leaveOut });
  const newSet = () => void named(t('dopt.new'), '', (name) => run(addSet(name, t('dopt.first')), name));
  const main = () => void run(toMain(selectedGuids()), t('dopt.main'));
  // An empty text means the command can run, anything else is the reason why not. `picked` asks
  // this first, so a missing model is named before a missing selection.
  const open = () => (app.cur() ? '' : t('app.why.nomodel'));
  const picked = () => open() || (kit().selectedKeys().length ? '' : t('app.why.noselection'));
  const stop = dispose(
    app.commands.add({ id: 'options.show', label: 'dopt.title', icon: setIcon, why: open, run: () => void ST.workspace?.reveal('options') }),
    app.commands.add({ id: 'options.new', label: 'dopt.new', icon: plusIcon, why: open, run: newSet }),
    app.commands.add({ id: 'options.main', label: 'dopt.main', icon: 'arrow-back-up', why: picked, run: main }),
    app.ribbon.add({ id: 'options.show', group: 'groups' }),
    app.on('edit', () => (sync(), redraw())),
    app.on('visibility', keepHidden),
    app.on('active', (entry) => {
      // A model without a stored look starts with an empty one. The model being left keeps its
      // elements hidden, as its own `gone` stays in `looks`.
      ({ choice, gone } = (entry && looks.get(entry)) ?? none());
      // `options` is shared by the whole module, and the editing names a set of the model just
      // left.
      options.editing = null;
      // Compares against the restored `gone`, so only what has changed since the model was last
      // active is hidden or brought back.
      sync();
      redraw();
    }),
  );
  app.palettes.add({ id: 'options', label: 'dopt.title', icon: setIcon, side: 'left', with: 'model', element: h('div', { class: 'design-options' }, list, h('div', { class: 'options-tools' }, button('options.new'), toMainButton)) });
  draw();
  return stop;
}
