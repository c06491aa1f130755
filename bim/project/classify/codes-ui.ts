/// The codes of the selected elements in the properties panel: a field for each system that the project uses, or that
/// the file has codes of, with what the tables know of the text that is typed.

import { h } from '../../../shell/look/h';
import { commit } from '../../core/commit';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { cleanCode, codeLooksRight, type EffectiveCode, type System, SYSTEMS } from './classify';
import { classificationIndex, codesOf, readProjectClassification, setClassification } from './classify-model';
import { codeTables } from './tables';

/**
 * How many codes of the table are offered under a field.
 */
const HITS = 12;
/**
 * Limits only the reading that fills the fields. `apply` writes to all selected elements, also
 * those beyond this number.
 */
const MOST_READ = 2000; // of a selection

/// Whom the next code is for, while the page stays open.
let target: 'element' | 'type' = 'element';

/**
 * Builds one field for each system and gives null when there is nothing to show. A change goes
 * from `take` through `apply` to `commit`. The codes are read once here, so a field shows them as
 * they were when the section was drawn.
 */
export function codesSection(app: HalvynContext, { entry, ids }: Picked): SectionContent | null {
  const { t } = app;
  const w = writerOf(entry);
  const index = classificationIndex(w);
  const used = readProjectClassification(w).systems;
  const codes = ids.slice(0, MOST_READ).map((id) => codesOf(w, id, index));
  // Filtering the fixed list keeps the fields in the same order, whatever order the project names
  // its systems in.
  const systems = SYSTEMS.filter(({ id }) => used.includes(id) || codes.some(({ effective }) => effective[id]));
  // Codes of unknown systems are shown for a single element only. The check of the length also
  // keeps `codes[0]` from being read for an empty selection.
  const others = ids.length === 1 ? codes[0].others : [];
  if (!systems.length && !others.length) return null;

  // Writes one code to the whole selection as one change. An empty code clears it. The title is
  // that of the hit that was picked, else that of the table, and stays undefined for a code that
  // no table has.
  const apply = async (system: System, typed: string, title?: string) => {
    const code = cleanCode(typed);
    const guids = ids.flatMap((id) => w.guidOf(id) ?? []);
    const name = title ?? codeTables().find(system.id, code)?.title;
    const { problem } = await commit(app, setClassification({ guids, system: system.id, code, title: name, target }), { label: t('classify.label'), verb: 'model.verb.changed' });
    if (problem) app.status(problem, true);
    else app.status(code ? t('classify.done', { system: system.name, code }) : t('classify.cleared', { system: system.name }), false, true);
  };
  const row = (system: System) => {
    const all = codes.map(({ effective }) => effective[system.id]);
    const [first] = all;
    // An element without a code counts as different too: B2010 beside nothing is mixed.
    const mixed = all.some((each) => each?.code !== first?.code);
    const shown = mixed ? '' : (first?.code ?? '');
    const input = h('input', {
      class: 'input',
      id: `classify-${system.id}`,
      defaultValue: shown,
      placeholder: mixed ? t('classify.mixed') : system.example,
      autocomplete: 'off',
      spellcheck: false,
      'data-row': `classification|${system.id}`,
    });
    const under = h('p', { class: 'under muted' }, mixed ? '' : tellOf(first));
    const hits = h('ul', { class: 'classify-hits', hidden: true });
    // The code that was last shown or taken. It is what `take` compares with and what Escape goes
    // back to. A mixed field starts from empty, so leaving it untouched writes nothing.
    let done = shown;
    // Enter, a click on a hit and leaving the field all end here. `done` is set before the writing
    // starts, so the blur that follows an Enter finds the same code and doesn't write it twice.
    const take = (code: string, title?: string) => {
      hits.hidden = true;
      if (code === done) return;
      done = input.value = input.defaultValue = code;
      void apply(system, code, title);
    };
    input.oninput = () => {
      const text = input.value.trim();
      const tables = codeTables();
      const found = text ? tables.search(system.id, text, HITS) : [];
      hits.hidden = !found.length;
      hits.replaceChildren(
        ...found.map(({ code, title }) => {
          const button = h('button', { type: 'button', class: 'item', title }, h('b', null, code), h('span', null, title));
          // before the field loses the focus, which would take what stands in it
          button.onpointerdown = (event) => event.preventDefault();
          button.onclick = () => take(code, title);
          return h('li', null, button);
        }),
      );
      if (found.length) hits.scrollIntoView({ block: 'nearest' });
      // Only a hint: `take` accepts any text. The shape comes first, and the table is asked only
      // when one is loaded for the system.
      const hint = !text ? '' : !codeLooksRight(system.id, text) ? t('classify.hint.shape', { system: system.name, example: system.example }) : tables.has(system.id) && !tables.find(system.id, text) ? t('classify.hint.notinlist') : '';
      // Hits silence the hint, since the text may be the beginning of a code. '34' is too short
      // for DIN 276, yet a table with 344 offers that.
      under.textContent = found.length && hint ? '' : hint;
    };
    // Escape puts the last code back before the field is left, so the `take` that the blur brings
    // finds nothing new. The key goes no further, so handlers higher up the page don't act on it
    // as well.
    input.onkeydown = (event) => {
      if (event.key === 'Enter') take(input.value.trim());
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      input.value = done;
      hits.hidden = true;
      input.blur();
    };
    input.onblur = ({ relatedTarget }) => {
      // The focus went to one of the hits, for example with Tab. Taking the half-typed text now
      // would come before the choice.
      if (relatedTarget instanceof Node && hits.contains(relatedTarget)) return;
      // a field that was drawn anew meanwhile was not left by the person
      setTimeout(() => input.isConnected && take(input.value.trim()));
    };
    return [h('div', { class: 'property' }, h('label', { for: input.id }, system.name), input), under, hits];
  };
  // Says where a code comes from only when it is not the element's own, beside its title if it has
  // one.
  const tellOf = (code: EffectiveCode | undefined) => {
    const from = code?.from === 'type' ? t('classify.from.type') : code?.from === 'default' ? t('classify.from.default') : '';
    return [code?.title, from].filter(Boolean).join(' · ');
  };

  const typed = codes.some(({ typeId }) => typeId !== null);
  const choice = h('div', { class: 'segments', role: 'group', 'aria-label': t('classify.target') });
  // Draws both buttons anew at each choice, because `aria-pressed` is worked out only when a
  // button is made.
  const drawChoice = () => {
    const choose = (each: typeof target) => {
      target = each;
      drawChoice();
    };
    choice.replaceChildren(...(['element', 'type'] as const).map((each) => h('button', { type: 'button', 'aria-pressed': target === each, onclick: () => choose(each) }, t(`classify.target.${each}`))));
  };
  // `target` outlives this section. Without a type the choice is not shown, so an earlier 'type'
  // would stay in force with no way to see or change it.
  if (!typed) target = 'element';
  drawChoice();
  return {
    id: 'classification',
    title: t('classify.title'),
    element: h('div', { class: 'classify-codes' }, typed && systems.length > 0 && choice, systems.flatMap(row)),
    rows: others.map(({ systemName, code, title }) => ({ label: systemName, value: [code, title].filter(Boolean).join(' '), copy: code })),
  };
}
