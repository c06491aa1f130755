/// Taking drafting views and details over from another project: one that is open beside this one, or an IFC file.

import { busy } from '../../../shell/busy/busy';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { IfcAPI } from '../../ifc/api';
import { hasRecords } from '../../model/length-unit';
import type { DrawKit } from '../../plan/draw/kit';
import { readDraftingViews } from '../../views/records/draft-records';
import { scaleText } from '../../views/records/scales';
import { displayUnit } from '../../core/lengths';
import { ModelWriter } from '../../write/writer';
import { readPieces } from '../drafting/piece-records';
import { addPacked, packViews } from './pack';

/**
 * One project to take from. The select finds it by its name, and the same name labels the commit.
 */
interface Source {
  name: string;
  w: ModelWriter;
}

/**
 * Offers the other open models that hold at least one drafting view or piece. If there are none, a
 * file is asked for first, and without a usable one no dialog opens. The target model changes only
 * when the dialog is accepted.
 */
export async function openBring(app: HalvynContext, kit: () => DrawKit, open: (id: string) => boolean): Promise<void> {
  const { t } = app;
  const has = ({ w }: Source) => readDraftingViews(w).length + readPieces(w).length > 0;
  const sources: Source[] = app.models.filter((entry) => entry !== app.cur()).map((entry) => ({ name: entry.name, w: writerOf(entry) })).filter(has);
  let source = sources.at(0) ?? null;

  const fromFile = async (): Promise<Source | null> => {
    // not as work of the application: some browsers never tell that nothing was chosen
    const [file] = await app.host.openFile([{ description: 'IFC', extensions: ['.ifc'] }]);
    if (!file) return null;
    // Set only at the end of the guarded work, so it stays null when the file cannot be read or
    // holds nothing to take.
    let read: Source | null = null;
    await app.guard(async () => {
      const made = await busy({ title: t('model.dv.bring.reading', { name: file.name }) }, async () => {
        const bytes = await file.bytes();
        // Tested before the parser opens anything. The null ends in the same message as a file
        // without views or pieces.
        if (!hasRecords(bytes)) return null;
        const api = new IfcAPI();
        // This writer is only read from; the result is written through the kit.
        return { name: file.name, w: new ModelWriter(null, api, api.OpenModel(bytes)) };
      });
      if (made && has(made)) read = made;
      else app.status(t('model.dv.bring.none', { name: file.name }), true);
    });
    return read;
  };
  if (!source) {
    source = await fromFile();
    if (!source) return;
    sources.push(source);
  }

  const list = h('div', { class: 'pack-list' });
  // Checkboxes by id, views and pieces together. It holds the boxes of the current source only, so
  // fill must clear it first.
  const chosen = new Map<string, HTMLInputElement>();
  const row = (key: string, name: string, beside = '') => {
    const box = h('input', { type: 'checkbox', checked: true });
    chosen.set(key, box);
    return h('label', null, box, h('span', null, name), h('small', null, beside));
  };
  // Rebuilds list and select from the current source. Every box starts checked, so a change of
  // source drops earlier choices. It uses the select declared below, so it must not run before
  // that line.
  const fill = () => {
    const { w } = source!;
    const [views, pieces] = [readDraftingViews(w), readPieces(w)];
    chosen.clear();
    list.replaceChildren(
      ...(views.length ? [h('h3', null, t('model.vs.kind.drafting')), ...views.map(({ id, name, scale }) => row(id, name, scaleText(scale, displayUnit())))] : []),
      ...(pieces.length ? [h('h3', null, t('model.dv.bring.pieces')), ...pieces.map(({ id, name }) => row(id, name))] : []),
    );
    from.replaceChildren(...sources.map((each) => new Option(each.name, each.name, false, each === source)), new Option(t('model.dv.bring.file'), ''));
  };
  const from = h('select', { class: 'select' });
  from.onchange = async () => {
    const file = from.value ? null : await fromFile();
    if (file) sources.push(file);
    // When no file comes back and no source has the chosen name, the old source stays, and fill
    // sets the select back to it.
    source = file ?? sources.find(({ name }) => name === from.value) ?? source;
    fill();
  };
  fill();

  const error = h('p', { class: 'bad', role: 'alert' });
  // Stays empty on cancel or when only pieces were added, and then no view is opened at the end.
  let first = '';
  void openDialog({
    title: t('model.dv.bring'),
    size: 'small',
    content: h('div', { class: 'stack' }, h('label', { class: 'field' }, h('span', null, t('model.dv.bring.from')), from), list, error),
    buttons: [{ id: '', label: t('model.gp.cancel') }, { id: 'add', label: t('model.dv.bring.go') }],
    accept(button) {
      if (!button) return true;
      const { w, name } = source!;
      const isChosen = ({ id }: { id: string }) => !!chosen.get(id)?.checked;
      // Packed on accept, so the boxes count as they stand now. Views are looked up again by id,
      // while pieces go along as whole records.
      const views = packViews(w, readDraftingViews(w).filter(isChosen).map(({ id }) => id));
      const pieces = readPieces(w).filter(isChosen);
      const level = kit().level ?? app.ST.views?.now.levels.at(0);
      const done = kit().commit(addPacked({ views, pieces }, { level: level?.guid ?? '' }), { label: name, verb: t('model.verb.added'), onError: (problem) => void (error.textContent = wordsOf(problem)) });
      if (!done) return false;
      first = done.views.at(0)?.id ?? '';
      // Adds up what packing left behind, such as 1 in one view and 2 in another for 3. A sum of 0
      // is filtered out of the message.
      const skipped = views.reduce((sum, each) => sum + each.skipped, 0);
      app.status([t('model.dv.bring.done', { n: done.views.length + done.pieces }), skipped && t('model.dv.skipped', { n: skipped })].filter(Boolean).join(' '), false, true);
      return true;
    },
  }).closed.then(() => first && open(first));
}
