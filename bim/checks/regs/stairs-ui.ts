/// The list of stairs: what each measures, held against the active packs or, without one, against the limits of the
/// Design panel. A stair that was drawn here can be given steps that fit.

import { row, type CheckRow, type Profile, type Rule } from '../../../engines/regulations';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { readStairs } from '../../stairs/stairs';
import { storedLimits } from '../design/design-findings';
import { cleanLimits } from '../design/limits';
import { MEASURED } from './measuring';
import type { RegsSession } from './regulations-session';
import { fitStair } from './stair-fit';

/**
 * Taken from the table of measured rules, so a new stair measure there gets a column here. It also
 * needs a heading text under regs. and its id.
 */
const COLUMNS = Object.keys(MEASURED).filter((id) => id.startsWith('stair.'));
/**
 * Just the part of a profile that the table and planFit() use, which lets the built-in limits take
 * the same path as packs.
 */
type Limits = Pick<Profile, 'rule'> & { name: string };

/// The application's own limits as a pack would state them.
function ownLimits(): Limits {
  const { riserMax, treadMin, stairWidth, headroom } = cleanLimits(storedLimits()).values;
  const rules = new Map(([['stair.riser.max', '<=', riserMax], ['stair.tread.min', '>=', treadMin], ['stair.width.min', '>=', stairWidth], ['stair.headroom.min', '>=', headroom]] as const).map(([id, op, value]): [string, Rule] => [id, { id, label: id, clause: '', note: '', op, unit: 'mm', value }]));
  return { name: '', rule: (id) => rules.get(id) ?? null };
}

export async function openStairList(app: HalvynContext, session: RegsSession): Promise<void> {
  const { t } = app;
  const place = h('div', { class: 'regs-stairs' });
  const dialog = openDialog({ title: t('regs.stairs'), content: place, size: 'wide' });

  const cell = (rows: readonly CheckRow[], found: number | null | undefined, unit: string) => {
    // One broken rule makes the cell fail, whatever the others say. Otherwise one that is met is
    // enough to pass, and with no verdict at all ok is null and the last line of the cell is left
    // out.
    const ok = rows.some((each) => each.ok === false) ? false : rows.some((each) => each.ok) ? true : null;
    return h(
      'td',
      { class: ok === false ? 'bad' : '' },
      h('b', null, found === null || found === undefined ? t('regs.result.none') : found === Infinity ? t('regs.stairs.free') : session.value(found, unit)),
      rows.map(({ rule }) => h('small', { class: 'muted' }, session.limit(rule))),
      ok !== null && h('small', null, `${ok ? '✓' : '✗'} ${t(`regs.result.${ok ? 'meets' : 'fails'}`)}`),
    );
  };
  const draw = async () => {
    const entry = app.cur();
    // Known facts are used again while the file's version is unchanged; after an edit they are
    // measured anew. If the model changes during that time the answer is null, and the dialog
    // keeps what it shows.
    const facts = entry && (await session.facts());
    if (!entry || !facts) return;
    // The built-in limits count only while no pack is active. The same list goes to fitStair(), so
    // a stair is fitted to the limits shown beside it.
    const limits: readonly Limits[] = session.active.length ? session.active : [ownLimits()];
    const stairs = facts.things.filter(({ kind }) => kind === 'stair');
    // A profile without the rule adds nothing, and neither does one that states it in another unit
    // than the figures have.
    const rulesOf = (id: string) => limits.flatMap((each) => each.rule(id) ?? []).filter(({ unit }) => unit === MEASURED[id]);
    // A measure that no profile limits gets no column, even if the stairs have figures for it.
    const columns = COLUMNS.filter((id) => rulesOf(id).length);
    // The list also holds stairs that readStairs() doesn't return. planFit() would answer
    // 'foreign' for those, so they get no button.
    const own = new Set(readStairs(writerOf(entry)).map(({ guid }) => guid));
    const show = (guid: string) => {
      // Looked up at the click and not when the table was drawn. Without a line the dialog just
      // closes and the selection stays.
      const line = session.lineOf(guid);
      dialog.close();
      if (line !== null) app.select([entry.model.keyBase + line], { frame: true });
    };
    place.replaceChildren(
      h('p', { class: 'muted' }, session.active.length ? t('regs.stairs.packs', { packs: session.active.map(({ name, edition }) => [name, edition].filter(Boolean).join(', ')).join(' + ') }) : t('regs.stairs.builtin')),
      !stairs.length ? h('p', null, t('regs.stairs.none')) : h(
        'table',
        { class: 'table' },
        h('thead', null, h('tr', null, h('th', null, t('res.stair')), columns.map((id) => h('th', null, t(`regs.${id}`))), h('th'))),
        h('tbody', null, stairs.map(({ guid, name, storey, figures }) => {
          // Each cell keeps one row for each rule of its column, so with two packs a single figure
          // stands above two limits.
          const cells = columns.map((id) => ({ id, found: figures[id], rows: rulesOf(id).map((rule) => row('stair', [name], rule, figures[id], guid)) }));
          const fails = cells.some(({ rows }) => rows.some(({ ok }) => ok === false));
          const fit = async () => {
            // The commit has to be over before the table is drawn again, or it would show the old
            // figures. A refused fit redraws as well.
            await fitStair(app, guid, limits);
            await draw();
          };
          return h(
            'tr',
            null,
            h('td', null, h('button', { type: 'button', class: 'button quiet small', 'data-tip': t('regs.stairs.show'), onclick: () => show(guid) }, name), h('small', { class: 'muted' }, storey === null ? '' : (facts.levels.get(storey) ?? ''))),
            cells.map(({ id, found, rows }) => cell(rows, found, MEASURED[id])),
            h('td', null, fails && own.has(guid) && h('button', { type: 'button', class: 'button small', 'data-tip': t('regs.fit.tip'), onclick: () => void fit() }, t('regs.fit'))),
          );
        })),
      ),
    );
  };
  await draw();
}
