/// The classes that written objects belong to, as each drawing lists them.

import type { ClassRecord } from '../model';
import { TYPE_NAMES } from '../records/types';
import type { WrittenClass } from './header';

const DBX = 'ObjectDBX Classes';

/// "DXF name, class name, application, proxy flags" of the classes that the model decodes; entities first.
const KNOWN: readonly (readonly [dxf: string, cpp: string, app: string, proxy: number, entity?: 'entity'])[] = [
  ['MULTILEADER', 'AcDbMLeader', 'ACDB_MLEADER_CLASS', 1025, 'entity'],
  ['ACAD_TABLE', 'AcDbTable', DBX, 1025, 'entity'],
  ['IMAGE', 'AcDbRasterImage', 'ISM', 2175, 'entity'],
  ['WIPEOUT', 'AcDbWipeout', 'WipeOut', 2175, 'entity'],
  ['PDFUNDERLAY', 'AcDbPdfReference', DBX, 4095, 'entity'],
  ['ARC_DIMENSION', 'AcDbArcDimension', 'ACDB_ARCDIMENSION', 1025, 'entity'],
  ['LIGHT', 'AcDbLight', 'SCENEOE', 1153, 'entity'],
  ['SURFACE', 'AcDbSurface', DBX, 4095, 'entity'],
  ['PLANESURFACE', 'AcDbPlaneSurface', DBX, 4095, 'entity'],
  ['EXTRUDEDSURFACE', 'AcDbExtrudedSurface', DBX, 4093, 'entity'],
  ['LOFTEDSURFACE', 'AcDbLoftedSurface', DBX, 4093, 'entity'],
  ['REVOLVEDSURFACE', 'AcDbRevolvedSurface', DBX, 4093, 'entity'],
  ['SWEPTSURFACE', 'AcDbSweptSurface', DBX, 4093, 'entity'],
  ['NURBSURFACE', 'AcDbNurbSurface', DBX, 0, 'entity'],
  ['ACDBDICTIONARYWDFLT', 'AcDbDictionaryWithDefault', DBX, 0],
  ['ACDBPLACEHOLDER', 'AcDbPlaceHolder', DBX, 0],
  ['LAYOUT', 'AcDbLayout', DBX, 0],
  ['IMAGEDEF', 'AcDbRasterImageDef', 'ISM', 0],
  ['PDFDEFINITION', 'AcDbPdfDefinition', DBX, 1153],
  ['PLOTSETTINGS', 'AcDbPlotSettings', DBX, 0],
  ['SPATIAL_FILTER', 'AcDbSpatialFilter', DBX, 0],
  ['SORTENTSTABLE', 'AcDbSortentsTable', DBX, 0],
  ['GEODATA', 'AcDbGeoData', DBX, 4095],
  ['MLEADERSTYLE', 'AcDbMLeaderStyle', 'ACDB_MLEADERSTYLE_CLASS', 4095],
  ['TABLESTYLE', 'AcDbTableStyle', DBX, 4095],
  ['CELLSTYLEMAP', 'AcDbCellStyleMap', DBX, 1152],
  ['TABLECONTENT', 'AcDbTableContent', DBX, 1152],
  ['TABLEGEOMETRY', 'AcDbTableGeometry', DBX, 1152],
  ['FIELD', 'AcDbField', DBX, 1152],
];

/// Class names that differ from the type's name in the model.
const DXF_NAMES: Readonly<Record<string, string>> = { DICTIONARYWDFLT: 'ACDBDICTIONARYWDFLT' };

const FIXED = new Map(Object.entries(TYPE_NAMES).map(([number, name]) => [name, Number(number)]));

export class Classes {
  readonly list: WrittenClass[] = [];
  private readonly byName = new Map<string, WrittenClass>();

  constructor(
    private readonly ver: number,
    private readonly source: readonly ClassRecord[],
  ) {}

  /// The type number of one more object, or 0 for a type that no class is known for.
  classNum(type: string): number {
    const name = DXF_NAMES[type] ?? type;
    // R2000 has layouts as a class still
    const fixed = name === 'LAYOUT' && this.ver < 18 ? undefined : FIXED.get(name);
    if (fixed !== undefined && !['LAYOUT', 'ACDBPLACEHOLDER'].includes(name)) return fixed;
    const entry = this.entry(name);
    if (!entry) return fixed ?? 0;
    entry.count++;
    return fixed ?? entry.num;
  }

  /// Whether records of a type can be told apart by a class.
  knows(type = ''): boolean {
    const key = type.toUpperCase();
    return FIXED.has(type) || this.source.some(({ dxf }) => dxf.toUpperCase() === key) || KNOWN.some(([dxf]) => dxf === key);
  }

  /// The number that a class of the source file has in the written one.
  renumbered(source: number): number {
    const found = this.source.find(({ num }) => num === source);
    return (found && this.entry(found.dxf)?.num) ?? 0;
  }

  private entry(name: string): WrittenClass | undefined {
    const key = name.toUpperCase();
    let entry = this.byName.get(key);
    if (entry) return entry;
    const own = this.source.find(({ dxf }) => dxf.toUpperCase() === key);
    const known = KNOWN.find(([dxf]) => dxf === key);
    if (!own && !known) return undefined;
    const [dxf, cpp, app, proxy, entity] = known ?? [own!.dxf, own!.cpp, own!.app, own!.proxy, own!.entity ? 'entity' : undefined];
    entry = own ? { ...own, num: 0, count: 0 } : { num: 0, dxf, cpp, app, proxy, entity: entity === 'entity', count: 0 };
    entry.num = 500 + this.list.length;
    this.list.push(entry);
    this.byName.set(key, entry);
    return entry;
  }
}
