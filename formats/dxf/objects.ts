/// Non-graphic objects and layouts. Types that the reader does not know are left out and counted.

import type { Layout } from '../dwg/model';
import type { DrawingObject, ObjectCommon, PlotSettings, XRecordValue } from '../dwg/objects';
import { type DxfRecord, objectCommon } from './common';
import { type Groups, handle, plain, real, typed } from './groups';

/**
 * The conditional makes the type work on one member of the union at a time. A plain Omit over the
 * union would keep just the fields that all members share.
 */
type OwnFields<O> = O extends unknown ? Omit<O, keyof ObjectCommon | 'type'> : never;
/**
 * Picks the member by its `type`, also when one member stands for several type names.
 */
type Typed<All, Type> = All extends { type: infer Own } ? (Type extends Own ? All : never) : never;
/**
 * The keys are optional, so a type without a builder compiles, and object() returns null for it.
 */
type Builders = { [Type in DrawingObject['type']]?: (groups: Groups) => OwnFields<Typed<DrawingObject, Type>> };

/**
 * Some builders use constants that are declared further down. That works because they run when
 * object() calls them, after the whole module has been evaluated.
 */
const builders: Builders = {
  DICTIONARY: dictionary,
  DICTIONARYWDFLT: (g) => ({ ...dictionary(g), defaultEntry: g.handle(340) }),
  XRECORD(g) {
    const own = g.subclass('AcDbXrecord');
    const data: [number, XRecordValue][] = [];
    // A 280 at the very start is the cloning flag and no data; a 280 further on is kept as a
    // value.
    for (let i = own.code(0) === 280 ? 1 : 0; i < own.size; i++) {
      const [code, value] = [own.code(i), own.value(i)];
      // Codes 10, 20 and 30 in a row make one point under code 10, and 10, 20 alone make one with
      // z 0. A lone 10 without its 20 falls through and is stored as a plain value.
      if (code >= 10 && code <= 18 && own.size > i + 1 && own.code(i + 1) === code + 10) {
        const deep = own.size > i + 2 && own.code(i + 2) === code + 20;
        data.push([code, { x: real(value), y: real(own.value(i + 1)), z: deep ? real(own.value(i + 2)) : 0 }]);
        // Steps over the coordinates already taken, two with a z and one without; the loop adds
        // its own step.
        i += deep ? 2 : 1;
      } else data.push([code, (code >= 320 && code <= 369) || code === 5 || code === 105 ? handle(value) : typed(code, value)]);
    }
    return { data, cloning: g.int(280) };
  },
  IMAGEDEF: (g) => ({ fileName: g.text(1), size: g.point2(10), classVersion: g.int(90), loaded: g.int(280, 1) !== 0, resUnits: g.int(281), pixelSize: g.point2(11) }),
  PDFDEFINITION: (g) => ({ file: g.text(1), page: g.text(2) }),
  PLOTSETTINGS: (g) => ({ plot: plotSettings(g) }),
  GROUP: (g) => ({ name: g.text(300), unnamed: g.int(70) !== 0, selectable: g.int(71) !== 0, entities: behindMarker(g).all(340).map(handle) }),
  SORTENTSTABLE(g) {
    // The record's own handle and owner also stand under 5 and 330, so the search is limited to
    // the subclass.
    const own = g.subclass('AcDbSortentsTable');
    return { ownerBlock: own.handle(330), entities: own.all(331).map(handle), sortHandles: own.all(5).map(handle) };
  },
  MLINESTYLE(g) {
    const offsets = g.all(49).map(real);
    // There is one colour more than there are elements. With offsets 0.5 and -0.5 and colours 256,
    // 1, 5, the filling gets 256 and the elements get 1 and 5.
    const colors = g.all(62).map(real);
    const linetypes = g.all(6).map(plain);
    return {
      name: g.text(2),
      description: g.text(3),
      flags: g.int(70),
      fillColor: { index: colors[0] ?? 256 },
      startAngle: g.angle(51),
      endAngle: g.angle(52),
      // the first colour is the filling's
      elements: offsets.map((offset, i) => ({ offset, color: { index: colors[i + 1] ?? 256 }, ltype: linetypes[i] })),
    };
  },
};

/**
 * Drops the groups before the first subclass marker. Without a marker find() is negative, and the
 * clamp to 0 keeps the whole record.
 */
const behindMarker = (g: Groups) => g.slice(Math.max(0, g.find(100)));

const NAMES: Readonly<Record<string, DrawingObject['type']>> = { ACDBDICTIONARYWDFLT: 'DICTIONARYWDFLT', PDFDEFINITION: 'PDFDEFINITION' };

/// The object of a record, or null when its type is not read.
export function object(record: DxfRecord): DrawingObject | null {
  const type = NAMES[record.type] ?? (record.type as DrawingObject['type']);
  // The own-property check keeps a record type such as "constructor" from finding an inherited
  // function.
  const build = Object.hasOwn(builders, type) ? (builders[type] as (g: Groups) => object) : undefined;
  return build ? ({ type, ...objectCommon(record), ...build(record.groups) } as DrawingObject) : null;
}

/**
 * Group 1 is the layout's name in one subclass and the page setup's name in the other, so each
 * part is read from its own subclass.
 */
export function layout(record: DxfRecord): Layout {
  const g = record.groups.subclass('AcDbLayout');
  return { ...objectCommon(record), name: g.text(1), tabOrder: g.int(71), plot: plotSettings(record.groups.subclass('AcDbPlotSettings')), blockRecord: g.handle(330) ?? '' };
}

/**
 * Shared by layouts, which pass one subclass, and PLOTSETTINGS objects, which pass the whole
 * record.
 */
const plotSettings = (g: Groups): PlotSettings => ({
  pageSetupName: g.text(1),
  printer: g.text(2),
  flags: g.int(70),
  margins: { left: g.num(40), bottom: g.num(41), right: g.num(42), top: g.num(43) },
  paperWidth: g.num(44),
  paperHeight: g.num(45),
  paperSize: g.text(4),
  origin: { x: g.num(46), y: g.num(47) },
  paperUnits: g.int(72),
  rotation: g.int(73),
  plotType: g.int(74),
  windowMin: { x: g.num(48), y: g.num(49) },
  windowMax: { x: g.num(140), y: g.num(141) },
  viewName: g.text(6),
  realWorldUnits: g.num(142, 1),
  drawingUnits: g.num(143, 1),
  styleSheet: g.text(7),
  scaleType: g.int(75),
  scaleFactor: g.num(147, 1),
  imageOrigin: { x: g.num(148), y: g.num(149) },
  shadePlotMode: g.int(76),
  shadePlotRes: g.int(77),
  shadePlotDpi: g.int(78),
});

function dictionary(g: Groups) {
  // Without a prototype, an entry named "__proto__" is stored like any other name.
  const entries: Record<string, string> = Object.create(null);
  let name: string | null = null;
  // A name under 3 waits for the next handle under 350 or 360. A handle with no name waiting is
  // ignored, and when a name comes twice the later handle stays.
  for (let i = Math.max(0, g.find(100)); i < g.size; i++) {
    if (g.code(i) === 3) name = plain(g.value(i));
    else if (name !== null && (g.code(i) === 350 || g.code(i) === 360)) {
      entries[name] = handle(g.value(i));
      name = null;
    }
  }
  return { entries: { ...entries }, cloning: g.int(281), hardOwner: g.int(280) };
}
