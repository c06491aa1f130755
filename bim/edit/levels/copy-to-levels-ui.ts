/// Asks onto which levels the picked elements go, and says what came of it.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { levelHigher } from '../../model/levels';
import { lenMark } from '../../core/units';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { copyToLevels, type CopySpec } from './copy-to-levels';
import { report } from './report';

export interface CopyPicks {
  spec: CopySpec;
  n: number; // things to copy
  left: number; // picked things that are not copied
  picks: number;
}

/// Elements of other programs count by their class.
const CLASSES: [begin: string, kind: keyof CopySpec][] = [['IFCCOLUMN', 'columns'], ['IFCBEAM', 'beams'], ['IFCSLAB', 'floors'], ['IFCCOVERING', 'ceilings']];

/**
 * Sorts the selection into a `CopySpec` in three passes: the elements that the kit knows, those of
 * its extensions, and last the bare selected keys, which are matched by class. What fits no kind
 * raises `left`, so that the message can mention it.
 */
export function readPicks(kit: DrawKit): CopyPicks {
  const { walls, openings, derived, ext, count } = kit.pickedElements();
  const spec: CopySpec = { walls: [...walls], openings: [...openings], floors: [], ceilings: [], columns: [], beams: [] };
  let left = 0;
  for (const { kind, guid } of derived) {
    // The key of the spec is the kind with an s: a 'floor' goes to `floors`. Derived elements of
    // another kind are only counted.
    if (kind === 'floor' || kind === 'ceiling') spec[`${kind}s`].push(guid);
    else left++;
  }
  for (const { it } of ext) {
    if (it.kind === 'column' || it.kind === 'beam') spec[`${it.kind}s`].push(it.guid);
    else left++;
  }
  const w = kit.writer();
  // Holds also what the two loops above left out. Without those the third pass would meet the same
  // elements among the selected keys and count them a second time.
  const own = new Set([...Object.values(spec).flat(), ...derived.map(({ guid }) => guid), ...ext.map(({ it }) => it.guid)]);
  // Ids of the parts that derived elements consist of. A selected part is no element of its own
  // here, so it is neither copied nor counted as left.
  const parts = new Set(kit.S.data ? Object.values(kit.S.data.derived).flat().flatMap((each) => ('parts' in each ? each.parts : [])) : []);
  for (const key of kit.selectedKeys()) {
    // Selected keys are file ids raised by `kit.kb`; taking it off gives the id that the writer
    // understands.
    const id = key - kit.kb;
    const guid = w.guidOf(id);
    if (guid === null || own.has(guid) || parts.has(id)) continue;
    // Comparing only the beginning also catches subclasses such as IFCSLABSTANDARDCASE.
    const found = CLASSES.find(([begin]) => w.file.type(id)?.startsWith(begin));
    if (found) spec[found[1]].push(guid);
    else left++;
  }
  return { spec, left, n: Object.values(spec).reduce((sum, { length }) => sum + length, 0), picks: count };
}

export interface CopyLevels extends DrawExtension {
  /// Asks for the levels and copies.
  copyToLevels(): Promise<void>;
}

export function copyLevels(app: HalvynContext, kit: () => DrawKit): CopyLevels {
  // The last report, kept from the end of a copy until `settled` has shown it once more.
  let said = '';
  return {
    tools: [],
    settled() {
      // the views' own message took its place
      if (said) app.status(said, false, true);
      // Emptied after one showing, so that later changes do not bring back the report of an old
      // copy.
      said = '';
    },
    async copyToLevels() {
      const { t } = app;
      const { S, units, commit, selectedKeys } = kit();
      const { spec, n, left } = readPicks(kit());
      if (!n) return app.status(t('copylv.err.none'), true);
      const w = kit().writer();
      // The levels that the picks stand on. When there is just one, it is not offered as a target;
      // with picks from two levels both are offered, since each can receive what stands on the
      // other.
      const from = new Set(Object.values(spec).flat().flatMap((guid) => w.storeyOfId(w.productByGuid(guid) ?? 0) ?? []));
      const levels = (S.data?.levels ?? []).filter(({ id }) => from.size !== 1 || !from.has(id));
      if (!levels.length) return app.status(t('copylv.err.onelevel'), true);
      const all = S.data?.levels ?? [];
      // The box of the level above the last one in the list that holds a pick starts checked. With
      // picks on the first and second of three levels that is the third; with a pick on the
      // topmost nothing is checked.
      const highest = all.findLast(({ id }) => from.has(id));
      const above = highest && levelHigher(all, highest.id);
      // Rows run against the order of the level list. The chosen GlobalIds are turned round again
      // further down, so the copying follows the list.
      const boxes = levels.toReversed().map((level) => {
        const box = h('input', { type: 'checkbox', value: level.guid, checked: level.id === above?.id });
        return { box, row: h('label', { class: 'copy-level' }, box, h('span', null, level.name), h('i', null, lenMark(level.elevation, units))) };
      });
      const refusal = h('p', { class: 'bad', role: 'alert' });
      const answer = await openDialog({
        title: t('copylv.title'),
        size: 'small',
        content: h('fieldset', { class: 'bare' }, h('legend', null, t('copylv.onto', { n })), ...boxes.map(({ row }) => row), refusal),
        buttons: [{ id: 'copy', label: t('copylv.go') }],
        // Only the answer 'copy' needs a checked box. Any other answer passes and clears the
        // message.
        accept(answer) {
          const chosen = answer !== 'copy' || boxes.some(({ box }) => box.checked);
          refusal.textContent = chosen ? '' : t('copylv.err.level');
          return chosen;
        },
      }).closed;
      if (answer !== 'copy') return;
      const chosen = boxes.filter(({ box }) => box.checked).map(({ box }) => box.value).toReversed();
      // The keys of the picks are handed over as the selection, not those of the copies. Without a
      // result nothing is reported.
      const result = commit(copyToLevels(spec, chosen), { label: t('model.elements', { n }), verb: t('copylv.verb'), select: selectedKeys() });
      if (!result) return;
      said = report(result, left);
      app.status(said, false, true);
    },
  };
}
