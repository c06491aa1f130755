/// The cells of the shown schedule as places to type into and to paste over.

import type { Dispose } from '../../../base/dispose';
import { h } from '../../../shell/look/h';
import type { LongRows } from '../../../shell/look/long-rows';
import { commit } from '../../core/commit';
import { displayUnit } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { parseLen } from '../../core/units';
import { indexOf } from '../../inspect/index/entry-index';
import type { Laid } from '../layout/layout';
import { cellAt, type CellEdit, type EditOptions, editOf, planPaste, type SkipReason, type Skipped, writeCells } from './cells';
import type { PropertyHint } from './standard-properties';

/// `laid` gives the schedule that the table shows, row by row.
export function editCells(app: HalvynContext, table: HTMLTableElement, rows: LongRows, laid: () => Laid | null): { restore(): void; dispose: Dispose } {
  const { t } = app;
  // The one open input. While it is set, the table's keys, a paste and a second `type` all hold
  // back.
  let typing: HTMLInputElement | null = null;
  let back: { at: [row: number, col: number]; until: number } | null = null; // where the focus goes after the next drawing

  // Works from anything inside a cell. The row number is the one that `rows` knows, so a row it
  // doesn't know gives null.
  const placeOf = (target: EventTarget | null): [number, number] | null => {
    const cell = target instanceof Element ? target.closest('td') : null;
    const row = cell?.parentElement;
    const place = row ? rows.placeOf(row) : -1;
    return cell && place >= 0 ? [place, cell.cellIndex] : null;
  };
  // Made anew for each edit or paste, so the unit and the index are those of that moment. `fields`
  // remembers the lookups by name, which spares a large paste from searching the index for each
  // cell.
  const options = (): EditOptions => {
    const entry = app.cur()!;
    const file = entry.ifc.api.file(entry.ifc.mid);
    const index = indexOf(entry, { spaces: true });
    const fields = new Map<string, (PropertyHint & { values: ReadonlyMap<number, unknown> })[]>();
    return {
      guidOf: (id) => String(file.attr(id, 'GlobalId') ?? ''),
      length: (text) => parseLen(text, displayUnit()),
      hint(id, prop) {
        const wanted = prop.toLowerCase();
        let known = fields.get(wanted);
        if (!known) {
          // A column may name the property alone or with its set: "FireRating" and
          // "Pset_WallCommon.FireRating" both find that field, in any case. Fields without a group
          // are left out.
          const named = index.fields.filter(({ group, label }) => group && (label.toLowerCase() === wanted || `${group}.${label}`.toLowerCase() === wanted));
          fields.set(wanted, (known = named.map((field) => ({ set: field.group!, name: field.label, values: index.values(field.id) }))));
        }
        // Several sets can have a property of the same name. The first one with a value for this
        // element is taken; if there is none, there is no hint.
        const found = known.find(({ values }) => values.has(id));
        return found && { set: found.set, name: found.name };
      },
    };
  };

  const reasons = (skipped: Skipped) => Object.entries(skipped).map(([why, n]) => t(`sched.cell.skip.${why}`, { n })).join(', ');
  // `skipped` is null for a typed cell, and its success passes in silence. A paste gives an
  // object, even an empty one, and is told of. With two cells skipped while planning and one
  // refused while writing, `m` is 3.
  const write = async (edits: readonly CellEdit[], at: [number, number], label: string, skipped: Skipped | null) => {
    // Set before the commit, so that a drawing during it already finds the place.
    back = { at, until: performance.now() + 15_000 };
    const { result, problem } = await commit(app, writeCells(edits), { label, verb: 'model.verb.changed' });
    if (problem || !result) return app.status(problem, true);
    const left: Skipped = { ...skipped, ...(result.failed && { refused: result.failed }) };
    const m = Object.values(left).reduce((sum, n) => sum + n, 0);
    if (m) app.status(t('sched.cell.pasted.some', { n: result.cells, m, why: reasons(left) }), result.failed > 0, true);
    else if (skipped) app.status(t('sched.cell.pasted', { n: result.cells }), false, true);
  };

  const refuse = (why: SkipReason) => app.status(t('sched.cell.pasted.none', { why: reasons({ [why]: 1 }) }), true);
  // Without `first` the input opens with the shown text, selected. With it, that character takes
  // the place of the old text.
  const type = ([row, col]: [number, number], first?: string) => {
    const now = laid();
    const place = rows.at(row)?.cells[col];
    if (!now || !place || typing) return;
    const cell = cellAt(now, row, col);
    if ('why' in cell) return refuse(cell.why);
    // Keeps the nodes themselves, so that a button in the cell comes back with its listeners.
    const before = [...place.childNodes];
    const input = h('input', { class: 'cell-editor', value: first ?? cell.shown, spellcheck: false, 'aria-label': t('sched.cell.edit', { column: now.head[col], row: now.lines[row].cells[0] }) });
    const end = (save: boolean, focus: boolean) => {
      if (typing !== input) return;
      // Cleared before the input leaves the page: taking it out can fire blur, which calls `end`
      // again, and the check above then stops it.
      typing = null;
      const text = input.value;
      // The old content returns even when saving; the new value comes with the next drawing.
      place.replaceChildren(...before);
      if (focus) place.focus();
      const edit = save ? editOf(cell, text, options()) : null;
      if (!edit) return;
      if ('error' in edit) return refuse(edit.error);
      void write([edit], [row, col], t('sched.cell.undo', { column: now.head[col] }), null);
    };
    input.onkeydown = (event) => {
      // Keeps keys typed here from the table's listener and the application's shortcuts.
      event.stopPropagation();
      // Enter can also confirm a word in an input method, and that must not end the typing.
      if (event.isComposing || !['Enter', 'Escape', 'Tab'].includes(event.key)) return;
      event.preventDefault();
      end(event.key !== 'Escape', true);
    };
    // Leaving the input saves too, but doesn't pull the focus back from where the person went.
    input.onblur = () => end(true, false);
    typing = input;
    place.replaceChildren(input);
    input.focus();
    if (first === undefined) input.select();
  };

  const MOVES: Record<string, [number, number] | undefined> = { ArrowUp: [-1, 0], ArrowDown: [1, 0], ArrowLeft: [0, -1], ArrowRight: [0, 1] };
  table.addEventListener('keydown', (event) => {
    const at = placeOf(event.target);
    if (!at || typing) return;
    const { key } = event;
    // the page copies and pastes, the application doesn't
    if (event.ctrlKey || event.metaKey) return /^[cv]$/i.test(key) ? event.stopPropagation() : undefined;
    const move = MOVES[key];
    // Enter on a button in a cell is left to the button; F2 edits there too. A key of one
    // character begins typing, while names such as Home are longer and pass by.
    const onButton = event.target instanceof HTMLButtonElement;
    if (move) focus([at[0] + move[0], at[1] + move[1]]);
    else if (key === 'F2' || (key === 'Enter' && !onButton)) type(at);
    else if (key.length === 1 && key !== ' ' && !event.altKey) type(at, key);
    else return;
    // Without this the browser would add the character to the input just focused, and 5 would
    // become 55.
    event.preventDefault();
    event.stopPropagation();
  });
  table.addEventListener('dblclick', (event) => {
    const at = placeOf(event.target);
    if (at) type(at);
  });
  // a cell that the keys reached holds no text selection, and the page then pastes at its body
  const paste = (event: ClipboardEvent) => {
    const [now, at, text] = [laid(), placeOf(document.activeElement), event.clipboardData?.getData('text/plain') ?? ''];
    // While a cell is being typed in, the paste belongs to its input.
    if (typing || !now || !at || !text) return;
    event.preventDefault();
    // All cells of a paste go into one write. If none is left to write, the message gives the
    // reasons for those skipped, or says that nothing differs.
    const { edits, skipped } = planPaste(now, at, text, options());
    if (edits.length) return void write(edits, at, t('sched.cell.undo.paste'), skipped);
    const left = Object.keys(skipped).length > 0;
    app.status(left ? t('sched.cell.pasted.none', { why: reasons(skipped) }) : t('sched.cell.pasted.same'), left);
  };
  // Sits on the document and would outlive the table, so `dispose` has to take it off.
  document.addEventListener('paste', paste);

  const focus = ([row, col]: readonly [number, number]) => {
    const cell = rows.at(row)?.cells[col];
    // A cell with a button passes the focus to it. A column outside the row finds no cell, and the
    // focus stays.
    (cell?.querySelector('button') ?? cell)?.focus();
  };
  return {
    restore() {
      // Meant for after a drawing, which can take the focused cell away. A focus still in the
      // table is left alone, and the place is forgotten either way, so it serves once.
      if (back && performance.now() < back.until && !table.contains(document.activeElement)) focus(back.at);
      back = null;
    },
    dispose: () => document.removeEventListener('paste', paste),
  };
}
