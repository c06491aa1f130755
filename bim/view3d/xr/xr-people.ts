/// The others of a live session who wear a headset, too: a head with a visor and their name, two hands, and where they
/// point.

import { BoxGeometry, Color, Group, Matrix4, Mesh, MeshBasicMaterial, MeshLambertMaterial, SphereGeometry, SRGBColorSpace, Sprite } from 'three';
import type { ThemeColors } from '../theme';
import { label } from './xr-marks';
import { cleanPeer, type Placed, type XrMember } from './xr-presence';

/// A live session as the headset sees it.
export interface XrPresence {
  peers(): Iterable<readonly [number, unknown]>;
  nameOf(peer: number): string;
  colorOf(peer: number): string; // as CSS writes it
  /**
   * Null goes out when this person's headset session is over.
   */
  send(member: XrMember | null): void;
  /// Takes the axes of the shared model to viewer space.
  frame(): Matrix4;
}

interface Avatar {
  group: Group;
  head: Group;
  hands: [left: Mesh, right: Mesh];
  pointer: Mesh;
}

/**
 * Keeps one avatar for each peer whose headset record can be read. `show` runs once a frame and
 * builds, moves and drops avatars to match the session, with `make` and `remove` as the two ends
 * of an avatar's life. The four geometries are shared by all avatars, so only `dispose` frees
 * them.
 */
export class XrPeople {
  readonly group = new Group();
  private readonly avatars = new Map<number, Avatar>();
  private readonly skull = new BoxGeometry(0.18, 0.13, 0.15);
  private readonly visor = new BoxGeometry(0.16, 0.07, 0.02);
  private readonly hand = new SphereGeometry(0.035, 16, 10);
  private readonly tip = new SphereGeometry(0.03, 16, 10);

  constructor(private readonly colors: ThemeColors) {}

  /// Shows everybody where they are. On a table everyone has a model of their own, so that nobody is in it.
  show(presence: XrPresence | null, table: boolean): number {
    const here = new Set<number>();
    let shown = 0;
    const frame = presence?.frame() ?? new Matrix4();
    for (const [c, record] of presence?.peers() ?? []) {
      const peer = cleanPeer(record);
      if (!peer) continue;
      // A peer whose record can't be read isn't noted, so its avatar is dropped below; one that is
      // merely hidden is noted and keeps its avatar.
      here.add(c);
      const avatar = this.avatars.get(c) ?? this.make(c, presence!);
      // Poses come in metres in the shared axes; this matrix takes them to viewer space.
      avatar.group.matrix.copy(frame);
      avatar.group.visible = !table && !peer.table;
      if (!avatar.group.visible) continue;
      shown++;
      put(avatar.head, peer.head);
      put(avatar.hands[0], peer.left);
      put(avatar.hands[1], peer.right);
      avatar.pointer.visible = !!peer.pointer;
      if (peer.pointer) avatar.pointer.position.copy(peer.pointer);
    }
    // Without a session `here` is empty and every avatar goes. A Map allows the current key to be
    // deleted during the walk.
    for (const c of this.avatars.keys()) if (!here.has(c)) this.remove(c);
    return shown;
  }

  private make(c: number, presence: XrPresence): Avatar {
    const color = new Color().setStyle(presence.colorOf(c), SRGBColorSpace);
    const skin = new MeshLambertMaterial({ color });
    const head = new Group().add(new Mesh(this.skull, skin));
    const visor = new Mesh(this.visor, new MeshLambertMaterial({ color: this.colors.edge }));
    // Forward is -Z. The skull's front is at -0.075 and the visor spans -0.07 to -0.09, so it
    // stands out by 15 mm.
    visor.position.z = -0.08;
    const name = label(presence.nameOf(c), { bg: color, ink: this.colors.bg });
    name.position.y = 0.15;
    head.add(visor, name);
    const hands: Avatar['hands'] = [new Mesh(this.hand, skin), new Mesh(this.hand, skin)];
    const pointer = new Mesh(this.tip, new MeshBasicMaterial({ color, depthTest: false, depthWrite: false, transparent: true }));
    // With no depth test the order decides what covers what: this stays under the menu at 100.
    pointer.renderOrder = 97;
    const group = new Group().add(head, ...hands, pointer);
    // Otherwise three would rebuild the matrix from position, rotation and scale, and lose the
    // frame that `show` copies in.
    group.matrixAutoUpdate = false;
    this.group.add(group);
    const avatar = { group, head, hands, pointer };
    this.avatars.set(c, avatar);
    return avatar;
  }

  private remove(c: number): void {
    const { group } = this.avatars.get(c)!;
    this.avatars.delete(c);
    group.removeFromParent();
    group.traverse((each) => {
      // Disposing a material leaves its texture alone, so the map is freed separately.
      if (each instanceof Sprite) each.material.map?.dispose();
      if (each instanceof Sprite || each instanceof Mesh) each.material.dispose();
    });
  }

  dispose(): void {
    for (const c of this.avatars.keys()) this.remove(c);
    this.group.removeFromParent();
    for (const each of [this.skull, this.visor, this.hand, this.tip]) each.dispose();
  }
}

function put(object: Group | Mesh, placed: Placed | null): void {
  object.visible = !!placed;
  if (!placed) return;
  object.position.copy(placed.p);
  object.quaternion.copy(placed.q);
}
