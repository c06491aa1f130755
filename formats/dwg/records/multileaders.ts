/// Multileaders: text or a block with leaders that follow it. The entity holds what it shows (its context) and
/// what its style was overridden with.

import type { BitReader } from '../bits/reader';
import type { MLeaderBlock, MLeaderContext, MLeaderLine, MLeaderRoot, MLeaderText, MultiLeader } from '../entities';
import type { MLeaderStyle } from '../objects';
import type { EntityDecoders, ObjectDecoders } from './decoder';
import { fits, list, type HandleReader } from './record';

/**
 * Reads multileaders and their styles. An entity opens with its context, a tree of leader roots,
 * their lines, and the points and breaks of those, with a text or a block as content; the values
 * that override the style come behind it. Nothing in the stream names a field, so the properties
 * of each literal stand in reading order, and moving one changes what it and its neighbours
 * receive. Handles are taken from `h` at the place of the field that needs them, which makes their
 * order matter as well.
 */
export const multileaders = {
  MULTILEADER(r, h, _rec, { ver }) {
    const classVersion = ver >= 24 ? r.BS() : undefined;
    // The context has no overall length, only counts inside it. It has to be read to its last item
    // before the override data can be found.
    const context = leaderContext(r, h, ver);
    const leader: Omit<MultiLeader, 'type' | 'handle' | 'layer'> = {
      classVersion,
      context,
      style: h.text(),
      overrideFlags: r.BL(),
      leaderType: r.BS(),
      lineColor: r.CMC(),
      lineLinetype: h.text(),
      lineWeight: r.BL(),
      landingEnabled: r.B() === 1,
      doglegEnabled: r.B() === 1,
      landingDistance: r.BD(),
      arrowhead: h.text(),
      arrowheadSize: r.BD(),
      contentType: r.BS(),
      textStyle: h.text(),
      textLeft: r.BS(),
      textRight: r.BS(),
      textAngleType: r.BS(),
      textAlignType: r.BS(),
      textColor: r.CMC(),
      textFrame: r.B() === 1,
      blockContent: h.text(),
      blockColor: r.CMC(),
      blockScale: r.BD3(),
      blockRotation: r.BD(),
      blockConnection: r.BS(),
      annotative: r.B() === 1,
    };
    // Only files before version 24 have this list; from then on each leader line brings its own
    // arrowhead. The 1 is the flag bit alone, since the block's handle comes from `h`.
    if (ver < 24) leader.arrowheads = list(r, r.BL(), 1, () => ({ isDefault: r.B() === 1, block: h.text() }));
    leader.blockLabels = list(r, r.BL(), 4, () => ({ attdef: h.text(), text: r.TV(), index: r.BS(), width: r.BD() }));
    leader.negativeText = r.B() === 1;
    leader.ipeAlignment = r.BS();
    leader.justification = r.BS();
    leader.scaleFactor = r.BD();
    // These are the entity's own values. The context has a top and a bottom attachment too, read
    // earlier in `leaderContext`.
    if (ver >= 24) {
      leader.attachmentDirection = r.BS();
      leader.topAttachment = r.BS();
      leader.bottomAttachment = r.BS();
    }
    if (ver >= 27) leader.textExtended = r.B() === 1;
    return leader;
  },
} satisfies EntityDecoders;

export const multileaderStyles = {
  // `newer` governs two fields in the middle of the record. Without it, `textAngleType` is 0 and
  // `textAlwaysLeft` false, and no bits are consumed for either. An older file that bears the mark
  // has both fields but still no class version in front.
  MLEADERSTYLE(r, h, rec, { ver }) {
    // older files mark the newer layout, and its version, in the extended data
    const newer = ver >= 24 || rec.applications.includes('ACAD_MLEADERVER');
    const style: Omit<MLeaderStyle, 'type' | 'handle'> = {
      classVersion: ver >= 24 ? r.BS() : undefined,
      contentType: r.BS(),
      drawMLeaderOrder: r.BS(),
      drawLeaderOrder: r.BS(),
      maxPoints: r.BL(),
      firstSegmentAngle: r.BD(),
      secondSegmentAngle: r.BD(),
      leaderType: r.BS(),
      lineColor: r.CMC(),
      linetype: h.text(),
      lineweight: r.BL(),
      landingEnabled: r.B() === 1,
      landingGap: r.BD(),
      doglegEnabled: r.B() === 1,
      landingDistance: r.BD(),
      description: r.TV(),
      arrowhead: h.text(),
      arrowheadSize: r.BD(),
      defaultText: r.TV(),
      textStyle: h.text(),
      textLeft: r.BS(),
      textRight: r.BS(),
      textAngleType: newer ? r.BS() : 0,
      textAlignType: r.BS(),
      textColor: r.CMC(),
      textHeight: r.BD(),
      textFrame: r.B() === 1,
      textAlwaysLeft: newer && r.B() === 1,
      alignSpace: r.BD(),
      block: h.text(),
      blockColor: r.CMC(),
      blockScale: r.BD3(),
      blockScaleEnabled: r.B() === 1,
      blockRotation: r.BD(),
      blockRotationEnabled: r.B() === 1,
      blockConnection: r.BS(),
      scaleFactor: r.BD(),
      changed: r.B() === 1,
      annotative: r.B() === 1,
      breakSize: r.BD(),
    };
    // The version alone decides here: the mark in the extended data does not bring these fields to
    // an older file.
    if (ver >= 24) {
      style.attachmentDirection = r.BS();
      style.topAttachment = r.BS();
      style.bottomAttachment = r.BS();
    }
    if (ver >= 27) style.textExtended = r.B() === 1;
    return style;
  },
} satisfies ObjectDecoders;

/**
 * Reads the whole tree of leaders before the general sizes. `content` is spread in the middle of
 * the literal because its data lies between `attachmentType` and `base`; it adds `text`, `block`
 * or neither.
 */
function leaderContext(r: BitReader, h: HandleReader, ver: number): MLeaderContext {
  const context: MLeaderContext = {
    leaders: list(r, r.BL(), 20, () => leaderRoot(r, h, ver)),
    scale: r.BD(),
    contentBase: r.BD3(),
    textHeight: r.BD(),
    arrowheadSize: r.BD(),
    landingGap: r.BD(),
    textLeft: r.BS(),
    textRight: r.BS(),
    textAlignType: r.BS(),
    attachmentType: r.BS(),
    ...content(r, h),
    base: r.BD3(),
    baseDirection: r.BD3(),
    baseVertical: r.BD3(),
    normalReversed: r.B() === 1,
  };
  if (ver >= 24) {
    context.topAttachment = r.BS();
    context.bottomAttachment = r.BS();
  }
  return context;
}

/**
 * The root's breaks lie between its dogleg and its index, and its lines come last among the fields
 * of older files. From version 24 an attachment direction follows the lines, so every line must be
 * read to its exact end.
 */
function leaderRoot(r: BitReader, h: HandleReader, ver: number): MLeaderRoot {
  const root: MLeaderRoot = {
    hasPoint: r.B() === 1,
    hasDogleg: r.B() === 1,
    point: r.BD3(),
    dogleg: r.BD3(),
    breaks: breaks(r),
    index: r.BL(),
    landingDistance: r.BD(),
    lines: list(r, r.BL(), 6, () => leaderLine(r, h, ver)),
  };
  if (ver >= 24) root.attachmentDirection = r.BS();
  return root;
}

function leaderLine(r: BitReader, h: HandleReader, ver: number): MLeaderLine {
  const points = list(r, r.BL(), 6, () => r.BD3());
  // Breaks are grouped by segment: a line broken once in segment 0 and twice in segment 2 has two
  // items here, with one and two pairs. The 4 is the least for an item, two bits each for the
  // segment and the number of pairs.
  const line: MLeaderLine = { points, breaks: list(r, r.BL(), 4, () => ({ segment: r.BL(), pairs: breaks(r) })), index: r.BL() };
  // Older files end a line with its index; its look then has to come from the entity's values.
  if (ver < 24) return line;
  const look = { type: r.BS(), color: r.CMC(), linetype: h.text(), lineweight: r.BL(), arrowSize: r.BD(), arrowhead: h.text(), overrideFlags: r.BL() };
  return { ...line, ...look };
}

/**
 * Used for roots and lines alike. The 12 is the least for a pair: six doubles of two bits or more.
 */
const breaks = (r: BitReader) => list(r, r.BL(), 12, () => ({ start: r.BD3(), end: r.BD3() }));

/**
 * The second flag exists only when the first is 0. A single 1 means text, 0 then 1 a block, and 0
 * then 0 an empty content.
 */
function content(r: BitReader, h: HandleReader): { text?: MLeaderText; block?: MLeaderBlock } {
  if (r.B()) return { text: textContent(r, h) };
  if (!r.B()) return {};
  // The transform has no count in the stream: it is sixteen numbers each time.
  const block = {
    block: h.text(),
    normal: r.BD3(),
    location: r.BD3(),
    scale: r.BD3(),
    rotation: r.BD(),
    color: r.CMC(),
    transform: list(r, 16, 2, () => r.BD()),
  };
  return { block };
}

/**
 * Every field is stored whatever the text looks like; only the column sizes vary in number. They
 * have their count in front, and `wordBreak` can be found only after the last of them.
 */
function textContent(r: BitReader, h: HandleReader): MLeaderText {
  const text = {
    value: r.TV(),
    normal: r.BD3(),
    style: h.text(),
    location: r.BD3(),
    direction: r.BD3(),
    rotation: r.BD(),
    width: r.BD(),
    height: r.BD(),
    lineSpacing: r.BD(),
    lineSpacingStyle: r.BS(),
    color: r.CMC(),
    alignment: r.BS(),
    flow: r.BS(),
    background: { color: r.CMC(), scale: r.BD(), transparency: r.BL(), fill: r.B() === 1, mask: r.B() === 1 },
    columnType: r.BS(),
    heightAutomatic: r.B() === 1,
    columnWidth: r.BD(),
    columnGutter: r.BD(),
    columnReversed: r.B() === 1,
    columnSizes: list(r, fits(r, r.BL(), 2), 2, () => r.BD()),
    wordBreak: r.B() === 1,
  };
  // A last flag that is not kept. It must be consumed, because the context goes on with `base`
  // right behind the text.
  r.B();
  return text;
}

