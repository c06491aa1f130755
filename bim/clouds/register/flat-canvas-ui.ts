/// Paints scans flat, as if they were glass: where many points lie behind one another, such as along a wall seen from
/// above, the picture is dense, and a room shows as its plan. Painting happens at most once a frame.

import { colourSpace } from '../../../shell/look/space';
import { type Camera, fit, type Size, toScreen, type ViewName, VIEWS, zoom } from './flat-view';

export interface ShownScan {
  points: Float64Array; // three numbers each, relative to the session's origin, in place
  colour: number; // of the palette
  quiet: boolean; // only hinted at, while another one is picked from
}

export interface Mark {
  at: ArrayLike<number>;
  label: string;
  to?: ArrayLike<number> | null; // where the marked point belongs
  strong?: boolean;
}

const PALETTE = 8;
const QUIET = 0.25; // of its colour
const DENSEST = 255; // points on a pixel; more make no difference

export class FlatCanvas {
  view: ViewName = 'top';
  camera: Camera = { cx: 0, cy: 0, s: 1 };
  scans: ShownScan[] = [];
  marks: Mark[] = [];
  moved = false; // the person has chosen what is shown
  private frame = 0;
  private image: ImageData | null = null;
  private counts = new Uint16Array(0); // points of one scan on each pixel
  private colours: number[][] = [];
  private ground = [0, 0, 0];

  constructor(readonly canvas: HTMLCanvasElement) {}

  get size(): Size {
    return { width: Math.max(1, this.canvas.clientWidth), height: Math.max(1, this.canvas.clientHeight) };
  }

  /// Reads the colours again. The canvas must be on the page.
  theme(): void {
    const style = getComputedStyle(this.canvas);
    this.colours = Array.from({ length: PALETTE }, (_, k) => numbersOf(style.getPropertyValue(`--scan-${k}`)));
    this.ground = numbersOf(style.getPropertyValue('--stage'));
    this.render();
  }

  colourOf(index: number): string {
    return `var(--scan-${index % PALETTE})`;
  }

  fit(): void {
    this.camera = fit(this.scans.map(({ points }) => points), this.view, this.size);
    this.moved = false;
    this.render();
  }

  panBy(dx: number, dy: number): void {
    const { cx, cy, s } = this.camera;
    this.camera = { cx: cx - dx / s, cy: cy + dy / s, s };
    this.moved = true;
    this.render();
  }

  zoomAt(factor: number, x: number, y: number): void {
    this.camera = zoom(this.camera, factor, x, y, this.size);
    this.moved = true;
    this.render();
  }

  render(): void {
    if (this.frame) return;
    this.frame = requestAnimationFrame(() => {
      this.frame = 0;
      this.paint();
    });
  }

  private paint(): void {
    const { canvas, size } = this;
    const ratio = devicePixelRatio || 1;
    const width = Math.round(size.width * ratio);
    const height = Math.round(size.height * ratio);
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    const ctx = canvas.getContext('2d', { alpha: false });
    if (!ctx) return;
    if (this.image?.width !== width || this.image.height !== height) {
      this.image = ctx.createImageData(width, height);
      this.counts = new Uint16Array(width * height);
    }
    const pixels = new Uint32Array(this.image.data.buffer);
    const [red, green, blue] = this.ground;
    pixels.fill(0xff000000 | (blue << 16) | (green << 8) | red);
    for (const scan of this.scans) {
      this.count(scan.points, width, height, ratio);
      this.mix(pixels, this.colours[scan.colour % PALETTE] ?? this.ground, scan.quiet ? QUIET : 1);
    }
    ctx.putImageData(this.image, 0, 0);
    ctx.setTransform(ratio, 0, 0, ratio, 0, 0);
    this.paintMarks(ctx);
  }

  /// Counts a scan's points on each pixel.
  private count(points: Float64Array, width: number, height: number, ratio: number): void {
    const { counts } = this;
    const { across, up } = VIEWS[this.view];
    const scale = this.camera.s * ratio;
    const left = width / 2 - this.camera.cx * scale;
    const top = height / 2 + this.camera.cy * scale;
    // dots grow while zooming in, so that surfaces don't fall apart
    const dot = Math.round(Math.min(3, Math.max(1, scale / 90)) * (ratio > 1.4 ? 1.5 : 1));
    counts.fill(0);
    for (let at = 0; at < points.length; at += 3) {
      const x = Math.round(left + points[at + across] * scale);
      const y = Math.round(top - points[at + up] * scale);
      if (x < 0 || y < 0 || x + dot > width || y + dot > height) continue;
      const corner = y * width + x;
      if (dot === 1) counts[corner]++;
      else for (let row = 0; row < dot; row++) for (let column = 0; column < dot; column++) counts[corner + row * width + column]++;
    }
  }

  /// Lays the counted scan over the picture: the denser, the more of its colour. A pixel of the usual density shows
  /// a third of it.
  private mix(pixels: Uint32Array, [red, green, blue]: number[], most: number): void {
    const { counts } = this;
    const usual = usualCount(counts);
    const parts = Float32Array.from({ length: DENSEST + 1 }, (_, count) => (most * count) / (count + usual * 1.6));
    for (let n = 0; n < counts.length; n++) {
      const count = counts[n];
      if (!count) continue;
      const part = parts[count < DENSEST ? count : DENSEST];
      const under = pixels[n];
      const r = under & 255;
      const g = (under >> 8) & 255;
      const b = (under >> 16) & 255;
      pixels[n] = 0xff000000 | ((b + (blue - b) * part) << 16) | ((g + (green - g) * part) << 8) | (r + (red - r) * part);
    }
  }

  private paintMarks(ctx: CanvasRenderingContext2D): void {
    const { view, camera, size } = this;
    const style = getComputedStyle(this.canvas);
    const [accent, on, ink] = ['--accent', '--on-accent', '--ink'].map((name) => style.getPropertyValue(name));
    const { across, up } = VIEWS[view];
    const place = (point: ArrayLike<number>) => toScreen(point[across], point[up], camera, size);
    ctx.font = `600 11px ${style.fontFamily}`;
    ctx.textAlign = 'center';
    ctx.textBaseline = 'middle';
    for (const { at, label, to, strong } of this.marks) {
      const [x, y] = place(at);
      ctx.strokeStyle = ctx.fillStyle = strong ? accent : ink;
      ctx.lineWidth = 1.5;
      if (to) {
        const [tx, ty] = place(to);
        ctx.beginPath();
        ctx.moveTo(x, y);
        ctx.lineTo(tx, ty);
        ctx.moveTo(tx + 4, ty);
        ctx.arc(tx, ty, 4, 0, 7);
        ctx.stroke();
      }
      ctx.beginPath();
      ctx.moveTo(x, y - 5);
      ctx.lineTo(x, y + 5);
      ctx.moveTo(x - 5, y);
      ctx.lineTo(x + 5, y);
      ctx.stroke();
      ctx.beginPath();
      ctx.arc(x + 12, y - 12, 8, 0, 7);
      ctx.fill();
      ctx.fillStyle = strong ? on : style.getPropertyValue('--stage');
      ctx.fillText(label, x + 12, y - 11.5);
    }
  }
}

/// The middle density where there are points, by its logarithm: the crowd round a scanner must not outshine the walls.
function usualCount(counts: Uint16Array): number {
  const often = new Uint32Array(DENSEST + 1);
  for (let n = 0; n < counts.length; n++) often[counts[n] < DENSEST ? counts[n] : DENSEST]++;
  let total = 0;
  let taken = 0;
  for (let count = 1; count <= DENSEST; count++) {
    total += often[count] * Math.log(count);
    taken += often[count];
  }
  return taken ? Math.exp(total / taken) : 1;
}

let probe: CanvasRenderingContext2D | null = null;

/// Red, green and blue of any colour that a style sheet can name.
function numbersOf(colour: string): number[] {
  probe ??= document.createElement('canvas').getContext('2d', { willReadFrequently: true })!;
  probe.fillStyle = colourSpace() === 'model' ? 'white' : 'black'; // when the colour isn't one
  probe.fillStyle = colour.trim();
  probe.fillRect(0, 0, 1, 1);
  return [...probe.getImageData(0, 0, 1, 1).data].slice(0, 3);
}
