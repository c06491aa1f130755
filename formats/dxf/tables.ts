/// Entries of the symbol tables.

import type { BlockRecord, DimStyle, HeaderValue, Layer, Linetype, LinetypeElement, Tables, TableRecord, TextStyle, Ucs, View, Vport } from '../dwg/model';
import { colorOf, type DxfRecord, type Names, objectCommon } from './common';
import { Cursor, type Groups, handle, integer } from './groups';

/// The variables of dimension styles that are kept by name.
const DIMENSION_VARIABLES: Readonly<Record<number, string>> = {
  40: 'DIMSCALE',
  41: 'DIMASZ',
  42: 'DIMEXO',
  43: 'DIMDLI',
  44: 'DIMEXE',
  77: 'DIMTAD',
  78: 'DIMZIN',
  140: 'DIMTXT',
  141: 'DIMCEN',
  144: 'DIMLFAC',
  147: 'DIMGAP',
  179: 'DIMADEC',
  271: 'DIMDEC',
};

/**
 * The fields that every table record has are left out here, because addTableEntry fills them in; a
 * reader returns only what is special to its type.
 */
type Own<T> = Omit<T, keyof TableRecord>;

/**
 * The key is the type of the DXF record; the pair names the list in the model and the reader for
 * it. A type without a key here is passed over by addTableEntry.
 */
const entries: Record<string, readonly [keyof Tables, (g: Groups, names: Names) => object]> = {
  LAYER: [
    'layers',
    (g): Own<Layer> => {
      const flags = g.int(70);
      // The sign carries the on/off state: 62 = -3 gives index 3 and off, and a missing group
      // counts as 7 and on.
      const index = g.int(62, 7);
      return {
        color: { ...colorOf(g), index: Math.abs(index) },
        off: index < 0,
        frozen: (flags & 1) !== 0,
        frozenInNewViewports: (flags & 2) !== 0,
        locked: (flags & 4) !== 0,
        plot: !g.has(290) || g.flag(290),
        lineweight: g.int(370, -3),
        linetypeName: g.text(6),
        plotstyle: g.handle(390),
        material: g.handle(347),
      };
    },
  ],
  LTYPE: ['linetypes', (g): Own<Linetype> => ({ description: g.text(3), patternLength: g.num(40), alignment: g.int(72, 65), elements: linetypeElements(g) })],
  STYLE: [
    'styles',
    (g): Own<TextStyle> => ({
      height: g.num(40),
      widthFactor: g.num(41, 1),
      oblique: g.angle(50),
      generation: g.int(71),
      lastHeight: g.num(42),
      font: g.text(3),
      bigFont: g.text(4),
      shapeFile: (g.int(70) & 1) !== 0,
    }),
  ],
  DIMSTYLE: [
    'dimstyles',
    (g, names): Own<DimStyle> => {
      const vars: Record<string, HeaderValue> = {};
      // Keys of an object come back as strings, hence the conversion. A variable whose group is
      // missing stays out of vars, so that it can be told from one set to 0.
      for (const [code, name] of Object.entries(DIMENSION_VARIABLES)) if (g.has(Number(code))) vars[name] = g.num(Number(code));
      const style = g.handle(340);
      // The text style is kept by name; where names doesn't know the handle, the handle itself
      // stands in.
      if (style) vars.DIMTXSTY = names.get(style) ?? style;
      return { vars };
    },
  ],
  VIEW: [
    'views',
    (g): Own<View> => ({
      height: g.num(40),
      width: g.num(41),
      center: g.point2(10),
      target: g.point(12),
      direction: g.pointOr(11, { x: 0, y: 0, z: 1 }),
      twist: g.angle(50),
      lensLength: g.num(42, 50),
      frontClip: g.num(43),
      backClip: g.num(44),
      viewMode: g.int(71),
      renderMode: g.int(281),
      paperSpace: (g.int(70) & 1) !== 0,
    }),
  ],
  UCS: ['ucs', (g): Own<Ucs> => ({ origin: g.point(10), xAxis: g.pointOr(11, { x: 1, y: 0, z: 0 }), yAxis: g.pointOr(12, { x: 0, y: 1, z: 0 }), elevation: g.num(146) })],
  VPORT: [
    'vports',
    (g): Own<Vport> => ({
      center: g.point2(12),
      viewHeight: g.num(40, g.num(45)),
      aspect: g.num(41, 1),
      target: g.point(17),
      direction: g.pointOr(16, { x: 0, y: 0, z: 1 }),
      twist: g.angle(51),
      lens: g.num(42, 50),
      viewMode: g.int(71),
      lowerLeft: g.point2(10),
      upperRight: g.pointOr(11, { x: 1, y: 1 }),
      grid: g.point2(15),
      snap: g.point2(14),
    }),
  ],
  APPID: ['appids', () => ({})],
  BLOCK_RECORD: [
    'blockRecords',
    (g): Own<BlockRecord> => ({
      anonymous: /^\*[^mp]/i.test(g.text(2)), // the spaces have a "*" too
      hasAttribs: false,
      isXref: false,
      isOverlaid: false,
      loaded: true,
      insertUnits: g.int(70),
      explodable: g.int(280, 1) !== 0,
      scalable: g.int(281) !== 0,
      layout: g.handle(340),
    }),
  ],
};

/// Puts an entry into the table that its type belongs to.
export function addTableEntry(tables: Tables, record: DxfRecord, names: Names): void {
  // An own key is asked for, so a type such as "constructor" can't reach an inherited property.
  if (!Object.hasOwn(entries, record.type)) return;
  const [table, own] = entries[record.type];
  const g = record.groups;
  // In a block record, group 70 holds the insertion units, which its reader takes, so it must not
  // be read as flags.
  const common: TableRecord = { ...objectCommon(record), name: g.text(2), flags: record.type === 'BLOCK_RECORD' ? 0 : g.int(70) };
  (tables[table] as TableRecord[]).push({ ...common, ...own(g, names) });
}

/**
 * Each group 49 opens an element that runs up to the next 49 or to the end of the record. With 49,
 * 74, 49, 74, 340 the style handle belongs to the second element alone.
 */
function linetypeElements(g: Groups): LinetypeElement[] {
  const at = new Cursor(g);
  const elements: LinetypeElement[] = [];
  while (at.skipTo(49)) {
    const element: LinetypeElement = { length: at.num(49), shape: 0, offset: { x: 0, y: 0 }, scale: 1, rotation: 0, flags: 0 };
    const end = g.find(49, at.at);
    // The slice keeps the lookups below within one element; without it a dash could pick up the
    // shape or text of a later one.
    const own = g.slice(at.at, end < 0 ? g.size : end);
    element.flags = integer(own.raw(74) ?? '');
    // Flags of 0 mean a plain dash or gap, which keeps the defaults set above.
    if (element.flags) {
      Object.assign(element, { shape: own.int(75), offset: { x: own.num(44), y: own.num(45) }, scale: own.num(46, 1), rotation: own.angle(50) });
      // Bit 2 marks a text element, and only then is group 9 taken as its text.
      if (element.flags & 2) element.text = own.text(9);
      const style = handle(own.raw(340));
      if (style) element.style = style;
    }
    elements.push(element);
  }
  return elements;
}
