/// What the report of an analysis says: the frame with its loads, what holds it, and what the loads do to it.

import { lengths } from '../../core/lengths';
import type { FrameCheck, Joint, Load, ResultSet, SlabDesign } from '../../../engines/structure';
import { figure, kN, kNm, number } from './figures';
import type { FrameRecord } from './frame';
import type { QuakeAnswer } from './quake';
import { jointTables, slabTables } from './joints';
import { comboText, wayOf } from './loads';
import type { ReportPicture, ReportTable } from './report-pages';
import { checksOf, partResults, reactionRows, slabRows, type PartResult } from './results';
import type { Solved, SwingResult } from './session';
import type { AnalysisSettings } from './settings';
import { storeyTables, unconfirmedTable } from './storeys';
import { deflected, fittingScale, membersOf, ordinates, roundScale, sizeOf, supportKind } from './shapes';

/**
 * Turns a solved frame into the content of a report: two pictures and an ordered list of tables
 * whose cells are finished text. Both builders take the same input, but the pictures and the slab
 * table show the single result under `key`, while the other tables draw on the whole set of
 * results. Forces and lengths stay in N and mm until a cell is written, and the conversion happens
 * there. Wording goes through the `Say` function that the caller passes in, and the notes on large
 * movement and sway come from small functions that return an empty list when there is nothing to
 * say.
 */
export type Say = (key: string, values?: Record<string, string | number>) => string;

const MOST = 2000; // rows of a table
/**
 * Takes mm², so 5380 becomes 53.8 before it is formatted.
 */
const cm2 = (value: number) => figure(value / 1e2);
/**
 * Takes mm to the fourth power, so 83,600,000 becomes 8360.
 */
const cm4 = (value: number) => figure(value / 1e4);

export interface ReportInput {
  frame: FrameRecord;
  sol: Solved;
  check: FrameCheck | null;
  joints: readonly Joint[];
  slabs: readonly SlabDesign[];
  settings: AnalysisSettings;
  swing: SwingResult | null;
  quake: QuakeAnswer | null;
  key: string; // the result that is shown
  assumptions: readonly (readonly [string, string])[]; // words
  t: Say;
}

/**
 * Draws the deflected shape and the My diagram of one result over the thin grey members. A frame
 * without members, such as one made of slabs alone, gets no pictures.
 */
export function reportPictures({ frame, sol, key, t }: ReportInput): ReportPicture[] {
  const set = sol.results[key];
  if (!frame.model.members.length) return [];
  const { prep } = sol;
  const size = sizeOf(frame.model);
  const members = membersOf(frame).map((points) => ({ points, w: 0.2, g: 0.45 }));
  const pen = members.length > 40 ? 0.5 : 1; // many lines are thinner
  const plain = deflected(prep, set, 1);
  // The curves are first taken at scale 1 to find the factor that fits them to 0.06 of the frame's
  // size. That factor is rounded because the title prints it; the title works it out again with
  // the same expression, so the two must change together.
  const bent = deflected(prep, set, roundScale(fittingScale(plain, size, 0.06)));
  // The same two passes as for the deflection, here fitted to 0.09 of the size. This scale isn't
  // printed, so it isn't rounded.
  const moments = ordinates(prep, set, 'My', fittingScale(ordinates(prep, set, 'My', 1), size, 0.09));
  const largest = (curves: typeof bent) => curves.reduce((most, { values }) => Math.max(most, ...values.map(Math.abs)), 0);
  const labels = (curves: typeof bent, text: (value: number) => string) => {
    const most = largest(curves);
    // Each curve offers one label, at its peak. Peaks of a tenth of the largest or less are
    // dropped, and of the rest the 14 greatest stay: with a largest value of 50, a curve that
    // peaks at 4 gets no label.
    return curves
      .map(({ line, values }) => {
        // Finds the index of the largest magnitude but keeps the sign for the text: for 2, -5, 3
        // the label says -5 and is ranked by 5. Among equals the first wins.
        const at = values.reduce((best, value, k) => (Math.abs(value) > Math.abs(values[best]) ? k : best), 0);
        return { at: line[at], text: text(values[at]), size: Math.abs(values[at]) };
      })
      .filter((each) => each.size > 0.1 * most && each.size > 0)
      .sort((a, b) => b.size - a.size)
      .slice(0, 14);
  };
  const name = setName(frame, set);
  // Each moment fill runs out along the base line and back along the curve, which closes the
  // outline without crossing it. The curve is copied before it is reversed, because its own order
  // is still needed for drawing.
  return [
    { title: `${t('frame.ui.mode-deflected')}, ${name} (× ${number(roundScale(fittingScale(plain, size, 0.06)))})`, lines: [...members, ...bent.map(({ line }) => ({ points: line, w: 0.5 * pen, g: 0 }))], fills: [], labels: labels(bent, (value) => `${figure(value)} mm`) },
    { title: `${t('frame.ui.mode-my')}, ${name}`, lines: [...members, ...moments.map(({ line }) => ({ points: line, w: 0.3 * pen, g: 0 }))], fills: moments.map(({ base, line }) => [...base, ...[...line].reverse()]), labels: labels(moments, (value) => `${kNm(value)} kNm`) },
  ];
}

/**
 * Cases and combinations are looked up in separate lists, so the kind of the set decides where to
 * search. An id that isn't found stands for itself.
 */
const setName = ({ model }: FrameRecord, { id, kind }: ResultSet): string => (kind === 'combo' ? model.combos : model.cases).find((each) => each.id === id)?.name ?? id;

/**
 * Builds the tables from the whole set of results and settles their order, and which of them
 * appear, in the return at the end. Rows from the sets keep the order in which the results are
 * stored.
 */
export function reportTables(input: ReportInput): ReportTable[] {
  const { frame, sol, check, settings, swing, assumptions, t } = input;
  const { model, elements } = frame;
  const { design } = settings;
  const byGid = new Map(elements.map((each) => [each.gid, each]));
  // An empty name falls back to the GlobalId too, not just an unknown element.
  const label = (gid: string) => byGid.get(gid)?.name || gid;
  const sets = Object.values(sol.results);
  // The first `words` columns are text and the others are marked numeric by index: five columns
  // with `words` at 2 give 2, 3, 4. Of 2350 rows the first 2000 are kept, and one more row reports
  // the other 350, padded with blanks to the width of the head.
  const table = (title: string, head: readonly string[], rows: readonly (readonly string[])[], words = 1): ReportTable => ({
    title, head, numeric: head.flatMap((_, at) => (at >= words ? [at] : [])),
    rows: rows.length > MOST ? [...rows.slice(0, MOST), [t('frame.ui.more', { n: rows.length - MOST }), ...head.slice(1).map(() => '')]] : rows,
  });

  // Both columns are text. The design basis, the note on lengths and the note on sway appear only
  // when there is a check; a second-order solution picks its own sway text ahead of the one that
  // depends on the sway factor.
  const about = table(t('frame.rep.about'), [t('frame.rep.item'), t('frame.rep.value')], [
    [t('frame.rep.size'), t('frame.rep.counts', { nodes: model.nodes.length, members: model.members.length, dofs: sol.dofs })],
    ...assumptions,
    [t('frame.rep.method'), sol.secondOrder ? t('frame.so.note', { seg: sol.secondOrder.segments }) : t('frame.rep.first')],
    ...(check ? [[t('frame.des.h'), t('frame.rep.design-basis', { code: t(`frame.des.code-${design.code}`), grade: design.grade, defl: design.deflLimit })], [t('frame.rep.note'), t('frame.rep.lengths')], [t('frame.rep.note'), t(sol.secondOrder ? 'frame.des.sway-second' : design.sway > 1 ? 'frame.des.sway-note' : 'frame.des.sway-braced', { k: number(design.sway) })]] : []),
    ...farNote(input, label, t).map((text) => [t('frame.rep.note'), text]),
    ...swayNote(input, (each) => setName(frame, sol.results[each]), t).map((text) => [t('frame.rep.note'), text]),
    ...frame.notes.map(({ key, n }) => [t('frame.rep.note'), t(key, { n })]),
  ], 2);
  const sections = table(t('frame.rep.sections'), [t('frame.ui.col-section'), 'A, cm²', 'Iy, cm4', 'Iz, cm4', 'It, cm4'], model.sections.map(({ name, A, Iy, Iz, J }) => [name, cm2(A), cm4(Iy), cm4(Iz), cm4(J)]));
  const materials = table(t('frame.rep.materials'), [t('struct.material'), 'E, N/mm²', 'G, N/mm²', 'kg/m³'], model.materials.map(({ id, E, G, rho }) => [t(`frame.material.${id}`), number(E), number(G), number(rho)]));
  // Relies on a result under `case:` and the id for each case of the model; without one this line
  // throws. The first three applied values are the sums of force along X, Y and Z.
  const cases = table(t('frame.rep.cases'), [t('frame.ui.col-case'), t('frame.ui.case-kind'), t('frame.ui.case-weight'), t('frame.rep.sum')], model.cases.map(({ id, name, kind, selfWeight }) => [
    `${id} · ${name}`, t(`frame.kind.${kind}`), number(selfWeight), `${Array.from(sol.results[`case:${id}`].applied.subarray(0, 3), kN).join(' / ')} kN`,
  ]), 2);
  const loads = table(t('frame.rep.loads'), [t('frame.ui.col-case'), t('frame.ui.col-member'), t('frame.ui.col-load')], loadLines(frame, label, t), 3);
  const combos = table(t('frame.ui.h-combos'), [t('frame.ui.combo-name'), t('frame.ui.combo-factors')], model.combos.map(({ name, factors }) => [name, comboText(factors)]), 2);
  // One table for each result. The two closing rows put the summed reactions next to the summed
  // loads so that a reader can compare them; they cover forces only, so the moment cells stay
  // blank. The support lookup can't fail, since the reaction rows are made from the same list of
  // supports.
  const reactions = sets.map((set) =>
    table(`${t('frame.rep.reactions')}: ${setName(frame, set)}`, [t('frame.ui.col-support'), t('frame.rep.held'), 'Fx, kN', 'Fy, kN', 'Fz, kN', 'Mx, kNm', 'My, kNm', 'Mz, kNm'], [
      ...reactionRows(frame, sol, set).map(({ node, near, R }) => [`${node} · ${label(near)}`, t(`frame.ui.opt-${supportKind(model.supports.find((each) => each.node === node)!.fix)}`), ...R.slice(0, 3).map(kN), ...R.slice(3).map(kNm)]),
      [t('frame.ui.sum-reactions'), '', ...Array.from(set.reacted.subarray(0, 3), kN), '', '', ''],
      [t('frame.ui.sum-loads'), '', ...Array.from(set.applied.subarray(0, 3), kN), '', '', ''],
    ], 2));

  // the worst of all results, or of the combinations when there are any
  const counted = sets.some(({ kind }) => kind === 'combo') ? sets.filter(({ kind }) => kind === 'combo') : sets;
  // Holds for each element one entry per counted result, so a list in this map has at least one
  // entry, and the reductions below may start without an initial value.
  const worst = new Map<string, { of: PartResult; set: ResultSet }[]>();
  for (const set of counted) {
    for (const [gid, of] of partResults(frame, sol, `${set.kind === 'combo' ? 'combo' : 'case'}:${set.id}`)) worst.set(gid, [...(worst.get(gid) ?? []), { of, set }]);
  }
  // Only a strictly larger value replaces the best, so among equals the earlier result is named.
  const most = (list: readonly { of: PartResult; set: ResultSet }[], value: (of: PartResult) => number) => list.reduce((best, each) => (value(each.of) > value(best.of) ? each : best));
  // Each force column is an envelope of its own, so the numbers in a row may come from different
  // results. The last column names only the result with the largest bending moment, My or Mz.
  const forces = table(t('frame.rep.forces'), [t('frame.ui.col-member'), t('frame.ui.col-section'), 'N-, kN', 'N+, kN', 'Vy, kN', 'Vz, kN', 'T, kNm', 'My, kNm', 'Mz, kNm', t('frame.rep.in')], [...worst].map(([gid, list]) => {
    const top = most(list, ({ My, Mz }) => Math.max(My.abs, Mz.abs));
    const value = (pick: (of: PartResult) => number) => Math.max(...list.map(({ of }) => pick(of)));
    // The smallest axial force is found as a largest value with its sign turned twice: minima of
    // -120 and -80 kN become 120 and 80, the larger is 120, and the cell says -120.
    return [
      label(gid), byGid.get(gid)?.sec.name ?? '', kN(-value(({ N }) => -N.min)), kN(value(({ N }) => N.max)), kN(value(({ Vy }) => Vy.abs)), kN(value(({ Vz }) => Vz.abs)),
      kNm(value(({ T }) => T.abs)), kNm(value(({ My }) => My.abs)), kNm(value(({ Mz }) => Mz.abs)), setName(frame, top.set),
    ];
  }), 2);
  const deflections = table(t('frame.rep.deflections'), [t('frame.ui.col-member'), 'mm', t('frame.ui.col-ratio'), t('frame.rep.at'), t('frame.rep.in')], [...worst].map(([gid, list]) => {
    // Value, ratio and place are read from the same result, the one with the largest deflection,
    // so they belong together in the row.
    const { of: { defl }, set } = most(list, (of) => of.defl.value);
    // A ratio that is infinite or reaches 100,000 is written as a dash, since the element then
    // hardly bends.
    return [label(gid), figure(defl.value), Number.isFinite(defl.ratio) && defl.ratio < 1e5 ? `L/${Math.round(defl.ratio)}` : '-', number(defl.x, 0), setName(frame, set)];
  }));
  const slabNames = new Map(frame.slabs.map(({ gid, name }) => [gid, name]));
  const shown = sol.results[input.key];
  // Slabs are listed for the shown result alone, not for the worst of all. The order of the cells,
  // movement, then sag and hog of mx, then of my, must match the head.
  const slabs = table(`${t('frame.ui.table-slabs')}: ${setName(frame, shown)}`, [t('frame.ui.col-slab'), 'mm', ...['mx', 'my'].flatMap((m) => [t('frame.ui.col-sag', { m }), t('frame.ui.col-hog', { m })])],
    slabRows(frame, sol, shown).map(({ gid, move, mx, my }) => [slabNames.get(gid) || gid, ...[move, ...mx, ...my].map(figure)]));
  // This is the order of the report. Tables for things that the frame doesn't have are left out,
  // so that no bare head is printed; materials and cases are printed in any event.
  return [about, ...(frame.slabs.length ? [slabs] : []), ...(sections.rows.length ? [sections] : []), materials, cases, ...(loads.rows.length ? [loads] : []), ...(combos.rows.length ? [combos] : []), ...(check ? [designTable(input, check, label)] : []), ...jointTables(input.joints, design.joints, label, (each) => setName(frame, sol.results[each]), t), ...slabTables(input.slabs, frame, label, (each) => setName(frame, sol.results[each]), t), ...totalTables(frame, t), ...storeyTables(frame, sol, settings, t), ...reactions, ...(worst.size ? [forces, deflections] : []), ...(swing ? [modesTable(swing, t)] : []), ...quakeTables(input.quake, t), ...unconfirmedTable(settings, t)];
}

const FAR = 1 / 50; // of the frame's size

/// Where something moves so far that hardly anything can hold it: the answer is right, but nobody would build that.
export function farNote({ sol: { prep, results } }: Pick<ReportInput, 'sol'>, label: (gid: string) => string, t: Say): string[] {
  // The limit is the starting value of the search: a frame of 20,000 mm starts at 400 mm, and node
  // -1 means that nothing went past it.
  let [far, node] = [prep.size * FAR, -1];
  for (const { u } of Object.values(results)) {
    // Each node has six values, and the first three are movements; the rotations must not be
    // compared with a length. Value 20 belongs to node 3, since 20 / 6 rounds down to 3, and is
    // its third movement. Raising the limit at each find leaves the largest over all results.
    for (let dof = 0; dof < u.length; dof++) if (dof % 6 < 3 && Math.abs(u[dof]) > far) [far, node] = [Math.abs(u[dof]), Math.floor(dof / 6)];
  }
  // With node still at -1 there is no such entry, so the id is undefined and no note is made. The
  // same goes for a node whose first member doesn't come from a drawn element.
  const id = prep.model.nodes[node]?.id;
  const ref = id === undefined ? undefined : prep.model.members.find(({ i, j }) => i === id || j === id)?.from?.ref;
  return ref ? [t('frame.note.far', { member: label(ref), far: lengths.text(Math.round(far)) })] : [];
}

/// What a first-order analysis makes of a frame that sways, where it matters.
export function swayNote({ check }: Pick<ReportInput, 'check'>, nameOf: (key: string) => string, t: Say): string[] {
  // A factor under 1.005 would be printed as 0 percent after rounding. A factor of 1.12 is printed
  // as 12.
  if (!check?.sway || check.sway.factor < 1.005) return [];
  const { alpha, factor, set } = check.sway;
  return [t(alpha < 3 ? 'frame.des.soft' : 'frame.des.alpha', { alpha: number(alpha, 1), set: nameOf(set), by: Math.round(100 * (factor - 1)) })];
}

/// The worst check of each element, those over their strength first.
function designTable({ frame, sol, t }: ReportInput, check: FrameCheck, label: (gid: string) => string): ReportTable {
  const sections = new Map(frame.elements.map(({ gid, sec }) => [gid, sec.name]));
  // An element that wasn't checked has no utilisation and counts as -1, which puts it after those
  // that were. Sorting comes before the cut, so a long list loses its least used elements.
  const rows = [...checksOf(frame, check)].sort(([, a], [, b]) => (b.util ?? -1) - (a.util ?? -1)).slice(0, MOST);
  // The first row of a check is taken as the governing one. Where there is no utilisation, the
  // reason takes the place of the check and words take the place of the number.
  return {
    title: t('frame.rep.design'),
    head: [t('frame.ui.col-member'), t('frame.ui.col-section'), t('frame.ui.col-governs'), t('frame.rep.clause'), t('frame.rep.in'), t('frame.ui.col-util')],
    numeric: [5],
    rows: rows.map(([gid, { util, rows: [worst], why }]) => [
      label(gid), sections.get(gid) ?? '', util === null ? t(`frame.why.${why}`) : worst ? t(`frame.check.${worst.check}`) : '', worst?.clause ?? '', worst ? setName(frame, sol.results[worst.set]) : '',
      util === null ? t('frame.rep.not-checked') : number(util, 2),
    ]),
  };
}

/// What an earthquake does to the storeys, by the modes of the frame.
function quakeTables(quake: QuakeAnswer | null, t: Say): ReportTable[] {
  if (!quake) return [];
  // An answer without `shear` must carry `pull`, the course of the base shear over time. Its
  // largest magnitude is printed then: -30 and 20 give 30.
  const shear = quake.shear ?? [quake.pull!.reduce((most, V) => Math.max(most, Math.abs(V)), 0)];
  // Drift is printed without its sign, and the ratio as a fraction of the storey height: 0.004
  // becomes 1/250. A ratio of zero or none becomes a dash, which also avoids dividing by zero.
  return [{
    title: t(`frame.quake.part-${quake.kind}`),
    head: [t('frame.lat.col-storey'), 'h (mm)', ...['X', 'Y'].flatMap((dir) => [`${t('frame.lat.col-drift', { dir })} (mm)`, t('frame.ui.col-ratio')])],
    numeric: [1, 2, 3, 4, 5],
    rows: [
      ...quake.stories.map(({ name, h, dx, dy, ratioX, ratioY }) => [name, number(h, 0), ...[[dx, ratioX], [dy, ratioY]].flatMap(([by, ratio]) => [figure(Math.abs(by ?? 0)), ratio ? `1/${Math.round(1 / ratio)}` : '-'])]),
      [`${t('frame.quake.base')}: ${shear.map((V) => `${kN(V)} kN`).join(' / ')}`, '', '', '', '', ''],
    ],
  }];
}

function modesTable({ rows, total }: SwingResult, t: Say): ReportTable {
  // Percent of the whole in that direction: 30 of 120 gives 25. A whole of zero gives a dash
  // instead of a division by zero.
  const share = (mass: number, whole: number) => (whole > 0 ? number((100 * mass) / whole, 1) : '-');
  return {
    title: t('frame.fem.title'),
    head: [t('frame.fem.col-mode'), 'f (Hz)', 'T (s)', 'X (%)', 'Y (%)', 'Z (%)'],
    numeric: [0, 1, 2, 3, 4, 5],
    rows: rows.map(({ n, hz, period, mass }) => [String(n), hz.toFixed(3), period.toFixed(4), ...[0, 1, 2].map((axis) => share(mass[axis], total[axis]))]),
  };
}

function loadLines({ model }: FrameRecord, label: (gid: string) => string, t: Say): string[][] {
  // Loads name members of the model, while the report names drawn elements. A member without a
  // source keeps its own id.
  const refs = new Map(model.members.map(({ id, from }) => [id, from?.ref ?? id]));
  const long = (value: number) => `${number(value, 0)} mm`;
  // The text keys are lower case, so `Z` and `z` would fall together. The added `g` keeps them
  // apart: `Z` asks for dir-gz and `z` for dir-z.
  const direction = (way: string) => t(way === 'down' ? 'frame.ui.dir-down' : `frame.ui.dir-${/[XYZ]/.test(way) ? 'g' : ''}${way.toLowerCase()}`);
  return model.cases.flatMap(({ name, loads }) =>
    loads.flatMap((load: Load) => {
      if (load.type === 'area' || load.type === 'total') return [];
      if (load.type === 'node') return [[name, load.node, `${load.F.slice(0, 3).map(kN).join(' / ')} kN; ${load.F.slice(3).map(kNm).join(' / ')} kNm`]];
      // A settlement of -5 along Z is worded as 5 downwards.
      if (load.type === 'settle') return [[name, load.node, t('frame.ui.load-settles', { by: number(Math.abs(load.by), 1), dir: direction(load.dir === 'Z' && load.by < 0 ? 'down' : load.dir) })]];
      const { way, value } = wayOf({ ...load, member: '' });
      const on = label(refs.get(load.member) ?? load.member);
      if (load.type === 'point') return [[name, on, t('frame.ui.load-point', { p: figure(value), dir: direction(way), a: long(load.a) })]];
      // The second value is added only when it differs from the first, so a uniform load shows one
      // number and a load from 5 to 8 shows both.
      const slope = load.w2 !== undefined && Math.abs(load.w2 - load.w) > 1e-9 ? ` … ${figure(Math.abs(load.w2))}` : '';
      // A load without a start begins at 0, and one without an end is worded as reaching the end
      // of the member.
      return [[name, on, t('frame.ui.load-udl', { w: figure(value) + slope, dir: direction(way), range: t('frame.ui.load-range', { a: long(load.a ?? 0), b: load.b === undefined ? t('frame.ui.load-end') : long(load.b) }) })]];
    }),
  );
}

/// How each total is shared, and whether its parts add up to it again.
export function totalTables({ totals }: Pick<FrameRecord, 'totals'>, t: Say): ReportTable[] {
  return totals.map(({ name, dir, F, share, rows }) => {
    const down = dir === 'Z' && F < 0;
    // A downward total is negative along Z but is printed as a positive amount with the word for
    // down: -50,000 N becomes 50 kN. The same sign is applied to the shares, the line loads and
    // the sum, so the columns stay consistent.
    const sign = down ? -1 : 1;
    // The sum is built from line load times length and not from the shares in the rows, so it
    // tests the loads that the members were given.
    const sum = rows.reduce((all, { w, L }) => all + w * L, 0);
    // The tolerance is a millionth of the total, 0.05 N for 50,000 N, and never less than a
    // millionth of a newton, so a total near zero can still agree. A total without rows never
    // agrees.
    const agrees = rows.length > 0 && Math.abs(sum - F) <= 1e-6 * Math.max(1, Math.abs(F));
    return {
      title: t('frame.rep.total', { set: name }),
      head: [t('frame.rep.member'), 'L (mm)', t('frame.total.col-share'), t('frame.total.col-line')],
      numeric: [1, 2, 3],
      rows: [
        [t(`frame.total.line-${share}`, { p: number((sign * F) / 1000, 3), dir: t(down ? 'frame.ui.dir-down' : `frame.ui.dir-${/[XYZ]/.test(dir) ? 'g' : ''}${dir.toLowerCase()}`), n: rows.length }), '', '', ''],
        ...rows.map(({ label, L, F: own, w }) => [label, number(L, 0), number((sign * own) / 1000, 3), number(sign * w, 3)]),
        [t('frame.total.sum'), '', number((sign * sum) / 1000, 3), ''],
        [t(agrees ? 'frame.rep.total-agrees' : 'frame.rep.total-differs'), '', '', ''],
      ],
    };
  });
}
