/// The menu of somebody who wears a headset: a small panel in the room with buttons and a line that says what to do.

import { CanvasTexture, Mesh, MeshBasicMaterial, PlaneGeometry, SRGBColorSpace, Vector3 } from 'three';
import type { ThemeColors } from '../theme';

export interface MenuButton {
  name: string;
  text: string;
  active: boolean;
}

const SIZE = [0.24, 0.16]; // m
const PIXELS = [768, 512];
const COLUMNS = 3;
const CELL = [240, 120]; // px
const GAP = 12; // px
const STATUS = { top: 452, line: 34, wide: 720 }; // px, to the middle of the first line

export class XrMenu {
  readonly panel: Mesh<PlaneGeometry, MeshBasicMaterial>;
  private readonly canvas = document.createElement('canvas');
  private readonly picture = new CanvasTexture(this.canvas);
  private buttons: readonly MenuButton[] = [];
  private drawn = '';

  constructor(private readonly colors: ThemeColors) {
    [this.canvas.width, this.canvas.height] = PIXELS;
    this.picture.colorSpace = SRGBColorSpace;
    // a wall must not hide the way out
    const material = new MeshBasicMaterial({ map: this.picture, depthTest: false, depthWrite: false, transparent: true });
    this.panel = new Mesh(new PlaneGeometry(SIZE[0], SIZE[1]), material);
    this.panel.renderOrder = 100;
  }

  show(buttons: readonly MenuButton[], hovered: string | null, status: string): void {
    const wanted = JSON.stringify([buttons, hovered, status]);
    if (wanted === this.drawn) return;
    this.drawn = wanted;
    this.buttons = buttons;
    const ink = this.canvas.getContext('2d')!;
    const [bg, front, pick] = [this.colors.bg, this.colors.ink, this.colors.pick].map((color) => `#${color.getHexString()}`);
    ink.fillStyle = bg;
    ink.fillRect(0, 0, PIXELS[0], PIXELS[1]);
    ink.strokeStyle = front;
    ink.lineWidth = 4;
    ink.strokeRect(0, 0, PIXELS[0], PIXELS[1]);
    ink.textAlign = 'center';
    ink.textBaseline = 'middle';
    buttons.forEach(({ name, text, active }, at) => {
      const [x, y] = cornerOf(at);
      ink.beginPath();
      ink.roundRect(x, y, CELL[0], CELL[1], 12);
      ink.fillStyle = active ? pick : front;
      ink.globalAlpha = active ? 1 : name === hovered ? 0.25 : 0.08;
      ink.fill();
      ink.globalAlpha = 1;
      ink.fillStyle = active ? bg : front;
      ink.font = '500 34px Inter, sans-serif';
      ink.fillText(text, x + CELL[0] / 2, y + CELL[1] / 2, CELL[0] - 2 * GAP);
    });
    ink.fillStyle = front;
    ink.font = '28px Inter, sans-serif';
    wrapped(status, (line) => ink.measureText(line).width <= STATUS.wide).forEach((line, at) => ink.fillText(line, PIXELS[0] / 2, STATUS.top + at * STATUS.line));
    this.picture.needsUpdate = true;
  }

  /// The button at a point of the panel, from 0 to 1 rightwards and upwards.
  at(u: number, v: number): string | null {
    const [px, py] = [u * PIXELS[0], (1 - v) * PIXELS[1]];
    const found = this.buttons.find((_, at) => {
      const [x, y] = cornerOf(at);
      return px >= x && px <= x + CELL[0] && py >= y && py <= y + CELL[1];
    });
    return found?.name ?? null;
  }

  /// The middle of a button in the space of the panel, in metres.
  middleOf(name: string): Vector3 | null {
    const at = this.buttons.findIndex((button) => button.name === name);
    if (at < 0) return null;
    const [x, y] = cornerOf(at);
    return new Vector3(((x + CELL[0] / 2) / PIXELS[0] - 0.5) * SIZE[0], (0.5 - (y + CELL[1] / 2) / PIXELS[1]) * SIZE[1], 0);
  }

  dispose(): void {
    this.panel.removeFromParent();
    this.panel.geometry.dispose();
    this.panel.material.dispose();
    this.picture.dispose();
  }
}

function cornerOf(at: number): [x: number, y: number] {
  return [GAP + (at % COLUMNS) * (CELL[0] + GAP), GAP + Math.floor(at / COLUMNS) * (CELL[1] + GAP)];
}

/// Breaks a text between words; a word too long for any line has one of its own.
function wrapped(text: string, fits: (line: string) => boolean): string[] {
  const lines: string[] = [];
  for (const word of text.split(' ')) {
    const longer = lines.length ? `${lines.at(-1)} ${word}` : word;
    if (lines.length && fits(longer)) lines[lines.length - 1] = longer;
    else lines.push(word);
  }
  return lines;
}
