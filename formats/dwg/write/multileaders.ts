/// Multileaders and their styles.

import type { MLeaderContext, MLeaderLine, MultiLeader } from '../entities';
import type { Point3 } from '../model';
import type { MLeaderStyle } from '../objects';
import { HARD_PTR, SOFT_PTR } from '../bits/writer';
import type { ObjectWriter } from './object-writer';

const ZERO: Readonly<Point3> = { x: 0, y: 0, z: 0 };
const ONE: Readonly<Point3> = { x: 1, y: 1, z: 1 };

/**
 * The fields carry no tags, so the order of the calls is the layout: one call moved or dropped
 * shifts whatever is read after it. `w.ref` fills the separate handle stream `w.hnd`, which
 * `frameObject` joins on behind the data, so references must keep their order among themselves.
 */
export function multileader(w: ObjectWriter, leader: Omit<MultiLeader, 'type' | 'handle' | 'layer'>): void {
  if (w.r2010) w.BS(leader.classVersion ?? 2);
  context(w, leader.context);
  w.ref(HARD_PTR, leader.style);
  w.BL(leader.overrideFlags);
  w.BS(leader.leaderType);
  w.CMC(leader.lineColor);
  w.ref(HARD_PTR, leader.lineLinetype);
  w.BL(leader.lineWeight);
  w.B(leader.landingEnabled);
  w.B(leader.doglegEnabled);
  w.BD(leader.landingDistance);
  w.ref(HARD_PTR, leader.arrowhead);
  w.BD(leader.arrowheadSize);
  w.BS(leader.contentType);
  w.ref(HARD_PTR, leader.textStyle);
  w.BS(leader.textLeft);
  w.BS(leader.textRight);
  w.BS(leader.textAngleType);
  w.BS(leader.textAlignType);
  w.CMC(leader.textColor);
  w.B(leader.textFrame);
  w.ref(HARD_PTR, leader.blockContent);
  w.CMC(leader.blockColor);
  // A missing scale becomes 1 on each axis, since zeros would shrink the block to nothing.
  w.BD3(leader.blockScale ?? ONE);
  w.BD(leader.blockRotation);
  w.BS(leader.blockConnection);
  w.B(leader.annotative);
  // Before R2010 the arrowheads stand in one counted list here. From R2010 on the list is absent
  // and `leaderLine` writes an arrowhead reference with each line instead.
  if (!w.r2010) {
    const arrowheads = leader.arrowheads ?? [];
    w.BL(arrowheads.length);
    for (const { isDefault, block } of arrowheads) {
      w.B(isDefault);
      w.ref(HARD_PTR, block);
    }
  }
  // Having no labels still means writing a count of 0, because a reader finds the fields behind
  // the list only by passing over it.
  const labels = leader.blockLabels ?? [];
  w.BL(labels.length);
  for (const { attdef, text, index, width } of labels) {
    w.ref(SOFT_PTR, attdef);
    w.TV(text);
    w.BS(index);
    w.BD(width);
  }
  w.B(leader.negativeText);
  w.BS(leader.ipeAlignment ?? 0);
  w.BS(leader.justification ?? 1);
  w.BD(leader.scaleFactor ?? 1);
  if (w.r2010) {
    w.BS(leader.attachmentDirection ?? 0);
    w.BS(leader.topAttachment ?? 9);
    w.BS(leader.bottomAttachment ?? 9);
  }
  if (w.r2013) w.B(leader.textExtended);
}

/**
 * Counted lists nest here: each root holds its breaks and its lines, and each line its points and
 * its own breaks. The shared sizes, the content and the base plane follow once, behind the last
 * root.
 */
function context(w: ObjectWriter, shown: MLeaderContext): void {
  const { leaders, text, block } = shown;
  w.BL(leaders.length);
  for (const root of leaders) {
    w.B(root.hasPoint);
    w.B(root.hasDogleg);
    w.BD3(root.point);
    w.BD3(root.dogleg);
    breaks(w, root.breaks);
    w.BL(root.index);
    w.BD(root.landingDistance);
    w.BL(root.lines.length);
    for (const line of root.lines) leaderLine(w, line);
    if (w.r2010) w.BS(root.attachmentDirection ?? 0);
  }
  w.BD(shown.scale);
  w.BD3(shown.contentBase);
  w.BD(shown.textHeight);
  w.BD(shown.arrowheadSize);
  w.BD(shown.landingGap);
  w.BS(shown.textLeft);
  w.BS(shown.textRight);
  w.BS(shown.textAlignType);
  w.BS(shown.attachmentType);
  // The object itself serves as the flag. Text wins over a block: if both are given, neither the
  // block nor its flag is written. With neither, two 0 bits stand here.
  w.B(text);
  if (text) {
    w.TV(text.value);
    w.BD3(text.normal);
    w.ref(HARD_PTR, text.style);
    w.BD3(text.location);
    w.BD3(text.direction);
    w.BD(text.rotation);
    w.BD(text.width);
    w.BD(text.height);
    w.BD(text.lineSpacing);
    w.BS(text.lineSpacingStyle);
    w.CMC(text.color);
    w.BS(text.alignment);
    w.BS(text.flow);
    w.CMC(text.background.color);
    w.BD(text.background.scale);
    w.BL(text.background.transparency);
    w.B(text.background.fill);
    w.B(text.background.mask);
    w.BS(text.columnType);
    w.B(text.heightAutomatic);
    w.BD(text.columnWidth);
    w.BD(text.columnGutter);
    w.B(text.columnReversed);
    w.BL(text.columnSizes.length);
    for (const size of text.columnSizes) w.BD(size);
    w.B(text.wordBreak);
    // A constant bit closes the text part; no field of the model feeds it.
    w.B(0);
  } else {
    w.B(block);
    if (block) {
      w.ref(HARD_PTR, block.block);
      w.BD3(block.normal);
      w.BD3(block.location);
      w.BD3(block.scale);
      w.BD(block.rotation);
      w.CMC(block.color);
      // Sixteen numbers are written whatever the length of `transform`, and gaps are filled from
      // the 4 by 4 identity: places 0, 5, 10 and 15 get 1, the others 0. Given twelve numbers,
      // places 12 to 14 become 0 and place 15 becomes 1.
      for (let i = 0; i < 16; i++) w.BD(block.transform[i] ?? (i % 5 ? 0 : 1));
    }
  }
  w.BD3(shown.base);
  w.BD3(shown.baseDirection);
  w.BD3(shown.baseVertical);
  w.B(shown.normalReversed);
  if (w.r2010) {
    w.BS(shown.topAttachment ?? 9);
    w.BS(shown.bottomAttachment ?? 9);
  }
}

function leaderLine(w: ObjectWriter, line: MLeaderLine): void {
  w.BL(line.points.length);
  for (const point of line.points) w.BD3(point);
  w.BL(line.breaks.length);
  for (const { segment, pairs } of line.breaks) {
    w.BL(segment);
    breaks(w, pairs);
  }
  w.BL(line.index);
  // An older record ends a line at its index, so the line's own type, colour, linetype, weight and
  // arrowhead are not carried there.
  if (!w.r2010) return;
  w.BS(line.type ?? 1);
  w.CMC(line.color ?? { index: 0 });
  w.ref(HARD_PTR, line.linetype);
  w.BL(line.lineweight ?? -2);
  w.BD(line.arrowSize ?? 0);
  w.ref(HARD_PTR, line.arrowhead);
  w.BL(line.overrideFlags ?? 0);
}

/**
 * Shared by roots and lines: a count, then a start and an end point for each gap.
 */
function breaks(w: ObjectWriter, pairs: readonly { start: Point3; end: Point3 }[]): void {
  w.BL(pairs.length);
  for (const { start, end } of pairs) {
    w.BD3(start ?? ZERO);
    w.BD3(end ?? ZERO);
  }
}

export function multileaderStyle(w: ObjectWriter, style: MLeaderStyle): void {
  if (w.r2010) w.BS(style.classVersion ?? 2);
  w.BS(style.contentType);
  w.BS(style.drawMLeaderOrder);
  w.BS(style.drawLeaderOrder);
  w.BL(style.maxPoints);
  w.BD(style.firstSegmentAngle);
  w.BD(style.secondSegmentAngle);
  w.BS(style.leaderType);
  w.CMC(style.lineColor);
  w.ref(HARD_PTR, style.linetype);
  w.BL(style.lineweight);
  w.B(style.landingEnabled);
  w.BD(style.landingGap);
  w.B(style.doglegEnabled);
  w.BD(style.landingDistance);
  w.TV(style.description);
  w.ref(HARD_PTR, style.arrowhead);
  w.BD(style.arrowheadSize);
  w.TV(style.defaultText);
  w.ref(HARD_PTR, style.textStyle);
  w.BS(style.textLeft);
  w.BS(style.textRight);
  // A style for an older version has two more fields if its extended data names this application.
  // Both places below must use the same test, or the fields between and behind them shift.
  const newer = w.r2010 || style.xdata?.ACAD_MLEADERVER;
  if (newer) w.BS(style.textAngleType);
  w.BS(style.textAlignType);
  w.CMC(style.textColor);
  w.BD(style.textHeight);
  w.B(style.textFrame);
  if (newer) w.B(style.textAlwaysLeft);
  w.BD(style.alignSpace);
  w.ref(HARD_PTR, style.block);
  w.CMC(style.blockColor);
  w.BD3(style.blockScale ?? ONE);
  w.B(style.blockScaleEnabled);
  w.BD(style.blockRotation);
  w.B(style.blockRotationEnabled);
  w.BS(style.blockConnection);
  w.BD(style.scaleFactor);
  w.B(style.changed);
  w.B(style.annotative);
  w.BD(style.breakSize);
  // Missing values are written as 0, 9 and 9, so that the record keeps its full length.
  if (w.r2010) {
    w.BS(style.attachmentDirection ?? 0);
    w.BS(style.topAttachment ?? 9);
    w.BS(style.bottomAttachment ?? 9);
  }
  if (w.r2013) w.B(style.textExtended);
}
