/// How the panel and the report say what a joint is made of, and what the bars of a slab still have to give.

import { SLAB_LAYERS, type Joint, type JointSettings, type SlabDesign } from '../../../engines/structure';
import { kN, number } from './figures';
import type { FrameRecord } from './frame';
import type { Say } from './report';
import type { ReportTable } from './report-pages';

/**
 * Three cases: no bolts gives the welds alone, bolts with kind fin give the fin text, and any
 * other bolted kind gives the foot text. A leg of null stands for a full weld, so it is put in
 * words instead of a size.
 */
export function jointText({ kind, leg, bolts, plate }: Joint, { plate: thick }: JointSettings, t: Say): string {
  const welds = leg === null ? t('frame.joint.full') : t('frame.joint.all', { leg });
  if (!bolts) return welds;
  return t(`frame.joint.${kind === 'fin' ? 'fin' : 'foot'}`, { ...bolts, t: number(thick), plate, leg: leg ?? t('frame.joint.through') });
}

/// Those of one element that are made alike count as one, the worst first.
export function jointRows(joints: readonly Joint[], settings: JointSettings, t: Say): { ref: string; text: string; n: number; worst: Joint }[] {
  // The key is the element and the finished text, so joints that differ only in values the text
  // doesn't show still fall together. Ratios 0.4, 0.9 and 0.7 with one text give one row with n =
  // 3 and worst 0.9.
  const rows = new Map<string, { ref: string; text: string; n: number; worst: Joint }>();
  for (const joint of joints) {
    const text = jointText(joint, settings, t);
    const row = rows.get(`${joint.ref} ${text}`);
    if (!row) rows.set(`${joint.ref} ${text}`, { ref: joint.ref, text, n: 1, worst: joint });
    else {
      row.n++;
      if (joint.ratio > row.worst.ratio) row.worst = joint;
    }
  }
  return [...rows.values()].sort((a, b) => b.worst.ratio - a.worst.ratio);
}

/// What a slab lacks the most: bars in a layer, or strength where a column punches through. Both where both fail.
export function slabText({ layers, punch }: SlabDesign, t: Say, labelOf: (gid: string) => string): string {
  // On equal ratios the earlier layer in SLAB_LAYERS stays.
  const layer = SLAB_LAYERS.reduce((a, b) => (layers[b].ratio > layers[a].ratio ? b : a));
  const { need, has, ratio } = layers[layer];
  const name = t(`frame.slab.${layer.toLowerCase()}`);
  // An infinite need means no amount of bars is enough, so another text is used. What is needed is
  // rounded up, so that a shortage isn't hidden: 402.1 shows as 403.
  const bars = Number.isFinite(need) ? t('frame.slab.of', { layer: name, need: Math.ceil(need), has: Math.round(has) }) : t('frame.slab.crushed', { layer: name });
  // Punching is told if it governs or fails itself. With bars at 1.3, punching at 0.9 is left out
  // and at 1.1 both are named; with bars at 0.6, punching at 0.8 is named alone.
  if (!punch || punch.ratio <= Math.min(ratio, 1)) return bars;
  const through = t('frame.slab.punch', { column: labelOf(punch.column), V: kN(punch.V) });
  return ratio > 1 ? `${bars}; ${through}` : punch.ratio > ratio ? through : bars;
}

export function jointTables(joints: readonly Joint[], settings: JointSettings, label: (gid: string) => string, nameOf: (key: string) => string, t: Say): ReportTable[] {
  // No joints give no table at all, so the report gets no empty heading.
  if (!joints.length) return [];
  return [{
    title: t('frame.joint.h'),
    head: [t('frame.ui.col-member'), t('frame.joint.col-joint'), t('frame.rep.clause'), t('frame.rep.in'), t('frame.ui.col-util')],
    numeric: [4],
    rows: jointRows(joints, settings, t).map(({ ref, text, n, worst }) => [label(ref), n > 1 ? `${n} × ${text}` : text, worst.clause, nameOf(worst.set), number(worst.ratio, 2)]),
  }];
}

export function slabTables(slabs: readonly SlabDesign[], frame: Pick<FrameRecord, 'slabs'>, label: (gid: string) => string, nameOf: (key: string) => string, t: Say): ReportTable[] {
  if (!slabs.length) return [];
  // Designs carry only the GlobalId, so names come from the frame. Where a name is empty or not
  // found, the id is shown.
  const names = new Map(frame.slabs.map(({ gid, name }) => [gid, name]));
  return [{
    title: t('frame.slab.design'),
    head: [t('frame.ui.col-slab'), t('frame.slab.layer'), 'kNm/m', t('frame.slab.need'), t('frame.slab.has'), t('frame.rep.in'), t('frame.ui.col-util')],
    numeric: [2, 3, 4, 6],
    rows: slabs.flatMap(({ ref, layers, punch }) => [...SLAB_LAYERS.map((layer) => {
      // One row for each layer. The moment is divided by 1000 to match the kNm/m of the heading,
      // and infinite values show as a dash. A slab with punching gets one more row, which leaves
      // moment, need and has blank to keep the columns in line.
      const { m, need, has, ratio, set } = layers[layer];
      return [names.get(ref) || ref, t(`frame.slab.${layer.toLowerCase()}`), number(m / 1000, 1), Number.isFinite(need) ? number(Math.ceil(need)) : '-', number(Math.round(has)), set ? nameOf(set) : '', Number.isFinite(ratio) ? number(ratio, 2) : '-'];
    }), ...(punch ? [[names.get(ref) || ref, t('frame.slab.punch', { column: label(punch.column), V: kN(punch.V) }), '', '', '', nameOf(punch.set), number(punch.ratio, 2)]] : [])]),
  }];
}
