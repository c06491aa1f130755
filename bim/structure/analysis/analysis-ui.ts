/// The Analysis panel: what the frame carries on the left, what it does on the right, and both over the 3D model.

import { dispose, type Dispose } from '../../../base/dispose';
import { typedNumber } from '../../../base/typed-number';
import { axesOf, memberAxes, utilRamp, type Action, type ResultSet, type Vec3 } from '../../../engines/structure';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { onSpaceChange } from '../../../shell/look/space';
import { onUnitsChange } from '../../../shell/units/preferences';
import { soon } from '../../../shell/workspace/soon';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { figure, kN, kNm, number } from './figures';
import type { FrameRecord } from './frame';
import { analysisPicture, type Picture } from './picture';
import { jointRows, slabText } from './joints';
import { createQuake, type Shown } from './quake-ui';
import { exportReport } from './report-ui';
import { farNote, swayNote } from './report';
import { massesOf, MODE_COUNTS } from './settings';
import { checksOf, partResults, reactionRows, slabRows } from './results';
import { storeyRows } from './storeys';
import { analysisSession, type AnalysisResult } from './session';
import { createSettingsSide } from './settings-ui';
import { deflected, feetOf, fittingScale, loadPicture, membersOf, MODES, ordinates, roundScale, sizeOf, slabFaces, type Face, type Label, type Mode } from './shapes';
import './analysis.css';

/**
 * Longer tables are cut to this many rows, since each row brings its own button; members and
 * joints then tell how many are left out.
 */
const MOST_ROWS = 300;
/**
 * How long the model has to rest before the live mode solves again.
 */
const QUIET = 400; // ms
const [runIcon, reportIcon, frameIcon, staleIcon, writeIcon, liveIcon, onlyIcon] = iconNames('player-play', 'file-type-pdf', 'building-bridge-2', 'alert-triangle', 'file-export', 'repeat', 'eye-check');

/**
 * The caller places the body and the buttons. It has to call dispose when the panel goes, or the
 * timer, the listeners and an isolated 3D view would outlive it.
 */
export interface AnalysisPanel {
  element: HTMLElement;
  actions: HTMLElement[];
  dispose: Dispose;
}

/**
 * The session owns the frame, the result and whether that result is stale; the view object below
 * holds what the user has chosen to see. Nearly all changes end in draw, which builds the bar, the
 * table and the picture again from these two, so handlers only set a value and call it.
 */
export function createAnalysisPanel(app: HalvynContext): AnalysisPanel {
  const { ST, t } = app;
  // The key names a result set, as "case:id" or "combo:id", and is empty until draw finds one. A
  // scale of 0 means the one that fits. The swing is an index into the modes found, not their
  // number.
  const view = { key: '', mode: 'loads' as Mode, scale: 0, table: 'members' as 'members' | 'joints' | 'reserve' | 'supports' | 'slabs' | 'storeys' | 'modes', swing: 0, part: 'modes' as 'modes' | Shown };
  // Whether the panel is on screen, as the observer at the end tells. A hidden panel neither
  // refreshes the session nor draws over the model.
  let seen = false;
  // Wrapped in a function because draw is a const further down: naming it directly here would
  // throw before it is set.
  const session = analysisSession(app, () => draw());
  const side = createSettingsSide(app, session);
  const picture = analysisPicture(ST.viewer);

  const problems = app.problems.source({ id: 'halvyn.structure', kind: 'check', label: t('frame.des.h') });
  // The result that the list of problems was last made from. Comparing by identity spares making
  // the list again at each redraw.
  let told: AnalysisResult | null = null;
  /// Members over their strength stand in the list of problems while the result counts.
  const tell = () => {
    // A stale result counts as none here, so the warnings go away as soon as the model has changed
    // and come back with the next run.
    const result = current();
    if (result === told) return;
    told = result;
    // Written as "not over 1", so that a missing or undefined share is passed over too.
    const short = (result?.slabs ?? []).flatMap((slab) => {
      if (!(slab.util > 1)) return [];
      const vars = { slab: session.labelOf(slab.ref), util: percent(slab.util), layer: slabText(slab, t, session.labelOf) };
      return [{ id: `structure:slab:${slab.ref}`, code: 'structure.strength', severity: 'warning' as const, msg: { key: 'frame.p.slab', vars }, text: t('frame.p.slab', vars), about: [{ kind: 'element', id: slab.ref, label: vars.slab }] }];
    });
    // The id holds both the member and the text of the joint, which keeps different joints of one
    // member apart in the list.
    const weak = jointRows(result?.joints ?? [], session.now.settings.design.joints, t).flatMap(({ ref, text, worst: { ratio } }) => {
      if (!(ratio > 1)) return [];
      const vars = { member: session.labelOf(ref), util: percent(ratio), joint: text };
      return [{ id: `structure:joint:${ref}:${text}`, code: 'structure.strength', severity: 'warning' as const, msg: { key: 'frame.p.joint', vars }, text: t('frame.p.joint', vars), about: [{ kind: 'element', id: ref, label: vars.member }] }];
    });
    // The first row of a member's checks is taken as the one that governs, and gives the check and
    // clause for the message. Members without a share have null there and are skipped.
    problems.set([...short, ...weak, ...[...(result?.check ? checksOf(result.frame, result.check) : [])].flatMap(([gid, { util, rows: [worst] }]) => {
      if (!(util! > 1)) return [];
      const vars = { member: session.labelOf(gid), util: percent(util!), check: t(`frame.check.${worst.check}`), clause: worst.clause };
      return [{ id: `structure:${gid}`, code: 'structure.strength', severity: 'warning' as const, msg: { key: 'frame.p.strength', vars }, text: t('frame.p.strength', vars), about: [{ kind: 'element', id: gid, label: vars.member }] }];
    })]);
  };

  // The one gate to the result: the tables, the picture, the problems and the report all ask here,
  // so numbers of an older model aren't shown as if they still held.
  const current = (): AnalysisResult | null => (session.stale ? null : session.result);
  // Null also when the chosen key isn't in the result, which can happen until draw has picked
  // another.
  const setNow = (): ResultSet | null => current()?.sol.results[view.key] ?? null;

  // ---- over the model

  const loadText = (F: Vec3, line: boolean) => {
    // The label gives the largest part of the load, not the length of the vector: for 3, 0, −4 it
    // says 4.
    const size = Math.max(...F.map(Math.abs));
    return line ? `${figure(size)} kN/m` : `${kN(size)} kN`;
  };
  const loadsNow = (frame: FrameRecord): { id: string; f: number }[] => {
    // Splits at the first colon only, so an id that holds colons itself stays whole: "combo:a:b"
    // gives "combo" and "a:b".
    const [kind, id] = view.key.split(/:(.*)/s);
    if (kind === 'case') return [{ id, f: 1 }];
    const combo = kind === 'combo' && frame.model.combos.find((each) => each.id === id);
    // Without a known combination, as before the first run, all cases are drawn with a factor of
    // 1.
    return combo ? combo.factors.map(({ case: of, f }) => ({ id: of, f })) : frame.model.cases.map((each) => ({ id: each.id, f: 1 }));
  };
  // The branches go from special to general: modes first, since their table rules over the chosen
  // mode, then loads, reactions, use, deflection and slab moments. What is left is taken as the
  // name of an action along the members.
  const pictureNow = (): Picture | null => {
    const { frame } = session.now;
    if (!frame?.model.nodes.length) return null;
    const size = sizeOf(frame.model);
    // One line for each member in the order of the model. Modes and checks are matched to these
    // lines by index further down, so the order must be kept.
    const thin = membersOf(frame);
    const base = { thin, thick: [], strips: [], feet: feetOf(frame), size };
    const { swing } = session;
    if (view.table === 'modes' && swing) {
      // A later run may have found fewer modes than the index chosen before, so it is held to the
      // last one.
      const mode = swing.modes[Math.min(view.swing, swing.modes.length - 1)];
      // The floor of 1e-12 keeps the division below from failing when nothing moves.
      const most = [...mode.nodes, ...mode.members.flat()].reduce((largest, each) => Math.max(largest, Math.hypot(...each)), 1e-12);
      // A mode has a shape but no size, so the largest move is drawn as 6 % of the frame: 600 mm
      // for one of 10 000.
      const by = (0.06 * size) / most;
      const grown = (moves: readonly Vec3[]) => moves.map((each) => each.map((value) => value * by) as unknown as Vec3);
      const at = new Map(frame.model.nodes.map((node, k) => [node.id, k]));
      const place = (k: number): Vec3 => [frame.model.nodes[k].x, frame.model.nodes[k].y, frame.model.nodes[k].z];
      // The first node is added again at the end to close the outline of the plate.
      const plates = (frame.model.plates ?? []).map(({ nodes }) => [...nodes, nodes[0]].map((id) => at.get(id)!));
      // The moves of a member belong to stations spaced evenly between its ends, so five moves
      // give points at 0, 1/4, 1/2, 3/4 and 1 of its length.
      return {
        ...base,
        swing: [
          ...mode.members.map((moves, k) => ({ points: moves.map((_, s) => thin[k][0].map((value, c) => value + ((thin[k][1][c] - value) * s) / (moves.length - 1)) as unknown as Vec3), move: grown(moves) })),
          ...plates.map((ring) => ({ points: ring.map(place), move: grown(ring.map((k) => mode.nodes[k])) })),
        ],
        labels: [],
      };
    }
    const [result, set] = [current(), setNow()];
    // Without a result that counts there is nothing else to draw, so the loads stand in whatever
    // mode is chosen.
    if (view.mode === 'loads' || !result || !set) {
      const nodes = new Map(frame.model.nodes.map((node) => [node.id, node]));
      const axesAt = (at: number) => ({ P: thin[at][0], ...memberAxes(frame.model, frame.model.members[at], nodes)! });
      // Arrows are sized by the frame, 6 % of it, but never under 400 mm, so that they can still
      // be seen on a small one.
      const { arrows, lines, labels } = loadPicture(frame, axesAt, loadsNow(frame), Math.max(400, size * 0.06));
      const heads = arrows.flatMap(({ from, to }) => [[from, to], ...head(from, to)]);
      // A settlement is a length and is written in the user's unit; the other loads are written as
      // forces, a "udl" per metre.
      return { ...base, thick: [...heads, ...lines].map((points) => ({ points, colour: '--accent' })), labels: labels.map(({ at, load, F }) => ({ at, text: load.type === 'settle' ? lengths.text(Math.abs(F[0])) : loadText(F, load.type === 'udl'), value: Math.max(...F.map(Math.abs)) })) };
    }
    if (view.mode === 'reactions') {
      const rows = reactionRows(frame, result.sol, set);
      // Only the three forces are drawn; the moments of a support stand in its table. The small
      // floor avoids dividing by zero when nothing reacts.
      const most = Math.max(1e-9, ...rows.flatMap(({ R }) => R.slice(0, 3).map(Math.abs)));
      const found = rows.flatMap(({ node, R }) => {
        const foot = result.sol.prep.P[result.sol.prep.idx.get(node)!];
        return [0, 1, 2].flatMap((k) => {
          const part = R[k] / most;
          // Parts under one hundredth of the largest force would only clutter the foot.
          if (Math.abs(part) < 0.01) return [];
          // The largest arrow is 12 % of the frame. Small ones are kept at a quarter of that or
          // more: a part of 0.1 is drawn like one of 0.25, so lengths at the low end don't
          // compare, but the labels do.
          const long = size * 0.12 * Math.max(0.25, Math.abs(part)) * Math.sign(part);
          // The arrow ends at the foot and starts on the side that the force comes from, so an
          // upward reaction comes from below.
          const from = foot.map((value, axis) => (axis === k ? value - long : value)) as unknown as Vec3;
          return [{ from, to: foot, value: R[k] }];
        });
      });
      return {
        ...base,
        thick: found.flatMap(({ from, to }) => [[from, to], ...head(from, to)].map((points) => ({ points, colour: '--good' }))),
        labels: found.map(({ from, value }) => ({ at: from, text: `${kN(Math.abs(value))} kN`, value: Math.abs(value) })),
      };
    }
    if (view.mode === 'util') {
      const members = result.check?.members ?? [];
      // Members that weren't checked keep a colour but get no label. The label stands at the
      // middle of the member.
      return {
        ...base,
        thick: thin.map((points, at) => ({ points, colour: colourOf(members[at]?.util) })),
        labels: members.flatMap(({ util }, at) => (util === null ? [] : [{ at: thin[at][0].map((value, k) => (value + thin[at][1][k]) / 2) as unknown as Vec3, text: percent(util), value: util }])),
      };
    }
    if (view.mode === 'deflected') {
      // Taken at scale 1 first, to find a scale from the true moves. Members and slabs go into it
      // together, so that both are enlarged alike and stay joined in the picture.
      const plain = deflected(result.sol.prep, set, 1);
      const scale = view.scale || roundScale(fittingScale([...plain, { values: slabFaces(result.sol.prep, set, 0, 'move').map(({ value }) => value) }], size, 0.06));
      // Kept for the scale field in the bar, which shows what is in use when nothing was typed.
      scaleNow = scale;
      const curves = deflected(result.sol.prep, set, scale);
      const millimetres = (value: number) => lengths.text(Math.round(value * 10) / 10);
      const faces = slabFaces(result.sol.prep, set, scale, 'move');
      return { ...base, thick: curves.map(({ line }) => ({ points: line, colour: '--accent' })), strips: coloured(faces), labels: [...peaks(curves, millimetres), ...facePeaks(faces, millimetres)] };
    }
    if (view.mode === 'slabx' || view.mode === 'slaby') {
      // A scale of 0 leaves the slabs flat; here the colour tells the moment.
      const faces = slabFaces(result.sol.prep, set, 0, view.mode === 'slabx' ? 'mx' : 'my');
      return { ...base, strips: coloured(faces), labels: facePeaks(faces, (value) => `${figure(value)} kNm/m`) };
    }
    const action = view.mode as Action;
    // Computed twice: once at scale 1 to see how large the values are, then with the scale that
    // lets the largest stand off by 9 % of the frame.
    const plain = ordinates(result.sol.prep, set, action, 1);
    const curves = ordinates(result.sol.prep, set, action, fittingScale(plain, size, 0.09));
    const unit = action === 'My' || action === 'Mz' || action === 'T' ? (value: number) => `${kNm(value)} kNm` : (value: number) => `${kN(value)} kN`;
    // The outline starts and ends on the member itself, which closes the diagram at both ends.
    return {
      ...base,
      thick: curves.map(({ base: [first], line, base: all }) => ({ points: [first, ...line, all[all.length - 1]], colour: '--accent' })),
      strips: curves.map(({ base: foot, line }) => ({ base: foot, line, colour: '--accent' })),
      labels: peaks(curves, unit),
    };
  };
  const colourOf = (part: number | null | undefined) => `rgb(${utilRamp(part).map((each) => Math.round(each * 255)).join(',')})`;
  /// In ten steps, so that few colours have to be drawn.
  const coloured = (faces: readonly Face[]): Picture['strips'] => {
    const most = faces.reduce((largest, { value }) => Math.max(largest, Math.abs(value)), 1e-9);
    // A face with 47 % of the largest value is drawn as 0.5. The corners are taken as a to b and d
    // to c, so that the two edges run the same way and the strip between them isn't twisted.
    return faces.map(({ corners: [a, b, c, d], value }) => ({ base: [a, b], line: [d, c], colour: colourOf(Math.round((10 * Math.abs(value)) / most) / 10) }));
  };
  const facePeaks = (faces: readonly Face[], text: (value: number) => string): Label[] => {
    // The highest and the lowest face. The lowest gets a label only if it is below zero, otherwise
    // it is merely the least of one sign.
    const ends = [faces.reduce<Face | null>((best, each) => (!best || each.value > best.value ? each : best), null), faces.reduce<Face | null>((best, each) => (!best || each.value < best.value ? each : best), null)];
    // The factor puts these values far above like ones from peaks, which share the list of labels
    // in the deflected view.
    return ends.flatMap((face, k) => (face && (!k || face.value < 0) ? [{ at: face.corners[0], text: text(face.value), value: Math.abs(face.value) * 1e6 }] : []));
  };
  /// The largest value of each member, and the one at its other end when it has the other sign.
  const peaks = (curves: readonly { line: readonly Vec3[]; values: readonly number[] }[], text: (value: number) => string): Label[] => {
    // Taken over all members together, so that a value under 4 % of it gets no label: with 50 as
    // the largest, 2 is left out and 3 is written.
    const largest = Math.max(0, ...curves.flatMap(({ values }) => values.map(Math.abs)));
    return curves.flatMap(({ line, values }) =>
      [values.indexOf(Math.max(...values)), values.indexOf(Math.min(...values))].flatMap((at, k, all) => {
        const size = Math.abs(values[at]);
        return size > 0.04 * largest && size > 0 && (!k || (at !== all[0] && values[at] < 0)) ? [{ at: line[at], text: text(values[at]), value: size }] : [];
      }),
    );
  };
  let scaleNow = 0;
  const paint = () => {
    const entry = app.cur();
    // Before the first run the loads may be drawn, but once there is a result that has gone stale
    // the picture is taken away until the next run.
    const next = seen && entry && !(session.result && session.stale) ? pictureNow() : null;
    if (entry && next) picture.show(entry, next);
    else picture.hide();
  };

  // ---- the results

  const percent = (util: number) => (util >= 9.99 ? '> 999 %' : `${Math.round(util * 100)} %`);

  // Falls back to the bare id when the frame no longer has a case or combination of that id.
  const nameOfKey = (key: string, frame: FrameRecord): string => {
    const [kind, id] = key.split(/:(.*)/s);
    const list = kind === 'case' ? frame.model.cases : frame.model.combos;
    return list.find((each) => each.id === id)?.name ?? id;
  };
  // Drawing replaces the whole bar and with it the very list that was used, so the focus is given
  // to the new list with the same field name. Without that, someone working by keyboard would be
  // thrown out of the bar at each choice.
  const choose = (label: string, field: string, choices: readonly (readonly [string, string])[], value: string, take: (value: string) => void) => {
    const select = h('select', { class: 'select', 'aria-label': label, 'data-tip': label, 'data-field': field }, choices.map(([id, text]) => h('option', { value: id, selected: id === value }, text)));
    select.onchange = () => {
      take(select.value);
      draw();
      element.querySelector<HTMLElement>(`[data-field="${field}"]`)?.focus();
    };
    return select;
  };
  const bar = h('div', { class: 'frame-bar' });
  const main = h('div', { class: 'frame-results' });
  const said = h('div', { role: 'status' });

  const drawBar = () => {
    const result = current();
    const { frame } = session.now;
    bar.hidden = !result || !frame;
    if (!result || !frame) return;
    const keys = Object.keys(result.sol.results);
    const scale = h('input', { 'aria-label': t('frame.ui.scale'), defaultValue: number(scaleNow || 1), inputMode: 'decimal', 'data-field': 'scale' });
    scale.onchange = () => {
      const typed = Number(scale.value.replace(',', '.'));
      // Zero, negative or unreadable input also goes back to the fitting scale.
      view.scale = typed > 0 && Number.isFinite(typed) ? typed : 0; // empty: the fitting one
      draw();
    };
    // Offers only what there is to show: slab modes and the slab table need slabs, joints and
    // storeys need their results, and the reserve needs a strength check.
    bar.replaceChildren(
      choose(t('frame.ui.result'), 'result', keys.map((key) => [key, nameOfKey(key, frame)]), view.key, (key) => (view.key = key)),
      choose(t('frame.ui.mode'), 'mode', MODES.filter((mode) => frame.slabs.length || !mode.startsWith('slab')).map((mode) => [mode, t(`frame.ui.mode-${mode.toLowerCase()}`)]), view.mode, (mode) => (view.mode = mode as Mode)),
      ...(view.mode === 'deflected' ? [h('span', { class: 'unit-input frame-scale', 'data-tip': t('frame.ui.scale-tip') }, h('i', null, '×'), scale)] : []),
      h('span', { class: 'segments' }, (['members', ...(result.joints.length ? (['joints'] as const) : []), ...(result.check ? (['reserve'] as const) : []), 'supports', ...(frame.slabs.length ? (['slabs'] as const) : []), ...(result.frame.storeys ? (['storeys'] as const) : []), 'modes'] as const).map((table) =>
        h('button', { type: 'button', 'aria-pressed': String(view.table === table), onclick: () => {
          view.table = table;
          draw();
        } }, t(`frame.ui.table-${table}`)))),
    );
  };

  // Rows know the model's lasting id, the viewer a key made of the model's base and the product's
  // number. An element without a product in the open model is passed over.
  const select = (gid: string) => {
    const entry = app.cur();
    const id = entry && writerOf(entry).productByGuid(gid);
    if (entry && id) app.select([entry.model.keyBase + id], { frame: false });
  };
  // The first cell of each row becomes the button that selects the element. Plain text in the
  // others is set as a number, while a ready cell is put in as it is. The last argument says how
  // many of the leading columns hold words, for their heads only.
  const table = (heads: readonly string[], rows: readonly { gid: string; cells: readonly (string | HTMLElement)[] }[], foot: readonly (readonly string[])[] = [], words = 1) =>
    h('table', { class: 'table' },
      h('thead', null, h('tr', null, heads.map((text, at) => h('th', { class: at < words ? '' : 'number' }, text)))),
      h('tbody', null, rows.slice(0, MOST_ROWS).map(({ gid, cells: [first, ...rest] }) =>
        h('tr', null, h('td', null, h('button', { type: 'button', 'data-tip': t('frame.ui.row-tip'), onclick: () => select(gid) }, first)), rest.map((cell) => (typeof cell === 'string' ? h('td', { class: 'number' }, cell) : cell))))),
      foot.length > 0 && h('tfoot', null, foot.map(([first, ...rest]) => h('tr', null, h('th', null, first), rest.map((text) => h('td', { class: 'number' }, text))))),
    );
  const membersTable = ({ frame, sol, check }: AnalysisResult) => {
    const checks = check && checksOf(frame, check);
    // Members without a checked share get −1 and so sort below one that was checked and uses
    // nothing.
    const util = (gid: string) => checks?.get(gid)?.util ?? -1;
    // Most used first; where the shares are equal, as without any check, the larger bending moment
    // decides.
    const found = [...partResults(frame, sol, view.key)].sort(([one, a], [other, b]) => util(other) - util(one) || Math.max(b.My.abs, b.Mz.abs) - Math.max(a.My.abs, a.Mz.abs));
    const checkCell = (gid: string) => {
      const found = checks?.get(gid);
      // A dash instead of a share, with the reason as a tip if there is one.
      if (!found || found.util === null) return h('td', { class: 'number muted', 'data-tip': found?.why ? t(`frame.why.${found.why}`) : null }, '–');
      const [worst] = found.rows;
      const tip = worst ? `${t(`frame.check.${worst.check}`)}, ${worst.clause}, ${nameOfKey(worst.set, frame)}` : null;
      return h('td', { class: `number${found.util > 1 ? ' over' : ''}`, 'data-tip': tip }, percent(found.util));
    };
    const governs = (gid: string) => {
      const { rows: [worst] = [], why } = checks?.get(gid) ?? {};
      // Drops the name of the standard and keeps the clause, so "AISC 360 H1" is shown as "H1".
      return worst ? `${worst.clause.replace(/^(EN [\d-]+|AISC 360|ACI 318) /, '')} ${t(`frame.check.${worst.check}`)}` : why ? t(`frame.why.${why}`) : '';
    };
    const elements = new Map(frame.elements.map((each) => [each.gid, each]));
    // The axial force is the one of greater size with its sign kept: −80 and 30 give −80. Shear is
    // the larger of both directions. A deflection ratio from 100 000 on is as good as none and
    // shown as a dash.
    const rows = found.map(([gid, { N, My, Mz, Vy, Vz, defl }]) => ({
      gid,
      cells: [
        `${elements.get(gid)?.name || gid}`, h('td', null, elements.get(gid)?.sec.name ?? ''), ...(checks ? [h('td', { class: 'governs', title: governs(gid) }, governs(gid)), checkCell(gid)] : []), kN(Math.abs(N.min) > N.max ? N.min : N.max), kN(Math.max(Vy.abs, Vz.abs)), kNm(My.abs), kNm(Mz.abs),
        lengths.num(Math.round(defl.value * 10) / 10), Number.isFinite(defl.ratio) && defl.ratio < 1e5 ? `L/${Math.round(defl.ratio)}` : '–',
      ],
    }));
    return [
      table([t('frame.ui.col-member'), t('frame.ui.col-section'), ...(checks ? [t('frame.ui.col-governs'), t('frame.ui.col-util')] : []), 'N, kN', 'V, kN', 'My, kNm', 'Mz, kNm', [t('frame.ui.col-defl'), lengths.mark()].filter(Boolean).join(', '), t('frame.ui.col-ratio')], rows, [], checks ? 3 : 2),
      ...(rows.length > MOST_ROWS ? [h('p', { class: 'muted' }, t('frame.ui.more', { n: rows.length - MOST_ROWS }))] : []),
    ];
  };
  const jointsTable = ({ frame, joints }: AnalysisResult) => {
    // Alike joints of a member share a row with their number before the text; the share is that of
    // the worst of them.
    const rows = jointRows(joints, session.now.settings.design.joints, t).map(({ ref, text, n, worst: { ratio, clause, set } }) => ({
      gid: ref,
      cells: [session.labelOf(ref), h('td', null, n > 1 ? `${n} × ${text}` : text), h('td', { class: 'governs' }, clause), h('td', { class: `number${ratio > 1 ? ' over' : ''}`, 'data-tip': nameOfKey(set, frame) }, percent(ratio))],
    }));
    return [
      table([t('frame.ui.col-member'), t('frame.joint.col-joint'), t('frame.ui.col-governs'), t('frame.ui.col-util')], rows, [], 3),
      ...(rows.length > MOST_ROWS ? [h('p', { class: 'muted' }, t('frame.ui.more', { n: rows.length - MOST_ROWS }))] : []),
    ];
  };
  const reserveTable = ({ frame, sol }: AnalysisResult) => {
    const { reserve } = session;
    // Can't be started while something is being solved or when the result is already of second
    // order; the text beside it changes to tell why.
    const find = h('button', { type: 'button', class: `button small${reserve ? '' : ' primary'}`, disabled: session.running || !!sol.secondOrder, onclick: () => void session.runReserve() }, icon(runIcon, 'small'), t('frame.res.find'));
    // An infinite factor means that no limit was reached, so the row says "more than" the factor
    // that is known to hold. Null gives a dash, and a factor under 1 is marked as over the
    // strength.
    const rows = (reserve ?? []).map(({ combo, factor, atLeast, member, row }) => {
      const ref = frame.model.members[member]?.from?.ref ?? '';
      return { gid: ref, cells: [nameOfKey(`combo:${combo}`, frame), h('td', { class: `number${(factor ?? 1) < 1 ? ' over' : ''}` }, factor === Infinity ? `> ${number(atLeast ?? 0, 0)}` : factor === null ? '–' : `× ${number(factor, 2)}`), h('td', null, session.labelOf(ref)), h('td', { class: 'governs' }, row ? `${t(`frame.check.${row.check}`)}, ${row.clause}` : '')] };
    });
    return [h('div', { class: 'frame-bar' }, find, h('span', { class: 'muted' }, t(sol.secondOrder ? 'frame.res.second' : 'frame.res.about'))), ...(rows.length ? [table([t('frame.ui.combo-name'), t('frame.res.col'), t('frame.res.first'), t('frame.ui.col-governs')], rows, [], 1)] : [])];
  };
  const supportsTable = ({ frame, sol }: AnalysisResult, set: ResultSet) => {
    // Six numbers for each support, three forces and then three moments, each with its own unit.
    const rows = reactionRows(frame, sol, set).map(({ node, near, R }) => ({ gid: near, cells: [`${node} · ${session.labelOf(near)}`, ...R.slice(0, 3).map(kN), ...R.slice(3).map(kNm)] }));
    // Only the forces are summed. The two sums stand below each other in the foot, so that it can
    // be seen whether loads and reactions balance.
    const sums = ([x, y, z]: ArrayLike<number> & Iterable<number>) => [x, y, z].map(kN);
    return [
      table([t('frame.ui.col-support'), 'Fx, kN', 'Fy, kN', 'Fz, kN', 'Mx, kNm', 'My, kNm', 'Mz, kNm'], rows, [
        [t('frame.ui.sum-reactions'), ...sums(set.reacted), '', '', ''],
        [t('frame.ui.sum-loads'), ...sums(set.applied), '', '', ''],
      ]),
    ];
  };

  const slabsTable = ({ frame, sol, slabs }: AnalysisResult, set: ResultSet) => {
    const designs = new Map(slabs.map((each) => [each.ref, each]));
    const bars = (gid: string) => {
      const slab = designs.get(gid);
      // A slab without a design still gets two empty cells, or the numbers after them would slip
      // under the wrong heads.
      return slab ? [h('td', null, slabText(slab, t, session.labelOf)), h('td', { class: `number${slab.util > 1 ? ' over' : ''}` }, percent(slab.util))] : [h('td'), h('td')];
    };
    return [
      table([t('frame.ui.col-slab'), ...(slabs.length ? [t('frame.slab.col-bars'), t('frame.ui.col-util')] : []), [t('frame.ui.col-defl'), lengths.mark()].filter(Boolean).join(', '), ...['mx', 'my'].flatMap((way) => [t('frame.ui.col-sag', { m: way }), t('frame.ui.col-hog', { m: way })])],
        slabRows(frame, sol, set).map(({ gid, move, mx, my }) => ({ gid, cells: [session.labelOf(gid), ...(slabs.length ? bars(gid) : []), lengths.num(Math.round(move * 10) / 10), ...[...mx, ...my].map(figure)] })), [], slabs.length ? 2 : 1),
    ];
  };

  const storeysTable = ({ frame, sol }: AnalysisResult) => {
    const { head, rows, sum, about } = storeyRows(frame, sol, view.key, session.now.settings, t);
    const cells = (row: readonly string[]) => row.map((text, at) => h('td', { class: at ? 'number' : '' }, text));
    return [
      h('table', { class: 'table' },
        h('thead', null, h('tr', null, head.map((text, at) => h('th', { class: at ? 'number' : '' }, text)))),
        h('tbody', null, rows.map(({ cells: own, over }) => h('tr', { class: over ? 'over' : '' }, cells(own)))),
        sum && h('tfoot', null, h('tr', null, cells(sum)))),
      about && h('p', { class: 'muted frame-notes' }, about),
    ].filter((each) => typeof each === 'object');
  };

  const quake = createQuake(app, session);
  const modesTable = () => {
    const parts = h('div', { class: 'frame-bar' }, h('span', { class: 'segments' }, (['modes', 'spectrum', 'shake', 'push'] as const).map((part) =>
      h('button', { type: 'button', 'aria-pressed': String(view.part === part), onclick: () => {
        view.part = part;
        draw();
      } }, t(`frame.quake.part-${part}`)))));
    return [parts, ...(view.part === 'modes' ? modeRows() : quake(view.part))];
  };
  const modeRows = () => {
    const { swing } = session;
    const { fem, cases } = session.now.settings;
    const count = h('select', { class: 'select', 'aria-label': t('frame.fem.count') }, MODE_COUNTS.map((n) => h('option', { value: String(n), selected: n === fem.modes }, t('frame.fem.modes', { n }))));
    count.onchange = () => void session.save((old) => ({ ...old, fem: { ...old.fem, modes: Number(count.value) } }), 'frame.fem.title');
    const masses = massesOf(session.now.settings);
    const factors = cases.filter(({ loads }) => loads.length).map(({ id, name }) => {
      // Cases that carry no mass have no entry in the list and show as 0.
      const f = masses.find((each) => each.case === id)?.f ?? 0;
      const field = h('input', { defaultValue: number(f), inputMode: 'decimal', 'aria-label': t('frame.fem.mass', { name }) });
      field.onchange = () => {
        const next = typedNumber(field.value);
        // Refuses negative and unreadable input alike and puts back what the field held.
        if (!(next >= 0)) return void (field.value = field.defaultValue);
        // The entry of this case is taken out and added again with the new factor, so there is one
        // at most; a factor of 0 leaves it out.
        void session.save((old) => ({ ...old, fem: { ...old.fem, mass: [...masses.filter((each) => each.case !== id), ...(next ? [{ case: id, f: next }] : [])] } }), 'frame.fem.title');
      };
      return h('label', { class: 'frame-mass', 'data-tip': t('frame.fem.mass-tip') }, name, h('span', { class: 'unit-input' }, h('i', null, '×'), field));
    });
    const find = h('button', { type: 'button', class: `button small${swing ? '' : ' primary'}`, disabled: session.running, onclick: () => void session.runModes() }, icon(runIcon, 'small'), t('frame.fem.find'));
    // The part of the total mass that the mode moves in this direction: 30 of 120 gives 25 %. A
    // direction without mass gets a dash.
    const share = (mode: number, axis: number) => (swing && swing.total[axis] > 0 ? `${Math.round((100 * swing.rows[mode].mass[axis]) / swing.total[axis])} %` : '–');
    return [
      h('div', { class: 'frame-bar' }, count, factors, find),
      ...(swing ? [
        h('table', { class: 'table' },
          h('thead', null, h('tr', null, [t('frame.fem.col-mode'), 'f, Hz', 'T, s', 'X', 'Y', 'Z'].map((text, at) => h('th', { class: at ? 'number' : '' }, text)))),
          h('tbody', null, swing.rows.map(({ n, hz, period }, at) =>
            h('tr', { 'aria-selected': String(at === view.swing) }, h('td', null, h('button', { type: 'button', 'data-tip': t('frame.fem.show'), onclick: () => {
              view.swing = at;
              draw();
            } }, t('frame.fem.mode', { n }))), [hz.toFixed(3), period.toFixed(4), ...[0, 1, 2].map((axis) => share(at, axis))].map((text) => h('td', { class: 'number' }, text)))))),
        h('p', { class: 'muted frame-notes' }, t('frame.fem.method')),
      ] : [h('p', { class: 'muted frame-notes' }, t('frame.fem.about'))]),
    ];
  };

  const notice = (kind: string, drawing: string, title: string, text: string, button: HTMLElement | false) => h('div', { class: `notice ${kind}` }, icon(drawing), h('div', null, h('b', null, title), h('span', null, text)), button);
  const again = () => h('button', { type: 'button', class: 'button small primary', onclick: () => void session.run() }, icon(runIcon, 'small'), t('frame.ui.again'));
  const drawMain = () => {
    const { frame } = session.now;
    const result = current();
    const set = setNow();
    const count = (frame?.model.members.length ?? 0) + (frame?.slabs.length ?? 0);
    // Kept apart from the table in an element with the status role, so that screen readers tell
    // when a result has gone stale or a run has failed.
    said.replaceChildren(
      ...(session.result && session.stale ? [notice('warn', staleIcon, t('frame.ui.stale'), t('frame.ui.stale-text'), again())] : []),
      ...(session.problem ? [notice('bad', staleIcon, t('frame.ui.failed'), session.problem, false)] : []),
    );
    // Notes on the frame itself are shown without a result too; those on far supports and sway
    // need one.
    const notes = [...(result ? farNote(result, session.labelOf, t) : []), ...(result?.check && frame ? swayNote(result, (key) => nameOfKey(key, frame), t) : []), ...(frame?.notes.map(({ key, n }) => t(key, { n })) ?? [])].map((text) => h('li', null, text));
    if (!result || !set) {
      const text = !frame || !count ? t('frame.err.empty') : t('frame.ui.aid', { n: frame.parts.size + frame.slabs.length });
      // With a stale result the notice above already has a button to run again, so the empty state
      // with its own button is left out.
      main.replaceChildren(
        ...(session.result && session.stale ? [] : [h('div', { class: 'empty' }, icon(frameIcon), h('p', null, text), count > 0 && h('button', { type: 'button', class: 'button primary', disabled: session.running, onclick: () => void session.run() }, icon(runIcon, 'small'), t('frame.ui.run')))]),
        notes.length ? h('ul', { class: 'frame-notes muted' }, notes) : '',
      );
      return;
    }
    // The chosen table may have nothing to show after a new run, for instance when the joints are
    // gone. Each choice is therefore tested against the result, and the supports are the last
    // resort because each result has them.
    main.replaceChildren(...(view.table === 'modes' ? modesTable() : view.table === 'members' ? membersTable(result) : view.table === 'joints' && result.joints.length ? jointsTable(result) : view.table === 'reserve' && result.check ? reserveTable(result) : view.table === 'storeys' && result.frame.storeys ? storeysTable(result) : view.table === 'slabs' && result.frame.slabs.length ? slabsTable(result, set) : supportsTable(result, set)), notes.length ? h('ul', { class: 'frame-notes muted' }, notes) : '');
  };

  // The order matters in one place: paint sets the scale in use, which drawBar then writes into
  // its field. The key is settled before either of them reads it.
  const draw = () => {
    const result = current();
    // True for the first result and whenever the chosen set has vanished. A combination is
    // preferred over a single case, and the loads give way to the deflected shape so that the run
    // is seen to have done something.
    if (result && !result.sol.results[view.key]) {
      const keys = Object.keys(result.sol.results);
      view.key = keys.find((key) => key.startsWith('combo:')) ?? keys[0] ?? '';
      if (view.mode === 'loads') view.mode = 'deflected';
      if (!result.frame.parts.size) view.table = 'slabs';
    }
    run.disabled = session.running || !app.cur() || !session.now.frame?.model.nodes.length;
    report.disabled = !result;
    // Nothing to write without members, or when the frame itself was read from a file.
    write.disabled = !session.now.frame?.model.members.length || !!session.now.frame.fromFile;
    tell();
    paint();
    side.draw();
    drawBar();
    drawMain();
  };
  // A hidden panel leaves the session alone and only paints, which takes its picture off the
  // model; it catches up when it is seen again.
  const refresh = soon(() => {
    if (seen) void session.refresh().catch((error: unknown) => app.status(wordsOf(error), true));
    else paint();
  });

  // solves again once nothing was changed for a while
  let waiting = 0;
  // Each call starts the wait anew, so a row of quick edits leads to one run, 400 ms after the
  // last.
  const follow = () => {
    clearTimeout(waiting);
    // Only follows up on a first result made by hand: without one, the switch alone starts
    // nothing.
    if (live.getAttribute('aria-pressed') !== 'true' || !seen || !session.result || !session.stale) return;
    waiting = window.setTimeout(() => {
      // A run that is still going isn't overtaken; the wait simply begins again.
      if (session.running) follow();
      else void session.run();
    }, QUIET);
  };
  const live = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('frame.ui.live'), 'aria-pressed': 'false', 'data-tip': t('frame.ui.live-tip'), onclick: () => {
    // The pressed state of the button is the setting itself; follow reads it from there and no
    // second flag is kept.
    live.setAttribute('aria-pressed', String(live.getAttribute('aria-pressed') !== 'true'));
    follow();
  } }, icon(liveIcon, 'small'));
  /// Leaves out of the 3D view what isn't analysed.
  const only: HTMLButtonElement = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('frame.ui.only'), 'aria-pressed': 'false', 'data-tip': t('frame.ui.only-tip'), onclick: () => showFrame(only.getAttribute('aria-pressed') !== 'true') }, icon(onlyIcon, 'small'));
  // Isolates the products of the members and slabs in the frame, or shows everything again.
  // Elements that have no product in the open model are left out of the list, and the viewer takes
  // up either choice only with the last call.
  const showFrame = (on: boolean) => {
    const entry = app.cur();
    const { frame } = session.now;
    only.setAttribute('aria-pressed', String(on));
    if (on && entry && frame) {
      const w = writerOf(entry);
      ST.viewer.vis.isolate([...frame.elements, ...frame.slabs].flatMap(({ gid }) => {
        const id = w.productByGuid(gid);
        return id ? [entry.model.keyBase + id] : [];
      }));
    } else ST.viewer.vis.showAll();
    ST.viewer.applyVisibility();
  };
  const run = h('button', { type: 'button', class: 'button small primary', 'data-tip': t('frame.ui.run-tip'), onclick: () => void session.run() }, icon(runIcon, 'small'), t('frame.ui.run'));
  const report = h('button', { type: 'button', class: 'button quiet small', 'data-tip': t('frame.ui.report-tip'), onclick: () => {
    // Asked again at the click, since the result may have gone stale after the button was last
    // drawn.
    const result = current();
    if (result) void app.guard(() => exportReport(app, session, result, view.key));
  } }, icon(reportIcon, 'small'), t('frame.ui.report'));
  const write = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('frame.ui.write'), 'data-tip': t('frame.ui.write-tip'), onclick: () => void session.writeModel() }, icon(writeIcon, 'small'));
  const element = h('div', { class: 'frame-analysis' }, side.element, h('div', { class: 'frame-main' }, said, bar, main));

  const sight = new IntersectionObserver(([entry]) => {
    // The observer may report again without a change of state, and that needs no refresh.
    if (entry.isIntersecting === seen) return;
    seen = entry.isIntersecting;
    refresh();
  });
  sight.observe(element);
  // Must come after all the consts above: draw reaches for the buttons, the bar and the tables,
  // and would throw if it ran sooner.
  draw();
  // Dispose lifts the isolation only if this panel has it switched on, so that a view set
  // elsewhere isn't undone.
  return {
    element,
    actions: [run, live, only, report, write],
    dispose: dispose(
      () => sight.disconnect(),
      () => clearTimeout(waiting),
      () => only.getAttribute('aria-pressed') === 'true' && showFrame(false),
      picture.dispose,
      () => problems.dispose(),
      app.on('active', () => {
        // Painted at once, so that the picture of the former model doesn't stay until the refresh
        // is through.
        paint();
        refresh();
      }),
      app.on('edit', () => {
        // Takes the old numbers away first, then has the frame read again, and starts the wait of
        // the live mode last.
        if (session.stale) draw();
        refresh();
        follow();
      }),
      app.on('selection', () => seen && side.draw()),
      onUnitsChange(() => draw()),
      onSpaceChange(() => paint()),
    ),
  };
}

/// The two strokes of an arrow's head.
function head(from: Vec3, to: Vec3): [Vec3, Vec3][] {
  const { L, ex, ey, ez } = axesOf(from, to);
  // 30 % of the arrow but at most 180 mm, so long arrows don't get huge heads.
  const long = Math.min(180, L * 0.3);
  // For an arrow that is nearly upright the strokes spread along the other cross axis.
  const side = Math.abs(ex[2]) > 0.9 ? ez : ey;
  // Each stroke runs from the tip back along the arrow and out to one side by 0.45 of that: 180
  // back and 81 aside for a long one.
  return [1, -1].map((sign): [Vec3, Vec3] => [to, [0, 1, 2].map((k) => to[k] - long * ex[k] + sign * 0.45 * long * side[k]) as unknown as Vec3]);
}
