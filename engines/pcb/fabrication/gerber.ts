/// Writes a board as Gerber X2 files, one for each layer, with the drill files and a job file that names them all.

import { anticlockwise, clockwise, turn, turned, type Point, type Polygon } from '../geometry/plane';
import type { Board } from '../board/board';
import { artwork, type ArtLayer, type Feature, type Flash } from './artwork';
import { writeDrill, type DrillFiles } from './drill';
import { fileBase, MAKER, millionths, NO_DATE } from './numbers';

export type FileSet = Record<string, string>;

export interface FileOptions {
  date?: string; // ISO, with the offset of its time zone
  revision?: string;
}

export interface LayerFile {
  name: string;
  fn: string; // the Gerber file function
  pol: string;
}

/// All files of a board; without a date the same for the same board.
export const writeGerber = (board: Board, options: FileOptions = {}): { files: FileSet } => writeLayers(board, options, []);

/// The same with layers that are not the board's own.
export function writeLayers(board: Board, options: FileOptions, more: readonly ArtLayer[]): { files: FileSet } {
  const base = fileBase(board.name);
  const files: FileSet = {};
  const written = [...artwork(board), ...more].map((layer): LayerFile => {
    const file = { name: `${base}-${layer.name.replaceAll('.', '_')}.gbr`, fn: functionOf(layer, board), pol: layer.kind === 'mask' ? 'Negative' : 'Positive' };
    files[file.name] = gerberText(board, layer.features, file, options);
    return file;
  });
  // Drill files are written before the job, which lists them by the names found here.
  const drill = writeDrill(board, options);
  for (const [name, text] of Object.entries(drill.files)) files[`${base}-${name}`] = text;
  files[`${base}-job.gbrjob`] = `${JSON.stringify(gerberJob(board, written, drill, options, base), null, 2)}\n`;
  return { files };
}

/**
 * Copper is numbered from L1 by its position in the board's layers, so their order decides the
 * number; the other kinds need only a face or a fixed name.
 */
export function functionOf({ kind, side, name }: Pick<ArtLayer, 'kind' | 'side' | 'name'>, { layers }: Board): string {
  const face = side === 'top' ? 'Top' : 'Bot';
  if (kind === 'copper') return `Copper,L${layers.indexOf(name) + 1},${side === 'inner' ? 'Inr' : face}`;
  return { mask: `Soldermask,${face}`, paste: `Paste,${face}`, legend: `Legend,${face}`, profile: 'Profile,NP', apart: name === 'Scores' ? 'Vcut' : `Other,${name}` }[kind];
}

/// One Gerber file.
export function gerberText(board: Board, features: readonly Feature[], { fn, pol }: Pick<LayerFile, 'fn' | 'pol'>, { date = NO_DATE, revision = 'A' }: FileOptions = {}): string {
  // The features are drawn first because that is what collects the apertures, yet in the text the
  // definitions have to stand before their first use.
  const body = new Body(fn);
  for (const feature of features) body.add(feature);
  return [
    `%TF.GenerationSoftware,${MAKER.vendor},${MAKER.application},${MAKER.version}*%`,
    `%TF.CreationDate,${date}*%`,
    `%TF.ProjectId,${field(board.name)},${uuidFor(board.name)},${field(revision)}*%`,
    '%TF.SameCoordinates,Original*%',
    `%TF.FileFunction,${fn}*%`,
    `%TF.FilePolarity,${pol}*%`,
    '%FSLAX46Y46*%',
    '%MOMM*%',
    'G75*',
    ...body.apertures(),
    '%LPD*%',
    'G01*',
    ...body.lines,
    'M02*',
    '',
  ].join('\n');
}

/// What is drawn, and the apertures that it takes.
class Body {
  readonly lines: string[] = [];
  private readonly numbers = new Map<string, number>(); // by function and template
  /**
   * Apertures are numbered from 10, so 0 matches none and the first use writes its D code.
   */
  private current = 0;
  private objects = ''; // the object attributes in force
  private regions = ''; // the aperture function in force for regions

  constructor(private readonly file: string) {}

  apertures(): string[] {
    return [...this.numbers].flatMap(([key, number]) => {
      // The key is taken apart again at the bar, so neither a function nor a template may contain
      // one.
      const [use, template] = key.split('|');
      return [`%TA.AperFunction,${use}*%`, `%ADD${number}${template}*%`, '%TD.AperFunction*%'];
    });
  }

  add(feature: Feature): void {
    const { net } = feature;
    const copper = this.file.startsWith('Copper');
    const names = feature.k === 'pad' && feature.ref ? [`%TO.P,${field(feature.ref)},${field(feature.num)}*%`, `%TO.C,${field(feature.ref)}*%`] : [];
    // The names go out before anything is drawn, since they apply to the objects that follow.
    // Layers other than copper carry none.
    this.attributes(copper ? [...names, ...(net ? [`%TO.N,${field(net)}*%`] : [])] : []);
    if (feature.k === 'pad') {
      const use = { pin: 'ComponentPad', surface: 'SMDPad,CuDef', via: 'ViaPad' }[feature.use];
      this.pad(feature.pad, feature.grow, copper ? use : 'Material');
    } else if (feature.k === 'line') {
      this.use(copper ? 'Conductor' : this.file.startsWith('Profile') ? 'Profile' : 'Material', `C,${size(feature.width)}`);
      // The first point moves without drawing and the others draw from the point before, so a line
      // of one point leaves no mark.
      feature.pts.forEach((p, i) => this.lines.push(`${place(p)}${i ? 'D01' : 'D02'}*`));
    } else {
      this.region(anticlockwise(feature.area.outer), 'Conductor');
      if (!feature.area.holes.length) return;
      // Clear polarity erases what the file has drawn there so far, so copper that lies in a hole
      // has to come after this area among the features. Dark polarity must be restored below, or
      // later objects would erase too.
      this.lines.push('%LPC*%');
      for (const hole of feature.area.holes) this.region(clockwise(hole), 'Conductor');
      this.lines.push('%LPD*%');
    }
  }

  /**
   * Writes the attributes only when they differ from those in force: a second track of the same
   * net adds nothing. A change first deletes the old ones, as a pad's reference would otherwise
   * stay on the next track.
   */
  private attributes(wanted: readonly string[]): void {
    const text = wanted.join('\n');
    if (text === this.objects) return;
    if (this.objects) this.lines.push('%TD*%');
    this.regions = ''; // deleted with the rest
    this.lines.push(...wanted);
    this.objects = text;
  }

  private use(use: string, template: string): void {
    const key = `${use}|${template}`;
    // The same function and template share one number. The first new key gets 10, the lowest that
    // Gerber allows, the next 11.
    const number = this.numbers.get(key) ?? 10 + this.numbers.size;
    this.numbers.set(key, number);
    if (number !== this.current) this.lines.push(`D${number}*`);
    this.current = number;
  }

  private pad({ x, y, w, h, rot, shape }: Flash, grow: number, use: string): void {
    // Brings the angle into 0 to 359, negative ones too: -90 gives 270, where width and height
    // change places.
    const whole = ((Math.round(rot) % 360) + 360) % 360;
    // How far the angle is from the nearest right angle, in degrees. At 15 that is 15, so the pad
    // is drawn; at 90 it is 0 and the pad is flashed.
    const upright = Math.abs(rot / 90 - Math.round(rot / 90)) * 90 <= 1e-9;
    const [across, up] = whole === 90 || whole === 270 ? [h, w] : [w, h];
    const sizes = `${size(across + 2 * grow)}X${size(up + 2 * grow)}`;
    if (shape === 'circle') this.use(use, `C,${size(w + 2 * grow)}`);
    else if (upright) this.use(use, `${shape === 'oval' ? 'O' : 'R'},${sizes}`);
    else {
      const [a, b] = [w / 2 + grow, h / 2 + grow];
      // Takes a point of the unturned pad, measured from its middle, to the board: turned first,
      // then moved.
      const corner = (px: number, py: number): Point => {
        const [dx, dy] = turned([px, py], turn(rot));
        return [x + dx, y + dy];
      };
      if (shape === 'oval') this.oval(corner, a, b, use);
      else this.region([corner(-a, -b), corner(a, -b), corner(a, b), corner(-a, b)], use);
      // The shape is already drawn as a region, so the flash below must not follow.
      return;
    }
    this.lines.push(`${place([x, y])}D03*`);
  }

  private region(points: Polygon, use: string): void {
    // Ends on the first point again, as a contour has to be closed; it needs at least one point.
    this.inRegion(use, [`${place(points[0])}D02*`, ...[...points.slice(1), points[0]].map((p) => `${place(p)}D01*`)]);
  }

  /// Two straight sides with a half circle at each end, around half sizes `a` and `b`.
  private oval(corner: (px: number, py: number) => Point, a: number, b: number, use: string): void {
    // A pad of 3 by 1.2 without growth has half sizes 1.5 and 0.6, hence ends of radius 0.6 whose
    // centres lie 0.9 from the middle.
    const [r, far] = [Math.min(a, b), Math.abs(a - b)];
    // A tall pad is treated as a wide one given a quarter turn. Swapping the two values instead
    // would mirror it and make the arcs bulge the wrong way.
    const at = (along: number, across: number) => (a >= b ? corner(along, across) : corner(-across, along));
    const half = (along: number, to: number) => {
      const [start, centre] = [at(along, -to), at(along, 0)];
      return `G03*\n${place(at(along, to))}I${millionths(centre[0]) - millionths(start[0])}J${millionths(centre[1]) - millionths(start[1])}D01*\nG01*`;
    };
    this.inRegion(use, [`${place(at(-far, -r))}D02*`, `${place(at(far, -r))}D01*`, half(far, r), `${place(at(-far, r))}D01*`, half(-far, -r)]);
  }

  private inRegion(use: string, lines: readonly string[]): void {
    // Regions have no aperture to carry their function, so it is set as an attribute of its own,
    // before G36 and only when it changes.
    if (this.regions !== use) this.lines.push(`%TA.AperFunction,${use}*%`);
    this.regions = use;
    this.lines.push('G36*', ...lines, 'G37*');
  }
}

/**
 * Whole millionths of a millimetre, to match the six decimals and the unit stated in the header.
 */
const place = ([x, y]: Point): string => `X${millionths(x)}Y${millionths(y)}`;
const size = (mm: number): string => (millionths(mm) / 1e6).toFixed(6);
/// Text in an attribute: its own signs are written by their code.
const field = (text: string): string => text.replace(/[\\%*,\p{Cc}]/gu, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);

export function gerberJob(board: Board, layers: readonly LayerFile[], drill: DrillFiles, { date, revision = 'A' }: FileOptions, base: string) {
  const [x0, y0, x1, y1] = board.extent();
  const holes = Object.keys(drill.files).map((name) => ({
    Path: `${base}-${name}`, FileFunction: name === 'PTH.drl' ? `Plated,1,${board.copper},PTH` : `NonPlated,1,${board.copper},NPTH`, FilePolarity: 'Positive',
  }));
  return {
    Header: { GenerationSoftware: { Vendor: MAKER.vendor, Application: MAKER.application, Version: MAKER.version }, CreationDate: date ?? NO_DATE },
    GeneralSpecs: {
      ProjectId: { Name: board.name, GUID: uuidFor(board.name), Revision: revision },
      Size: { X: Number((x1 - x0).toFixed(4)), Y: Number((y1 - y0).toFixed(4)) },
      LayerNumber: board.copper,
      BoardThickness: board.thickness,
    },
    FilesAttributes: [...layers.map(({ name, fn, pol }) => ({ Path: name, FileFunction: fn, FilePolarity: pol })), ...holes],
    MaterialStackup: board.layers.map((Name) => ({ Type: 'Copper', Name })),
  };
}

/// An identifier that a name always gets again. It identifies, it does not protect.
export function uuidFor(name: string): string {
  const s = [0, 1, 2, 3]
    .map((k) => {
      // The digit k changes both the start value and the text, so the four rounds give different
      // hashes of the same name.
      let hash = 0x811c9dc5 ^ k;
      for (const sign of `${name}${k}`) hash = Math.imul(hash ^ sign.charCodeAt(0), 0x01000193);
      // The shift makes the number unsigned, as a minus sign would spoil the digits, and the
      // padding keeps each part at eight, 32 in all.
      return (hash >>> 0).toString(16).padStart(8, '0');
    })
    .join('');
  // The digits at 12 and 16 are left out and replaced by 5 and a, the version and variant marks of
  // a UUID.
  return `${s.slice(0, 8)}-${s.slice(8, 12)}-5${s.slice(13, 16)}-a${s.slice(17, 20)}-${s.slice(20)}`;
}
