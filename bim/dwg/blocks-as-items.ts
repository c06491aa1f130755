/// The blocks of a drawing as library items: their lines, hatches and texts as the plan symbol, what their attributes say
/// as its data.

import type { Insert } from '../../formats/dwg/entities';
import type { Block, DrawingModel } from '../../formats/dwg/model';
import { compileDrawing } from '../../shell/drawing/compile';
import type { Batch, PlacedText } from '../../shell/drawing/compiled';
import { mtextLines } from '../../shell/drawing/writing';
import { t } from '../../shell/texts/i18n';
import { baseItem, cleanText, planBounds, type LibraryItem, type PlanColour, type PlanEntity, type PlanPoint, type XY } from '../write/library-item';

/**
 * Millimetres per unit, by the INSUNITS code. A code that is not listed is treated like a missing
 * one.
 */
const UNITS: Readonly<Record<number, number>> = { 1: 25.4, 2: 304.8, 4: 1, 5: 10, 6: 1000, 10: 914.4, 14: 100, 21: 1_200_000 / 3937 };

/// Millimetres to a unit of the drawing. One that names none is in millimetres or inches, by its measurement system.
export function drawingMm({ header }: Pick<DrawingModel, 'header'>): { mm: number; note: string } {
  // A missing or unreadable code becomes 0, which has no entry, so the guess by MEASUREMENT
  // follows. A guess always comes with a note, a known unit with an empty one.
  const known = UNITS[Number(header.INSUNITS) || 0];
  if (known) return { mm: known, note: '' };
  const metric = Number(header.MEASUREMENT) === 1;
  return { mm: metric ? 1 : 25.4, note: t(metric ? 'dwg.items.mm' : 'dwg.items.in') };
}

/**
 * Written in capitals, as `blockItem` looks them up that way, and in order of preference: with
 * both MANUFACTURER and MFR filled in, MANUFACTURER gives the maker.
 */
const TAGS = {
  maker: ['ZAZ-MFR-SCHDNAME', 'ZAZ-MFR', 'MANUFACTURER', 'MAKER', 'MFR'],
  model: ['ZAZ-MODEL', 'MODEL', 'MODEL NUMBER', 'MODELNUMBER'],
  title: ['ZAZ-CATEGORY', 'DESCRIPTION', 'NAME', 'TITLE'],
} as const;

/// What belongs to one placement and not to the item.
const PLACEMENT = ['ZAZ-ITEM', 'ITEM', 'ITEMNO', 'ITEM NUMBER', 'ZAZ-QTY', 'QTY', 'QUANTITY', 'TAG', 'MARK'];

/// The first words that occur decide.
const CATEGORIES: readonly (readonly [RegExp, string])[] = [
  [/sink|faucet|lavator/, 'foodservice/sinks'],
  [/refrig|freezer|cooler|walk-?in|reach-?in|chiller/, 'foodservice/refrigeration'],
  [/range|fryer|oven|griddle|broiler|kettle|steamer|cooktop|grill|braising|charbroil/, 'foodservice/cooking'],
  [/shelf|shelving|rack(?! conveyor)/, 'foodservice/shelving'],
  [/dish|warewash|disposer|rack conveyor/, 'foodservice/warewashing'],
  [/hood|ventilat|exhaust/, 'foodservice/ventilation'],
  [/table|counter/, 'foodservice/worktables'],
  [/warm|holding|heated|hot well|food well/, 'foodservice/holding'],
  [/\bice\b/, 'foodservice/ice'],
  [/beverage|coffee|tea|soda|dispenser/, 'foodservice/beverage'],
  [/mixer|slicer|prep|scale|processor/, 'foodservice/prep'],
  [/serving|display|sneeze|buffet|cashier|tray/, 'foodservice/serving'],
  [/\bdoors?\b/, 'openings/doors'],
  [/\bwindows?\b/, 'openings/windows'],
];
/**
 * The patterns are in small letters, hence the lowering. Since the first match wins, "Dish table"
 * goes to warewashing and not to worktables; moving a row changes such results.
 */
export const suggestCategory = (text: string): string | null => CATEGORIES.find(([words]) => words.test(text.toLowerCase()))?.[1] ?? null;

/// Every block that a person could place. What a drawing makes for itself, its sheets and its references are none.
export function drawingItems(model: DrawingModel): { items: LibraryItem[]; notes: string[] } {
  const { mm, note } = drawingMm(model);
  const notes = note ? [note] : [];
  const items: LibraryItem[] = [];
  const attributes = firstAttributes(model);
  for (const block of model.blocks) {
    // The mask tests the bits 1, 4, 8 and 16 and leaves out 2, so a block with flags 2 is taken
    // and one with flags 3 is not. Blocks skipped here get no note.
    if (/^\*/.test(block.name) || block.name.includes('|') || block.flags & 0b11101) continue;
    // The key must be built as in `firstAttributes`, or the attributes are not found. Null comes
    // both from a block without entities and from one whose symbol has no bounds; either ends in a
    // note.
    const item = block.entities.length ? blockItem(model, block, mm, attributes.get(block.record || block.name.toLowerCase())) : null;
    if (item) items.push(item);
    else notes.push(t('dwg.items.empty', { name: block.name }));
  }
  // Numeric order puts "Table 2" before "Table 10".
  return { items: items.sort((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true })), notes };
}

/// What the first reference of each block says, by the block's record or its name in small letters.
function firstAttributes({ blocks }: DrawingModel): Map<string, Map<string, string>> {
  const found = new Map<string, Map<string, string>>();
  for (const { entities } of blocks) {
    for (const entity of entities) {
      // References without attributes are passed over, so the first one that has some speaks for
      // the block, even when it sits inside another block.
      if (entity.type !== 'INSERT' || !entity.attribs.length) continue;
      const key = entity.blockRecord || (entity.block ?? '').toLowerCase();
      if (!found.has(key)) found.set(key, new Map(entity.attribs.map(({ tag, value }) => [tag, plain(value)])));
    }
  }
  return found;
}

const plain = (value: string): string => cleanText(mtextLines(value).join(' '));

export function blockItem(model: DrawingModel, block: Block, mm: number, told?: ReadonlyMap<string, string>): LibraryItem | null {
  const entities = symbolOf(model, block, mm);
  const bounds = planBounds({ layers: [], entities });
  if (!bounds) return null;
  // Defaults of the definitions come first and the reference's values after them, so the latter
  // win. Empty values are filtered out before the map is built: with a default of "A1", a
  // reference saying "B2" gives "B2", but an empty one leaves "A1".
  const own = new Map([...block.entities.flatMap((entity) => (entity.type === 'ATTDEF' ? [[entity.tag, plain(entity.value)] as const] : [])), ...(told ?? [])].filter(([, value]) => value));
  // Serves the lookup by `TAGS` alone; `own` keeps the tags as the drawing spells them for
  // `source_attrs`.
  const upper = new Map([...own].map(([tag, value]) => [tag.toUpperCase(), value]));
  const first = (tags: readonly string[]) => tags.map((tag) => upper.get(tag)).find(Boolean) ?? '';
  const name = first(TAGS.title) || block.name;
  const [width, depth] = [bounds.maxX - bounds.minX, bounds.maxY - bounds.minY];
  // The category looks at title, block name and description together, so a title of "Unit" on a
  // block SINK-2 still leads to sinks. A side of length 0, as a single level line has, is left out
  // of `params`.
  return {
    ...baseItem(name),
    description: cleanText(block.description),
    maker: first(TAGS.maker),
    model: first(TAGS.model),
    category: suggestCategory(`${name} ${block.name} ${block.description}`) ?? 'other/other',
    plan: { layers: [...new Set(entities.map(({ layer }) => layer!))].map((layer) => ({ name: layer })), entities },
    params: { ...(width > 0 ? { width: round(width) } : {}), ...(depth > 0 ? { depth: round(depth) } : {}) },
    source_attrs: Object.fromEntries([...own].filter(([tag]) => !PLACEMENT.includes(tag.toUpperCase())).map(([tag, value]) => [tag.slice(0, 255), value])),
  };
}

/// A block as a reference at its base point would show it.
function symbolOf(model: DrawingModel, block: Block, mm: number): PlanEntity[] {
  const reference = {
    type: 'INSERT', handle: '', layer: '0', block: block.name, blockRecord: block.record || undefined,
    insert: { x: 0, y: 0, z: 0 }, scale: { x: 1, y: 1, z: 1 }, rotation: 0, attribs: [],
  } as unknown as Insert;
  // The model space is replaced by one that holds just this reference, so the compiled space shows
  // nothing else. The other blocks stay, the block itself among them, because the reference and
  // those nested in it have to find their definitions.
  const blocks = [{ ...block, name: '*Model_Space', record: '', base: { x: 0, y: 0, z: 0 }, entities: [reference] }, ...model.blocks.filter(({ name }) => !/^\*(model|paper)_space/i.test(name))];
  const [{ batches }] = compileDrawing({ ...model, blocks, layouts: [] }).spaces;
  return batches.flatMap((batch) => entitiesOf(batch, mm));
}

function entitiesOf({ layer, color: shown, lines, fills, texts }: Batch, mm: number): PlanEntity[] {
  const color: PlanColour = shown.startsWith('#') ? shown : null;
  const point = (flat: readonly number[], i: number): XY => [round(flat[i] * mm), round(flat[i + 1] * mm)];
  const drawn = lines.flatMap((flat): PlanEntity[] => {
    const pts = Array.from({ length: flat.length >> 1 }, (_, i): PlanPoint => point(flat, 2 * i));
    if (pts.length < 2) return [];
    // Compared after rounding, so ends that differ by less than the rounding step can still meet.
    // A square given as 5 points becomes 4 and closed; a line there and back (3 points) stays
    // open.
    const closed = pts.length > 3 && pts[0][0] === pts.at(-1)![0] && pts[0][1] === pts.at(-1)![1];
    return [{ type: 'poly', layer, color, pts: closed ? pts.slice(0, -1) : pts, closed }];
  });
  const hatches = fills.flatMap(({ rings }): PlanEntity[] => (rings.length ? [{ type: 'hatch', layer, color, loops: rings.map((ring) => ring.map((value) => round(value * mm))) }] : []));
  return [...hatches, ...drawn, ...texts.map((text): PlanEntity => ({ ...startOf(text, mm), layer, color }))];
}

/// A text from the left end of its baseline.
function startOf({ x, y, h, rot, s, ha, va, stretch, run }: PlacedText, mm: number): PlanEntity & { type: 'text' } {
  // Without a measured run the width is estimated at 0.6 of the height for each character: 4
  // characters of height 5 give 12. The spread counts code points, so a character outside the
  // basic plane counts once.
  const width = run ?? [...s].length * h * 0.6 * (stretch || 1);
  // Offsets along the text's own axes, turned by `rot` below. For the width 12, `ha` 1 moves the
  // start back by 6 and `ha` 2 by 12.
  const [dx, dy] = [(-width * ha) / 2, va === 2 ? -h / 2 : va === 3 ? -h : 0];
  const [c, sin] = [Math.cos(rot), Math.sin(rot)];
  return { type: 'text', x: round((x + dx * c - dy * sin) * mm), y: round((y + dx * sin + dy * c) * mm), h: round(h * mm), rot: round((rot * 180) / Math.PI), value: cleanText(s) };
}

/**
 * Four decimals. The `|| 0` turns -0 into 0, as from -0.00001, and NaN into 0 as well.
 */
const round = (value: number): number => Math.round(value * 1e4) / 1e4 || 0;
