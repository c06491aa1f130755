/// The list of linked files: linking one, reading it again after it changed, placing it, and taking it away.

import { iconNames, icon } from '../../shell/icons/icon';
import { openDialog } from '../../shell/dialogs/dialog';
import type { HostFile } from '../../shell/files/host-file';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { I4 } from '../ifc/geometry/math';
import { commit } from '../core/commit';
import { openedFrom } from '../core/opened-from';
import { wordsOf } from '../core/words-of';
import type { Operation } from '../write/operation';
import { editLinkLook } from './link-look-ui';
import { lookFor, mayLook, setLinkLook } from './link-looks';
import type { LinkedModels } from './linked-models';
import { addLink, changeLink, removeLink, type LinkMode, type ModelLink } from './model-links';
import type { LinkPlacer } from './place-link-ui';

/**
 * The names are taken apart by position, so a new icon goes into both lists at the same place.
 */
const [refreshIcon, fileIcon, removeIcon, eyeIcon, hiddenIcon] = iconNames('refresh', 'folder-open', 'x', 'eye', 'eye-off');

/**
 * The helpers below use dialog and say, which get their values only near the end. None of them may
 * therefore run before the dialog is open.
 */
export async function openLinks(app: HalvynContext, links: LinkedModels, placer: LinkPlacer): Promise<void> {
  const { t, host } = app;
  const body = h('tbody');
  // the looks are those of the view that the person is in
  const inPlan = app.stage.layout === 'plan' || (app.stage.layout === 'split' && app.stage.used === 'plan');
  // A plan that may not have looks of its own falls back to the 3D look, just as no plan does, and
  // the column heading then names the 3D view.
  const plan = inPlan ? app.ST.openViews?.viewKey() : null;
  const view = plan && mayLook(plan) ? plan : '3d';
  const viewName = view === '3d' ? t('ws.view.3d') : (app.ST.views?.anyName(view) ?? '');
  const table = h('table', { class: 'table folds' }, h('thead', null, h('tr', null, ['file', 'place', 'look', 'state'].map((name) => h('th', null, t(`links.col.${name}`, { view: viewName }))), h('th'))), body);
  const empty = h('p', { class: 'muted' }, t('links.empty'));

  const choose = async (): Promise<HostFile | undefined> => {
    const [file] = await host.openFile([{ description: 'IFC', extensions: ['.ifc', '.ifczip', '.ifcxml', '.ifcx'] }]);
    // Undefined comes back both when nothing was chosen and when the file is the one that the
    // active model was opened from. Only the second case leaves a message.
    const isOwn = !!file && (await openedFrom(file, [app.cur()!]));
    if (isOwn) say(t('links.err.self'));
    return isOwn ? undefined : file;
  };
  // Tells whether the file was read. An error counts as false, with its words in the note. The
  // note is emptied first, so callers write their own success message after this has returned.
  const read = async (id: string, file?: HostFile) => {
    let done = false;
    say('');
    await app.guard(async () => {
      try {
        done = await links.read(id, file);
      } catch (error) {
        say(wordsOf(error)); // the status line is covered by the dialog
      }
    });
    draw();
    return done;
  };
  // The rows are drawn again whatever came of the commit, and the problem replaces what the note
  // said. A success message therefore has to follow this call, too.
  const change = async (operation: Parameters<typeof commit>[1], name: string, verb: string) => {
    const { result, problem } = await commit(app, operation, { label: name, verb });
    say(problem);
    draw();
    return result;
  };
  const link = async () => {
    const file = await choose();
    if (!file) return;
    // The link is written before its file is read, because links.read looks up the record by its
    // id and gives up without one. If reading then fails, the link stays in the list as missing,
    // and its row offers to choose a file. Without a path, the bare file name serves as location.
    const made = (await change(addLink({ name: file.name, location: file.path ?? file.name }), file.name, 'links.verb.linked')) as { link: string } | undefined;
    if (made && (await read(made.link, file))) say(t('links.done', { file: file.name }));
  };
  /// Reads a link from the file that the person shows, which is then where it is looked for.
  const relocate = async ({ id, name, location }: ModelLink, file: HostFile | undefined): Promise<boolean> => {
    // Reading comes first, so a file that does not open leaves the stored location alone. A file
    // at the same location as before makes no commit.
    if (!file || !(await read(id, file))) return false;
    const place = file.path ?? file.name;
    if (place !== location) await change(changeLink(id, { location: place }), name, 'links.verb.found');
    return true;
  };
  // The file chooser opens only when reading the known file again has failed. If nothing is chosen
  // then, no success message follows.
  const refresh = async (each: ModelLink) => {
    // a file that has moved, or that a browser lets be read only when it is chosen anew
    if ((await read(each.id)) || (await relocate(each, await choose()))) say(t('links.read', { file: each.name }));
  };
  const place = async ({ id, name }: ModelLink, mode: LinkMode) => {
    // Nothing is committed here in this mode; the link keeps its placement until the placer is
    // done.
    if (mode === 'points') {
      dialog.close(); // the plan is needed for it
      return placer.start(id);
    }
    // Mode "file" takes the coordinates of the linked file as they are, hence the identity matrix.
    // The map matrix is null when either model has no map position.
    const m = mode === 'map' ? links.byMap(id) : I4;
    if (!m) {
      say(t('links.err.map'));
      // Drawing again sets the select back to the stored mode, since the refused one is still
      // showing in it.
      return draw();
    }
    // This changes only the record. The open model is moved by follow in linked-models.ts, which
    // runs on the edit event.
    await change(app.ST.modelUi!.kit.ask('placeLink', id, { mode, m }) as Operation, name, 'links.verb.placed');
  };

  const button = (drawing: string, label: string, run: () => unknown) =>
    h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: () => void run() }, icon(drawing, 'small'));
  const lookOf = (link: ModelLink) => {
    const looks = links.looks();
    const look = lookFor(link, view, looks);
    // Only whether this view has an entry for the link; the look itself may come from elsewhere.
    // It sets the mark on the button and is passed on to the editor.
    const own = looks.get(view)?.has(link.id);
    // The whole look is written with only show turned round, so style and the rest go along while
    // the link is hidden.
    const turn = () => change(setLinkLook(view, link.id, { ...look, show: !look.show }), link.name, 'links.verb.looks');
    const edit = async () => {
      // Without an operation from the editor, nothing is committed.
      const operation = await editLinkLook(link, { view, viewName, look, own: !!own });
      if (operation) await change(operation, link.name, 'links.verb.looks');
    };
    return h(
      'div',
      { class: 'line' },
      button(look.show ? eyeIcon : hiddenIcon, t(look.show ? 'links.look.hide' : 'links.look.show'), turn),
      h('button', { type: 'button', class: 'button small quiet', 'data-tip': t('links.look.open'), onclick: () => void edit() }, t(`links.look.${look.show ? look.style : 'hidden'}`), own && h('span', { class: 'own-look', role: 'img', 'aria-label': t('links.look.own'), title: t('links.look.own') })),
    );
  };
  // Builds all rows anew from the stored links. The handlers of a row hold the record as it was
  // then, so every change has to end in a draw, or they would work with an old location or mode.
  const draw = () => {
    const all = links.list();
    table.hidden = !all.length;
    empty.hidden = !!all.length;
    body.replaceChildren(
      ...all.map((each) => {
        const loaded = !!links.loaded(each.id);
        const modes: LinkMode[] = ['file', 'map', 'points'];
        // Placing needs the open file: byMap, for one, gives null for a link that is not loaded.
        const where = h('select', { class: 'select', 'aria-label': t('links.col.place'), disabled: !loaded }, modes.map((mode) => h('option', { value: mode, selected: mode === each.mode }, t(`links.mode.${mode}`))));
        where.onchange = () => void place(each, where.value as LinkMode);
        return h(
          'tr',
          null,
          h('td', { title: each.location }, each.name || each.location),
          h('td', null, where),
          h('td', null, lookOf(each)),
          h('td', { class: loaded ? '' : 'muted' }, t(loaded ? 'links.loaded' : 'links.missing')),
          h(
            'td',
            { class: 'number' },
            loaded ? button(refreshIcon, t('links.refresh'), () => refresh(each)) : button(fileIcon, t('links.choose'), async () => relocate(each, await choose())),
            button(removeIcon, t('links.remove'), () => change(removeLink(each.id), each.name, 'links.verb.removed')),
          ),
        );
      }),
    );
  };

  const dialog = openDialog({
    title: t('links.title'),
    class: 'links',
    content: h('div', null, table, empty),
    note: ' ',
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }, { id: 'link', label: t('links.add') }],
    accept: async (answer) => {
      // Any other answer starts linking and returns false, so that the dialog stays and shows the
      // new row and the message.
      if (answer === 'close') return true;
      await link();
      return false;
    },
  });
  const note = dialog.element.querySelector<HTMLElement>('footer > .note')!;
  note.setAttribute('role', 'status');
  const say = (text: string) => void (note.textContent = text);
  // The first rows come only now, as their handlers need both dialog and say.
  draw();
  await dialog.closed;
}
