/// The template field of the New building dialog: which template, and what is in it. The preview comes on its
/// own time, so nothing else in the dialog waits for it.

import type { Host } from '../../../shell/files/host';
import type { HostFile } from '../../../shell/files/host-file';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { readStyle, setStyleTemplate } from '../style/work-style';
import type { TemplatePreview } from './preview';
import { templateStore, type TemplateRecord } from './store';
import { parseTeamValue, teamClient, teamTemplates, teamValue, type ListedTemplate } from './team';

/**
 * The dialog should ask for the problem again after each call of changed, and after bytes has
 * given null. While a preview is still being read the problem is empty, so a choice can be used
 * before it is shown.
 */
export interface TemplateField {
  element: HTMLElement;
  preview: HTMLElement;
  /// What is wrong with the choice, in words, or empty when it can be used.
  problem(): string;
  /// The chosen template's file, or nothing, with the reason told in `problem`.
  bytes(): Promise<Uint8Array | null>;
}

const [trash, users] = iconNames('trash', 'users-group');
const FILE = '@file';

/**
 * The select's value is the choice, and refresh brings the rest in line with it: the remove
 * button, the problem and the preview. Code that changes the options or the value has to call
 * refresh itself, since the browser reports only what the person picks.
 */
export function startField(host: Host, changed: () => void): TemplateField {
  const store = templateStore();
  // Without the suite's connection there is no client, and the team button is left out.
  const team = globalThis.wjSambly ? teamClient() : null;
  let stored: TemplateRecord[] = [];
  let shared: ListedTemplate[] = [];
  let file: HostFile | null = null;
  let wrong = '';
  // Counts the calls of refresh, so that a slow one can tell that a newer one has begun.
  let turn = 0;
  // Promises are kept and not results, so the preview and bytes share one reading even when both
  // ask at the same time.
  const read = new Map<string, Promise<{ bytes: Uint8Array | null; picture?: string }>>();
  // Coming back to a choice shows its preview without opening the model again.
  const seen = new Map<string, Promise<TemplatePreview>>();

  const select = h('select', { class: 'select', onchange: () => void refresh() });
  const remove = h('button', { type: 'button', class: 'icon-button', 'aria-label': t('new.from.remove'), 'data-tip': t('new.from.remove'), onclick: () => void forget() }, icon(trash, 'small'));
  const said = h('p', { class: 'muted', role: 'status' });
  const pane = h('div', { class: 'new-preview' });

  const list = () => {
    // Replacing the options loses the selection, so it is noted here and set again below if its
    // option is still there. Otherwise the browser takes the first one.
    const known = select.value;
    const option = (value: string, text: string) => h('option', { value }, text);
    select.replaceChildren(
      ...(file ? [option(FILE, file.name)] : []),
      ...stored.map(({ id, name }) => option(id, name)),
      ...shared.map((each) => option(teamValue(each), each.name ?? each.id)),
      ...(stored.length || shared.length || file ? [] : [option('', t('new.from.none'))]),
    );
    if ([...select.options].some(({ value }) => value === known)) select.value = known;
  };
  const load = async (choice: string): Promise<{ bytes: Uint8Array | null; picture?: string }> => {
    // The form of the text decides where the bytes come from: a team value, the picked file, or
    // else the id of a stored template. Null means that there is nothing to be had there.
    if (parseTeamValue(choice)) return { bytes: team && (await teamTemplates(team).bytes(choice)) };
    if (choice === FILE) return { bytes: (await file?.bytes()) ?? null };
    return (await store.getTemplate(choice)) ?? { bytes: null };
  };
  const readChoice = (choice: string) => {
    let known = read.get(choice);
    if (!known) read.set(choice, (known = load(choice)));
    // a template that could not be fetched is asked for again the next time
    known.catch(() => read.delete(choice));
    // The catch above only clears the entry. The caller waits for the same promise and still sees
    // the failure.
    return known;
  };
  // Failures become results here, so waiting for a preview in refresh doesn't throw.
  const look = async (choice: string): Promise<TemplatePreview> => {
    try {
      const { bytes } = await readChoice(choice);
      if (!bytes) return { ok: false, error: 'new.pv.err.read', why: t('new.from.gone') };
      // The engine and the model code are loaded only once there are bytes to look at.
      const [{ templatePreview }, engine, { IfcModel }] = await Promise.all([import('./preview'), import('../../ifc/engine'), import('../../model/ifc-model')]);
      return await templatePreview(bytes, engine, IfcModel);
    } catch (error) {
      return { ok: false, error: 'new.pv.err.read', why: error instanceof Error ? error.message : String(error) };
    }
  };

  const refresh = async () => {
    const mine = ++turn;
    const choice = select.value;
    // Only templates kept in this browser can be removed, and forget relies on that.
    remove.hidden = !stored.some(({ id }) => id === choice);
    wrong = choice ? '' : t('new.from.pick');
    // The advice goes once something is chosen, while other messages, such as that of a removal,
    // stay.
    if (!choice) said.textContent = t('new.from.how');
    else if (said.textContent === t('new.from.how')) said.textContent = '';
    pane.replaceChildren(...(choice ? [h('p', { class: 'muted' }, t('new.pv.busy'))] : []));
    // Told twice: now, with the old problem gone, and again when the preview has its answer.
    changed();
    if (!choice) return;
    let result = seen.get(choice);
    if (!result) seen.set(choice, (result = look(choice)));
    const preview = await result;
    // A failed preview is forgotten, so choosing the template again tries again. This comes before
    // the check of the turn and so holds for an outdated call too.
    if (!preview.ok) seen.delete(choice);
    const picture = stored.find(({ id }) => id === choice)?.picture;
    // A newer refresh has taken over the pane and the problem, and this answer must not overwrite
    // them.
    if (mine !== turn) return;
    wrong = preview.ok ? '' : t(preview.error, { why: preview.why });
    pane.replaceChildren(...(preview.ok ? await pictures(preview, picture) : []));
    changed();
  };
  const pickFile = async () => {
    const [picked] = await host.openFile([{ description: 'IFC', extensions: ['.ifc'] }]);
    // Nothing was picked, so the earlier choice stays.
    if (!picked) return;
    file = picked;
    // Each picked file has the same key, so what was read from the last one has to go first.
    read.delete(FILE);
    seen.delete(FILE);
    // The option must exist before it can be selected, because a select ignores a value that it
    // has no option for.
    list();
    select.value = FILE;
    await refresh();
  };
  const listTeam = async () => {
    try {
      // When this fails, the templates listed before stay in the select and only the message
      // changes.
      shared = await team!.list();
      said.textContent = shared.length ? '' : t('new.from.teamnone');
      list();
      await refresh();
    } catch (error) {
      said.textContent = t('new.from.teamgone', { why: error instanceof Error ? error.message : String(error) });
    }
  };
  const forget = async () => {
    // Always found, since the button is hidden unless a stored template is chosen.
    const { id, name } = stored.find((each) => each.id === select.value)!;
    await store.removeTemplate(id);
    // The usual template must not name one that is gone.
    if (readStyle().template === id) setStyleTemplate('');
    stored = stored.filter((each) => each.id !== id);
    // Set before refresh, which leaves it standing unless nothing remains to choose and the advice
    // takes its place.
    said.textContent = t('new.from.removed', { name });
    list();
    await refresh();
  };

  void store.list().then(
    (found) => {
      stored = found;
      list();
      const usual = readStyle().template;
      // The usual template may have been removed since, and then the first option stays chosen.
      if (stored.some(({ id }) => id === usual)) select.value = usual;
      void refresh();
    },
    () => refresh(), // without a store there are only files
  );
  return {
    element: h(
      'div',
      { class: 'stack' },
      h('label', { class: 'field' }, h('span', null, t('new.from')), h('span', { class: 'new-from' }, select, remove)),
      h(
        'div',
        { class: 'line' },
        h('button', { type: 'button', class: 'button', onclick: () => void pickFile() }, t('new.from.file')),
        team && h('button', { type: 'button', class: 'button', onclick: () => void listTeam() }, icon(users, 'small'), t('new.from.team')),
      ),
      said,
    ),
    preview: pane,
    problem: () => wrong,
    async bytes() {
      // Noted once, so a change of the select during the reading doesn't mix two templates.
      const choice = select.value;
      try {
        const { bytes } = await readChoice(choice);
        // A stored template that could be read becomes the usual one for the next time. Picked
        // files and team templates don't.
        if (!bytes) wrong = t('new.pv.err.read', { why: t('new.from.gone') });
        else if (stored.some(({ id }) => id === choice)) setStyleTemplate(choice);
        return bytes;
      } catch (error) {
        const why = error instanceof Error ? error.message : String(error);
        // A failed request to the team gets other words than a file that can't be read.
        wrong = parseTeamValue(choice) ? t('new.from.teamgone', { why }) : t('new.pv.err.read', { why });
        return null;
      }
    },
  };
}

/**
 * The kept picture comes first if there is one, then the levels and the counts. The diagram draws
 * at most twelve levels, but the alt text and the count cover them all.
 */
async function pictures({ levels, elements, types }: Extract<TemplatePreview, { ok: true }>, picture?: string): Promise<HTMLElement[]> {
  const { levelDiagram } = await import('./preview');
  return [
    ...(picture ? [h('img', { src: picture, alt: '' })] : []),
    h('img', { src: levelDiagram(levels, 320, 180), alt: levels.map(({ name }) => name).join(', ') }),
    h('p', { class: 'muted' }, t('new.pv.holds', { levels: levels.length, elements, types })),
  ];
}

/**
 * It has to be var: TypeScript doesn't find let or const on globalThis. Here only its presence is
 * tested.
 */
declare global {
  /// The suite's live connection, where a team is signed in.
  var wjSambly: object | undefined;
}
