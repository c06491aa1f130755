/// Rolled and hollow steel sections by name, with their sizes in mm. European sizes are those of the product
/// standards; American ones are given there in inches, with the design thickness of tubes and pipes.

export type SteelKind = 'I' | 'C' | 'L' | 'RHS' | 'CHS';

/**
 * Sizes are in millimetres and mass in kilograms per metre for every section, also for those whose
 * table is in inches. Tubes and angles carry the same thickness in `tw` and `tf`, and round tubes
 * have `h` equal to `b` and no fillet.
 */
export interface SteelSection {
  name: string;
  kind: SteelKind;
  family: string;
  h: number; // depth, or the diameter of a round tube
  b: number; // width
  tw: number; // web, or the wall of a tube or angle
  tf: number; // flange
  r: number; // root fillet, or outer corner of a tube
  massPub: number; // kg/m as published
}

/**
 * Exact by definition, so converted sizes carry no error beyond floating point.
 */
const INCH = 25.4;
const POUND_FOOT = 1.48816; // kg/m

/// Name, depth, width, web, flange, fillet, mass.
const TABLES: [family: string, kind: SteelKind, unit: 'mm' | 'in', rows: string][] = [
  ['IPE', 'I', 'mm', `IPE80 80 46 3.8 5.2 5 6; IPE100 100 55 4.1 5.7 7 8.1; IPE120 120 64 4.4 6.3 7 10.4; IPE140 140 73 4.7 6.9 7 12.9;
    IPE160 160 82 5 7.4 9 15.8; IPE180 180 91 5.3 8 9 18.8; IPE200 200 100 5.6 8.5 12 22.4; IPE220 220 110 5.9 9.2 12 26.2;
    IPE240 240 120 6.2 9.8 15 30.7; IPE270 270 135 6.6 10.2 15 36.1; IPE300 300 150 7.1 10.7 15 42.2; IPE330 330 160 7.5 11.5 18 49.1;
    IPE360 360 170 8 12.7 18 57.1; IPE400 400 180 8.6 13.5 21 66.3; IPE450 450 190 9.4 14.6 21 77.6; IPE500 500 200 10.2 16 21 90.7;
    IPE550 550 210 11.1 17.2 24 106; IPE600 600 220 12 19 24 122`],
  ['HEA', 'I', 'mm', `HEA100 96 100 5 8 12 16.7; HEA120 114 120 5 8 12 19.9; HEA140 133 140 5.5 8.5 12 24.7; HEA160 152 160 6 9 15 30.4;
    HEA180 171 180 6 9.5 15 35.5; HEA200 190 200 6.5 10 18 42.3; HEA220 210 220 7 11 18 50.5; HEA240 230 240 7.5 12 21 60.3;
    HEA260 250 260 7.5 12.5 24 68.2; HEA280 270 280 8 13 24 76.4; HEA300 290 300 8.5 14 27 88.3`],
  ['HEB', 'I', 'mm', `HEB100 100 100 6 10 12 20.4; HEB120 120 120 6.5 11 12 26.7; HEB140 140 140 7 12 12 33.7; HEB160 160 160 8 13 15 42.6;
    HEB180 180 180 8.5 14 15 51.2; HEB200 200 200 9 15 18 61.3; HEB220 220 220 9.5 16 18 71.5; HEB240 240 240 10 17 21 83.2;
    HEB260 260 260 10 17.5 24 93; HEB280 280 280 10.5 18 24 103; HEB300 300 300 11 19 27 117`],
  ['SHS', 'RHS', 'mm', `SHS60x4 60 60 4 4 6 6.97; SHS80x5 80 80 5 5 7.5 11.6; SHS100x5 100 100 5 5 7.5 14.7; SHS120x5 120 120 5 5 7.5 17.8;
    SHS150x6.3 150 150 6.3 6.3 9.45 28.1; SHS200x8 200 200 8 8 12 47.7`],
  ['CHS', 'CHS', 'mm', 'CHS48.3x4 48.3 48.3 4 4 0 4.37; CHS60.3x4 60.3 60.3 4 4 0 5.55; CHS88.9x5 88.9 88.9 5 5 0 10.3; CHS114.3x5 114.3 114.3 5 5 0 13.5; CHS139.7x5 139.7 139.7 5 5 0 16.6; CHS168.3x6.3 168.3 168.3 6.3 6.3 0 25.2'],
  ['W', 'I', 'in', `W6x15 5.99 5.99 .23 .26 .25 15; W8x10 7.89 3.94 .17 .205 .3 10; W8x18 8.14 5.25 .23 .33 .3 18; W8x31 8 8 .285 .435 .394 31;
    W10x33 9.73 7.96 .29 .435 .5 33; W10x49 9.98 10 .34 .56 .5 49; W12x26 12.2 6.49 .23 .38 .3 26; W12x50 12.2 8.08 .37 .64 .5 50;
    W14x30 13.8 6.73 .27 .385 .4 30; W14x90 14 14.5 .44 .71 .6 90; W16x31 15.9 5.53 .275 .44 .402 31; W18x35 17.7 6 .3 .425 .402 35;
    W21x44 20.7 6.5 .35 .45 .5 44; W24x55 23.6 7.01 .395 .505 .5 55`],
  ['C', 'C', 'in', 'C6x8.2 6 1.92 .2 .343 .3 8.2; C8x11.5 8 2.26 .22 .39 .32 11.5; C10x15.3 10 2.6 .24 .436 .34 15.3; C12x20.7 12 2.94 .282 .501 .38 20.7'],
  ['L', 'L', 'in', 'L2x2x1/4 2 2 .25 .25 .28 3.19; L3x3x1/4 3 3 .25 .25 .3125 4.9; L4x4x3/8 4 4 .375 .375 .375 9.8'],
  ['HSS', 'RHS', 'in', `HSS3x3x1/4 3 3 .233 .233 .35 8.81; HSS4x4x1/4 4 4 .233 .233 .35 12.21; HSS6x4x1/4 6 4 .233 .233 .35 15.62;
    HSS6x6x1/4 6 6 .233 .233 .35 19.02; HSS8x8x3/8 8 8 .349 .349 .5235 37.69`],
  ['Pipe', 'CHS', 'in', 'Pipe1-1/2STD 1.9 1.9 .135 .135 0 2.72; Pipe2STD 2.375 2.375 .143 .143 0 3.66; Pipe3STD 3.5 3.5 .201 .201 0 7.58; Pipe4STD 4.5 4.5 .221 .221 0 10.8'],
];

/**
 * Filled once when the module loads and only read afterwards. A map keeps the order of insertion,
 * so names come out in the order of the tables.
 */
const sections = new Map<string, SteelSection>();
for (const [family, kind, unit, rows] of TABLES) {
  // Sizes and mass need separate factors. W6x15 is 5.99 in deep and weighs 15 lb/ft, which gives
  // 152.146 mm and about 22.32 kg/m. Metric tables are multiplied by 1.
  const [length, mass] = unit === 'in' ? [INCH, POUND_FOOT] : [1, 1];
  // Semicolons stand between rows and not after the last one: an empty piece at the end would
  // become a section without a name or sizes.
  for (const row of rows.split(';')) {
    // Trimming removes the line breaks inside the tables. Fields are parted by blanks, so a name
    // must not contain one, as in `Pipe1-1/2STD`.
    const [name, ...numbers] = row.trim().split(/\s+/);
    // The order of the numbers is the only thing that tells them apart. IPE300 reads as 300 deep,
    // 150 wide, web 7.1, flange 10.7, fillet 15 and 42.2 kg/m. A number left out would shift the
    // rest and make the mass NaN.
    const [h, b, tw, tf, r, massPub] = numbers.map(Number);
    // The name alone is the key, over all families, so a name used twice would keep only the later
    // section.
    sections.set(name, { name, kind, family, h: h * length, b: b * length, tw: tw * length, tf: tf * length, r: r * length, massPub: massPub * mass });
  }
}

/**
 * The name must match exactly, capitals included. An unknown one gives null, which callers have to
 * handle.
 */
export const findSection = (name: string): SteelSection | null => sections.get(name) ?? null;
export const sectionFamilies = (): string[] => TABLES.map(([family]) => family);
/**
 * Goes by family and not by kind: `SHS` and `HSS` are both of kind RHS but are listed apart. An
 * unknown family gives an empty list.
 */
export const sectionNames = (family: string): string[] => [...sections.values()].filter((each) => each.family === family).map(({ name }) => name);
