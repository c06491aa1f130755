/// What somebody with a headset leaves in the model: what they measured, and a pin for each issue. Marks keep their size in the room,
/// however small the model is shown.

import { BufferGeometry, CanvasTexture, Group, Line, LineBasicMaterial, Mesh, MeshBasicMaterial, SphereGeometry, Sprite, SpriteMaterial, SRGBColorSpace, Vector3 } from 'three';
import type { ThemeColors } from '../theme';

const DOT = 0.012; // m
const LABEL = { height: 0.06, above: 0.05 }; // m
const PIN = { ball: 0.04, stem: 0.16 }; // m
const LETTERS = { height: 96, size: 56, margin: 32 }; // px

export class XrMarks {
  readonly group = new Group();
  private readonly measures = new Group();
  private readonly pins = new Group();
  private readonly dots = new SphereGeometry(DOT, 12, 8);
  private readonly paint: MeshBasicMaterial;
  private readonly line: LineBasicMaterial;
  private first: Vector3 | null = null;

  constructor(private readonly colors: ThemeColors) {
    const over = { color: colors.pick, depthTest: false, depthWrite: false, transparent: true };
    this.paint = new MeshBasicMaterial(over);
    this.line = new LineBasicMaterial(over);
    this.group.add(this.measures, this.pins);
  }

  /// A ball on a stem, with a tag over it.
  pin(point: Vector3, tag: string): void {
    const stem = new Line(new BufferGeometry().setFromPoints([new Vector3(), new Vector3(0, PIN.stem, 0)]), this.line);
    const ball = new Mesh(this.dots, this.paint);
    ball.scale.setScalar(PIN.ball / DOT);
    ball.position.y = PIN.stem;
    const sprite = label(tag, this.colors);
    sprite.position.y = PIN.stem + PIN.ball + LABEL.above;
    for (const each of [stem, ball]) each.renderOrder = 98;
    const pin = new Group().add(stem, ball, sprite);
    pin.position.copy(point);
    this.pins.add(pin);
  }

  /// Takes one end of a measure. Gives the text of its length with the second one.
  measure(point: Vector3, format: (metres: number) => string): string | null {
    const dot = new Mesh(this.dots, this.paint);
    dot.position.copy(point);
    dot.renderOrder = 98;
    this.measures.add(dot);
    const { first } = this;
    this.first = first ? null : point.clone();
    if (!first) return null;
    const line = new Line(new BufferGeometry().setFromPoints([first, point]), this.line);
    line.renderOrder = 98;
    const text = format(first.distanceTo(point));
    const place = new Group();
    place.position.copy(first).lerp(point, 0.5);
    const sprite = label(text, this.colors);
    sprite.position.y = LABEL.above;
    place.add(sprite);
    this.measures.add(line, place);
    return text;
  }

  /// `scale` is the model's in the room.
  keepSize(scale: number): void {
    for (const each of [...this.measures.children, ...this.pins.children]) {
      if (!(each instanceof Line)) each.scale.setScalar(1 / scale);
      // a sprite takes its size from the scene but spreads it in the room
      for (const part of each.children) if (part instanceof Sprite) part.scale.copy(part.userData.size as Vector3).multiplyScalar(scale);
    }
  }

  /// Takes the measures away; pins stay.
  clear(): void {
    this.first = null;
    this.empty(this.measures);
  }

  private empty(group: Group): void {
    group.traverse((each) => {
      if (each instanceof Line) each.geometry.dispose();
      if (!(each instanceof Sprite)) return;
      each.material.map?.dispose();
      each.material.dispose();
    });
    group.clear();
  }

  dispose(): void {
    this.clear();
    this.empty(this.pins);
    this.group.removeFromParent();
    for (const each of [this.dots, this.paint, this.line]) each.dispose();
  }
}

/// A text that faces whoever looks at it, over the model.
export function label(text: string, colors: Pick<ThemeColors, 'bg' | 'ink'>): Sprite {
  const canvas = document.createElement('canvas');
  const ink = canvas.getContext('2d')!;
  const font = `500 ${LETTERS.size}px Inter, sans-serif`;
  ink.font = font;
  canvas.width = Math.ceil(ink.measureText(text).width) + 2 * LETTERS.margin;
  canvas.height = LETTERS.height;
  ink.fillStyle = `#${colors.bg.getHexString()}`;
  ink.roundRect(0, 0, canvas.width, canvas.height, 16);
  ink.fill();
  ink.fillStyle = `#${colors.ink.getHexString()}`;
  ink.font = font; // a canvas forgets it with its size
  ink.textBaseline = 'middle';
  ink.fillText(text, LETTERS.margin, canvas.height / 2);
  const map = new CanvasTexture(canvas);
  map.colorSpace = SRGBColorSpace;
  const sprite = new Sprite(new SpriteMaterial({ map, depthTest: false, depthWrite: false }));
  sprite.scale.set((LABEL.height * canvas.width) / canvas.height, LABEL.height, 1);
  sprite.userData.size = sprite.scale.clone();
  sprite.renderOrder = 99;
  return sprite;
}
