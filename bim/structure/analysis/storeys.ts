/// How far storeys move against each other, for the panel and the report.

import { driftCheck, IMPORTANCE, storyDrifts } from '../../../engines/structure';
import { lengths } from '../../core/lengths';
import { figure, kN, number } from './figures';
import type { FrameRecord } from './frame';
import type { Say } from './report';
import type { ReportTable } from './report-pages';
import type { Solved } from './session';
import type { AnalysisSettings } from './settings';

/**
 * Turns the sideways movement of a solved frame's storeys into tables of finished text. storeyRows
 * handles one result key: it takes the drifts from storyDrifts, adds storey forces where the key
 * is a load case that has them, and adds the code's drift check where that case is an earthquake.
 * storeyTables repeats this for the cases with storey forces and reshapes the outcome for the
 * report. unconfirmedTable stands apart and reads nothing but the settings.
 */
export interface StoreyTable {
  head: string[];
  rows: { cells: string[]; over: boolean }[]; // from the top
  /**
   * As long as head, with blanks in the columns that have no total; null when the result has no
   * storey forces of its own.
   */
  sum: string[] | null;
  about: string;
}

/// Earthquakes also tell what the code makes of the drifts.
export function storeyRows({ model, storeys }: FrameRecord, { prep, results }: Solved, key: string, { cases, lateral: { Cd, risk } }: AnalysisSettings, t: Say): StoreyTable {
  // The caller must make sure that storeys is there, as storeyTables does: a frame without them
  // throws here.
  const { floors, forces, quake } = storeys!;
  const id = key.replace(/^case:/, '');
  const own = key.startsWith('case:') ? forces.get(id) : undefined;
  const made = own && cases.find((each) => each.id === id)?.made;
  // The second letter of made is the direction: 'EX' reads quake.X. With any other first letter,
  // or no made at all, the check columns fall away.
  const shaken = made?.startsWith('E') ? quake?.[made[1] as 'X' | 'Y'] : null;
  const drifts = storyDrifts(model, floors, prep, results[key]);
  const checks = shaken ? driftCheck(drifts, { Cd, Ie: IMPORTANCE[risk], risk, dir: made![1] as 'X' | 'Y' }) : null;
  const unit = (text: string) => [text, lengths.mark()].filter(Boolean).join(', ');
  const long = (value: number) => lengths.num(Math.round(value * 100) / 100);
  // Drifts, forces and checks are matched by position, so all three must list the storeys in the
  // same order. The rows are turned round only after that.
  const rows = drifts.map(({ name, h, maxX, maxY }, at) => {
    const check = checks?.[at];
    return {
      cells: [name, long(h), ...(own ? [kN(own[at])] : []), long(maxX.value), long(maxY.value), ...(check ? [long(check.design), long(check.allowed), `${number(100 * check.ratio, 0)} %`] : [])],
      over: !!check && check.ratio > 1,
    };
  });
  // These conditions must stay those of the cells above, or headings and figures drift apart. The
  // force has to remain the third column, because the sum row writes its total at index 2.
  const head = [t('frame.lat.col-storey'), unit(t('frame.lat.col-height')), ...(own ? [t('frame.lat.col-force')] : []), ...['X', 'Y'].map((dir) => unit(t('frame.lat.col-drift', { dir }))), ...(checks ? [unit(t('frame.lat.col-design')), unit(t('frame.lat.col-allowed')), t('frame.ui.col-util')] : [])];
  return {
    head,
    rows: rows.reverse(),
    sum: own ? head.map((_, at) => (at === 0 ? t('frame.lat.sum') : at === 2 ? kN(own.reduce((a, b) => a + b, 0)) : '')) : null,
    about: shaken ? t('frame.lat.about', { V: kN(shaken.V), Cs: number(shaken.Cs, 4), eq: shaken.csEq, W: kN(shaken.W), T: figure(shaken.T) }) : '',
  };
}

export function storeyTables(frame: FrameRecord, sol: Solved, settings: AnalysisSettings, t: Say): ReportTable[] {
  if (!frame.storeys) return [];
  const made = settings.cases.filter(({ id }) => frame.storeys!.forces.has(id)).map(({ id, name }) => ({ name, ...storeyRows(frame, sol, `case:${id}`, settings, t) }));
  const about = made.find((each) => each.about)?.about;
  return [
    ...(about ? [{ title: t('frame.kind.seismic'), head: [t('frame.rep.item'), t('frame.rep.value')], numeric: [], rows: [['ASCE 7, 12.8', about]] }] : []),
    ...made.map(({ name, head, rows, sum }) => ({ title: `${t('frame.lat.drifts')}: ${name}`, head, numeric: head.flatMap((_, at) => (at ? [at] : [])), rows: [...rows.map(({ cells }) => cells), ...(sum ? [sum] : [])] })),
  ];
}

/// Values of the codes that were entered without the code at hand.
export function unconfirmedTable({ cases, design }: AnalysisSettings, t: Say): ReportTable[] {
  const has = (letter: string) => cases.some(({ made }) => made?.startsWith(letter));
  // A row appears only where the settings make use of its clause, so a model without such cases or
  // forms yields no table at all.
  const rows = [
    ...(design.code === 'en' ? [['EN 1993-1-1, B.3', 'Cm ≥ 0.9']] : []),
    ...(has('W') && design.code === 'asce-aisc' ? [['ASCE 7, 26.10, 26.11, 27.3', 'Kz, Kd = 0.85, G = 0.85, Cp, 0.77 kN/m²']] : []),
    ...(has('W') && design.code !== 'asce-aisc' ? [['EN 1991-1-4, 4.1, 7.1, 7.2.2', 'z0, zmin, cpe,10, 0.85']] : []),
    ...(Object.keys(design.concrete.forms).length && design.code === 'asce-aisc' ? [['ACI 318, 21.2.2, 22.2, 22.4.2, 22.5.5', 'φ, β1, 0.80, Vc']] : []),
    ...(has('E') ? [['ASCE 7, 1.5-2, 12.8-2, 12.12-1', 'Ie, Ct, x, Δa']] : []),
  ];
  return rows.length ? [{ title: t('frame.lat.unconfirmed'), head: [t('frame.rep.clause'), t('frame.lat.unconfirmed-value')], numeric: [], rows }] : [];
}
