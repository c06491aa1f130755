/// A new IFC4 file: a project with a site, a building and its levels, in millimetres, ready to draw in.

import { formatReal, stepString } from '../ifc/step';
import { newGlobalId } from './global-id';
import type { SheetSpec } from './first-sheet';

export interface NewLevel {
  name: string;
  elevation: number; // mm
  height: number; // mm
}

/**
 * Only the name and the levels must be given. Passing `now` and `guid` as well makes the text
 * repeatable.
 */
export interface NewBuilding {
  name: string;
  siteName?: string;
  /**
   * The lowest comes first: the sheet takes the first entry without comparing elevations.
   */
  levels: NewLevel[];
  sheet?: SheetSpec | null; // shows the lowest level's plan
  fields?: Record<string, string>; // of its title block
  shownIn?: string; // the unit in which its lengths are read, also by others
  fileName?: string;
  now?: Date;
  guid?: () => string;
}

/// The set on the project that says in which unit its lengths are read. The file itself is in millimetres.
export const UNITS_PSET = 'Orvane_Units';

/**
 * Each elevation is a product, not a running sum, so rounding errors do not pile up: 3 levels of
 * 2800.25 stand at 0, 2800.25 and 5600.5.
 */
export function stackLevels(count: number, height: number, nameOf: (index: number) => string): NewLevel[] {
  return Array.from({ length: count }, (_, index) => ({ name: nameOf(index), elevation: index * height, height }));
}

/// The text key of what is wrong with some levels, or an empty text.
export function levelsProblem(levels: unknown): string {
  // The first problem found decides the key, and within a level the height is looked at before the
  // elevation.
  if (!Array.isArray(levels) || !levels.length || levels.length > 200) return 'new.err.levels';
  for (const { height, elevation } of levels as Partial<NewLevel>[]) {
    // `Number.isFinite` is false for missing values, texts and NaN, so the comparisons behind it
    // see real numbers only. Both limits are allowed: 10 mm and 10 km.
    if (!(Number.isFinite(height) && height! >= 10 && height! <= 1e7)) return 'new.err.height';
    // Up to 1 km above or below zero, limits included.
    if (!(Number.isFinite(elevation) && Math.abs(elevation!) <= 1e6)) return 'new.err.elevation';
  }
  return '';
}

/**
 * Builds the data lines from the bottom up, since a line can be referred to only once `add` has
 * given its number. The levels are taken as they are; `levelsProblem` is the check to run before.
 */
export function newBuilding({ name, siteName = 'Site', levels, sheet, fields = {}, shownIn, fileName = `${name}.ifc`, now = new Date(), guid = newGlobalId }: NewBuilding): string {
  const lines: string[] = [];
  // A line's number is its place in `lines`, counted from 1, so lines may only be appended.
  // Arguments are evaluated first: an `add` nested in another gets the lower number.
  const add = (type: string, ...values: string[]): string => {
    lines.push(`#${lines.length + 1}=${type}(${values.join(',')});`);
    return `#${lines.length}`;
  };
  // Six decimals cut off the noise of calculations: 0.1 + 0.2 is written as 0.3.
  const real = (value: number) => formatReal(Number(value.toFixed(6)));
  // The first three attributes of a rooted line: GlobalId, owner history, name. `history` is
  // declared further down, so calling this before that line would throw.
  const root = (title: string | null) => [stepString(guid()), history, stepString(title)];
  // The height counts from the placement `above`, not from the ground; `$` there makes the
  // placement absolute.
  const place = (above: string, height: number) =>
    add('IFCLOCALPLACEMENT', above, add('IFCAXIS2PLACEMENT3D', add('IFCCARTESIANPOINT', `(0.,0.,${real(height)})`), '$', '$'));
  // Makes a set with a single property and ties it to one line. The value goes in as it stands, so
  // callers encode it first, with `real` or `stepString`.
  const giveSet = (to: string, set: string, [property, type, value]: [string, string, string]) =>
    add('IFCRELDEFINESBYPROPERTIES', ...root(null), '$', `(${to})`, add('IFCPROPERTYSET', ...root(set), '$', `(${add('IFCPROPERTYSINGLEVALUE', stepString(property), '$', `${type}(${value})`, '$')})`));
  const aggregate = (whole: string, parts: string[]) => add('IFCRELAGGREGATES', ...root(null), '$', whole, `(${parts.join(',')})`);

  const person = add('IFCPERSON', '$', '$', "''", '$', '$', '$', '$', '$');
  const organisation = add('IFCORGANIZATION', '$', "'Halvyn'", '$', '$', '$');
  const application = add('IFCAPPLICATION', organisation, "'1'", "'Halvyn'", "'Halvyn'");
  // IFC time stamps are whole seconds since 1970, while `getTime` gives milliseconds.
  const seconds = Math.floor(now.getTime() / 1000);
  const history = add('IFCOWNERHISTORY', add('IFCPERSONANDORGANIZATION', person, organisation, '$'), application, '$', '.ADDED.', String(seconds), '$', '$', String(seconds));

  // Only lengths are in millimetres: areas and volumes are in square and cubic metres, so they are
  // not the plain products of lengths.
  const units = [
    add('IFCSIUNIT', '*', '.LENGTHUNIT.', '.MILLI.', '.METRE.'),
    add('IFCSIUNIT', '*', '.AREAUNIT.', '$', '.SQUARE_METRE.'),
    add('IFCSIUNIT', '*', '.VOLUMEUNIT.', '$', '.CUBIC_METRE.'),
    // a degree is no round number of radians, and reals here have six decimals
    add('IFCSIUNIT', '*', '.PLANEANGLEUNIT.', '$', '.RADIAN.'),
  ];
  const origin = add('IFCAXIS2PLACEMENT3D', add('IFCCARTESIANPOINT', '(0.,0.,0.)'), '$', '$');
  const context = add('IFCGEOMETRICREPRESENTATIONCONTEXT', '$', "'Model'", '3', '1.E-05', origin, '$');
  // The four `*` stand for attributes that a subcontext derives from its parent context.
  for (const [identifier, view] of [['Body', 'MODEL_VIEW'], ['Axis', 'GRAPH_VIEW'], ['FootPrint', 'MODEL_VIEW']]) {
    add('IFCGEOMETRICREPRESENTATIONSUBCONTEXT', `'${identifier}'`, "'Model'", '*', '*', '*', '*', context, '$', `.${view}.`, '$');
  }
  const project = add('IFCPROJECT', ...root(name), '$', '$', '$', '$', `(${context})`, add('IFCUNITASSIGNMENT', `(${units.join(',')})`));
  const sitePlace = place('$', 0);
  const site = add('IFCSITE', ...root(siteName), '$', '$', sitePlace, '$', '$', '.ELEMENT.', '$', '$', '$', '$', '$');
  const buildingPlace = place(sitePlace, 0);
  const building = add('IFCBUILDING', ...root(name), '$', '$', buildingPlace, '$', '$', '.ELEMENT.', '$', '$', '$');
  // Made before the storeys, so that the sheet below can name the first level by its GlobalId.
  const guids = levels.map(guid);
  const storeys = levels.map((level, at) => {
    // `slice(1)` drops the GlobalId that `root` makes, in favour of the one already chosen; `guid`
    // is still called for it. The elevation stands both in the placement and in the attribute, and
    // the two must agree.
    const storey = add('IFCBUILDINGSTOREY', stepString(guids[at]), ...root(level.name).slice(1), '$', '$', place(buildingPlace, level.elevation), '$', '$', '.ELEMENT.', real(level.elevation));
    giveSet(storey, 'Orvane_Level', ['Height', 'IFCPOSITIVELENGTHMEASURE', real(level.height)]);
    return storey;
  });
  if (sheet) {
    const { number, title, paper, x, y, ratio } = sheet;
    const row = { number, title, paper, titleBlock: 'strip', fields, views: [{ kind: 'plan', ref: guids[0], x, y, ratio }] };
    // JSON first, then STEP: the outer encoding takes care of apostrophes and other characters
    // that a STEP string cannot hold as they are.
    giveSet(project, 'Orvane_Sheets', ['sheet-1', 'IFCTEXT', stepString(JSON.stringify(row))]);
  }
  if (shownIn) giveSet(project, UNITS_PSET, ['Length', 'IFCLABEL', stepString(shownIn)]);
  // These relations form the tree from project to site to building to storeys; the placements
  // alone do not say what belongs to what.
  aggregate(project, [site]);
  aggregate(site, [building]);
  aggregate(building, storeys);

  // The first 19 characters end with the seconds, without the fraction and the Z; the time is
  // still UTC.
  const stamp = now.toISOString().slice(0, 19);
  return [
    'ISO-10303-21;',
    'HEADER;',
    "FILE_DESCRIPTION(('ViewDefinition [DesignTransferView]'),'2;1');",
    `FILE_NAME(${stepString(fileName)},'${stamp}',(''),(''),'Halvyn','Halvyn','');`,
    "FILE_SCHEMA(('IFC4'));",
    'ENDSEC;',
    'DATA;',
    ...lines,
    'ENDSEC;',
    'END-ISO-10303-21;',
    '',
  ].join('\n');
}
