/// Multileaders: what is shown stands in nested lists, "CONTEXT_DATA{ … LEADER{ … LEADER_LINE{ … } } }".

import { colourFromRgbWord } from '../dwg/bits/colors';
import type { MLeaderBlock, MLeaderContext, MLeaderLine, MLeaderRoot, MLeaderText, MultiLeader } from '../dwg/entities';
import type { Fields } from './entities';
import { type Groups, integer, real } from './groups';

/// The places of each list that opens with this code and text, without its braces.
function lists(groups: Groups, code: number, name: string): { inner: Groups; from: number; to: number }[] {
  // In a result, `from` is the place of the opening group and `to` the place just behind the
  // closing brace; `inner` leaves out both. A caller can thus cut its own groups before the first
  // list or behind the last.
  const found: { inner: Groups; from: number; to: number }[] = [];
  for (let i = 0; i < groups.size; i++) {
    if (groups.code(i) !== code || groups.value(i).trim() !== name) continue;
    let depth = 1;
    let to = i + 1;
    for (; to < groups.size; to++) {
      const [own, value] = [groups.code(to), groups.value(to).trim()];
      // Braces count under codes 300 to 309 alone, so a "}" in a group such as 1 closes nothing.
      if (own < 300 || own > 309) continue;
      // Code 304 also carries plain text, so the value has to match as well before the depth
      // grows.
      if ((own === 302 && value === 'LEADER{') || (own === 304 && value === 'LEADER_LINE{')) depth++;
      else if (value === '}' && [301, 303, 305].includes(own) && !--depth) break;
    }
    found.push({ inner: groups.slice(i + 1, to), from: i, to: to + 1 });
    // The search goes on behind the closing brace, so a list nested in this one is not listed a
    // second time.
    i = to;
  }
  return found;
}

const color = (groups: Groups, code: number) => colourFromRgbWord(256, groups.int(code, -1073741824));

export function multileader(groups: Groups): Fields<MultiLeader> {
  // The codes are used twice with different meanings: 290 is the landing outside the context but
  // the text flag inside it. The context is therefore cut out first, and `own` begins behind its
  // brace. What stands before the list is not in `own`, which is why the class version is read
  // from the whole record.
  const [whole] = lists(groups, 300, 'CONTEXT_DATA{');
  const own = whole ? groups.slice(whole.to) : groups;
  return {
    classVersion: groups.int(270),
    context: context(whole?.inner ?? groups.slice(groups.size)),
    style: own.handle(340),
    overrideFlags: own.int(90),
    leaderType: own.int(170, 1),
    lineColor: color(own, 91),
    lineLinetype: own.handle(341),
    lineWeight: own.int(171, -2),
    landingEnabled: own.flag(290),
    doglegEnabled: own.flag(291),
    landingDistance: own.num(41),
    arrowhead: own.handle(342),
    arrowheadSize: own.num(42),
    contentType: own.int(172, 2),
    textStyle: own.handle(343),
    textLeft: own.int(173),
    textRight: own.int(95),
    textAngleType: own.int(174),
    textAlignType: own.int(175),
    textColor: color(own, 92),
    textFrame: own.flag(292),
    blockContent: own.handle(344),
    blockColor: color(own, 93),
    blockScale: own.pointOr(10, { x: 1, y: 1, z: 1 }),
    blockRotation: own.num(43),
    blockConnection: own.int(176),
    annotative: own.flag(293),
    scaleFactor: own.num(45, 1),
  };
}

/**
 * Gets the inside of the CONTEXT_DATA list. Without such a list it is given no groups and answers
 * with defaults, such as scale 1 and no leaders.
 */
function context(all: Groups): MLeaderContext {
  const leaders = lists(all, 302, 'LEADER{');
  // the context's own groups stand before the leaders, but for the last two
  const own = leaders.length ? all.slice(0, leaders[0].from) : all;
  // Group 110 begins the base plane, which stands behind the text or block. The content is cut off
  // there, or runs to the end of `own` when 110 is missing.
  const base = own.find(110);
  const made: MLeaderContext = {
    leaders: leaders.map(({ inner }) => leader(inner)),
    scale: own.num(40, 1),
    contentBase: own.point(10),
    textHeight: own.num(41),
    arrowheadSize: own.num(140),
    landingGap: own.num(145),
    textLeft: own.int(174),
    textRight: own.int(175),
    textAlignType: own.int(176),
    attachmentType: own.int(177),
    base: own.point(110),
    baseDirection: own.pointOr(111, { x: 1, y: 0, z: 0 }),
    baseVertical: own.pointOr(112, { x: 0, y: 1, z: 0 }),
    normalReversed: own.flag(297),
  };
  const content = base < 0 ? own : own.slice(0, base);
  // The content is read from its flag onwards. If both flags are set the text wins, and if neither
  // is, the context has no `text` and no `block`.
  if (content.flag(290)) made.text = text(content.slice(content.find(290)));
  else if (content.flag(296)) made.block = block(content.slice(content.find(296)));
  return made;
}

/**
 * Group 304 is the shown text here. The lines of leaders open with the same code, but the
 * context's groups have been cut before the first leader.
 */
const text = (g: Groups): MLeaderText => ({
  value: g.text(304),
  normal: g.pointOr(11, { x: 0, y: 0, z: 1 }),
  style: g.handle(340),
  location: g.point(12),
  direction: g.pointOr(13, { x: 1, y: 0, z: 0 }),
  rotation: g.num(42),
  width: g.num(43),
  height: g.num(44),
  lineSpacing: g.num(45, 1),
  lineSpacingStyle: g.int(170, 1),
  color: color(g, 90),
  alignment: g.int(171, 1),
  flow: g.int(172, 1),
  background: { color: color(g, 91), scale: g.num(141), transparency: g.int(92), fill: g.flag(291), mask: g.flag(292) },
  columnType: g.int(173),
  heightAutomatic: g.flag(293),
  columnWidth: g.num(142),
  columnGutter: g.num(143),
  columnReversed: g.flag(294),
  columnSizes: g.all(144).map(real),
  wordBreak: g.flag(295),
});

const block = (g: Groups): MLeaderBlock => ({
  block: g.handle(341),
  normal: g.pointOr(14, { x: 0, y: 0, z: 1 }),
  location: g.point(15),
  scale: g.pointOr(16, { x: 1, y: 1, z: 1 }),
  rotation: g.num(46),
  color: color(g, 93),
  transform: g.all(47).map(real),
});

/**
 * A root shares codes 10, 11 and 90 with its lines, so its own values are taken from the groups
 * before the first line. The attachment direction stands behind the last line and is 0 when there
 * are no lines.
 */
function leader(all: Groups): MLeaderRoot {
  const lines = lists(all, 304, 'LEADER_LINE{');
  const own = lines.length ? all.slice(0, lines[0].from) : all;
  return {
    hasPoint: own.flag(290),
    hasDogleg: own.flag(291),
    point: own.point(10),
    dogleg: own.point(11),
    breaks: pairs(own),
    index: own.int(90),
    landingDistance: own.num(40),
    attachmentDirection: lines.length ? all.slice(lines[lines.length - 1].to).int(271) : 0,
    lines: lines.map(({ inner }) => line(inner)),
  };
}

/**
 * Group 90 names the segment that is broken; without it the line has no breaks, whatever points
 * follow.
 */
function line(g: Groups): MLeaderLine {
  const first = g.find(90); // breaks: the segment, then the ends of its gaps
  const breaks = first < 0 ? [] : [{ segment: integer(g.value(first)), pairs: pairs(g) }];
  return { points: g.points(10), breaks, index: g.int(91) };
}

/**
 * Starts come from group 12 and ends from group 13, matched by position. Three starts with two
 * ends give two pairs, and the third start is dropped.
 */
function pairs(g: Groups): MLeaderRoot['breaks'] {
  const ends = g.points(g.has(12) ? 13 : 12);
  const starts = g.points(g.has(12) ? 12 : 11);
  return g.has(12) || g.has(13) ? starts.slice(0, ends.length).map((start, i) => ({ start, end: ends[i] })) : [];
}
