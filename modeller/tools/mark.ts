/// Dimensions and the section plane.

import { t } from '../../shell/texts/i18n';
import { add, apply, applyDir, cross, distance, dot, EPS, length, scale, sub, unit, type Vec3 } from '../geometry/vec';
import { type Dim, type DimEnd, LONGEST_TEXT } from '../model/model';
import { boxAround } from '../model/section-box';
import { addSection, boxFrame, type SectionBox, turnedBox } from '../model/visibility';
import { dimScope, setDimLength } from '../model/dimensions';
import type { TypedValue } from '../units/typed-value';
import { formatLength } from '../units/units';
import type { Snap } from '../view/infer';
import { closest, rayPlane } from '../view/scene';
import { ClickTool } from './draw';
import { type Pointer, Tool, type ToolDesk } from './tool';

/// The end of a dimension at a snapped point: it follows the corner that lies there.
export function endOf({ p, edge }: Snap): DimEnd {
  // A point that lies on no edge stays a bare place, without `path` and `v`.
  if (!edge) return { p };
  // A vertex is taken only when the point lies within 1e-6 of an end of the edge; a point further
  // along the edge is left as a bare place, too.
  const v = distance(edge.a, p) < 1e-6 ? edge.va : distance(edge.b, p) < 1e-6 ? edge.vb : null;
  // The path is copied, so that the dimension does not share its array with the edge's placement.
  return v === null ? { p } : { p, path: [...edge.placed.path], v };
}

/// The middle of an edge means the edge, too: that is where people click it.
const isEdge = ({ kind, edge }: Snap): boolean => !!edge && (kind === 'edge' || kind === 'mid');

/// Away from what is measured: along the axis square to it that the pointer is nearest to.
function offBeside(desk: ToolDesk, at: Pointer, p: Vec3, way: Vec3): Vec3 {
  const { cam } = desk.host;
  const { x, y, z } = desk.axes();
  const ray = cam.ray(at.x, at.y);
  // Taking the part along `way` off an axis leaves what is square to it. For a line along x, the x
  // axis leaves length 0 and drops out, while y and z stay. The limit of 0.3 also drops an axis
  // within about 17° of the line, whose remainder would be a poor direction.
  const choices = [x, y, z].flatMap((axis): Vec3[] => {
    const side = sub(axis, scale(way, dot(axis, way)));
    return length(side) > 0.3 ? [unit(side)] : [];
  });
  // the plane through the measured line that shows most of itself
  const eye = cam.axes().z;
  // `cross(way, s)` is the normal of the plane through the line and a side, so the largest product
  // with the eye's axis faces the view best. For a line along x seen straight from above, y scores
  // 1 and z scores 0, so the dimension moves along y.
  const plane = choices.sort((s, r) => Math.abs(dot(cross(way, r), eye)) - Math.abs(dot(cross(way, s), eye)))[0] ?? z;
  const on = rayPlane(ray, p, unit(cross(way, plane)))?.p ?? p;
  // Only the part along the chosen side counts, so the offset stays square to the measured line. A
  // ray that misses the plane gives `p` itself and thus a zero offset.
  return scale(plane, dot(sub(on, p), plane));
}

/// From a place to the pointer, in the plane that faces the eye.
function offFacing({ host: { cam } }: ToolDesk, at: Pointer, p: Vec3): Vec3 {
  // A miss gives a zero vector here as well, never null.
  return sub(rayPlane(cam.ray(at.x, at.y), p, cam.axes().z)?.p ?? p, p);
}

/// Where a dimension's line or its words go with the pointer.
export function offAt(desk: ToolDesk, at: Pointer, dim: Dim): Vec3 {
  const { model, cam } = desk.host;
  const { a, b, from, to } = model.dimLine(dim);
  // The pointer is taken to a plane through `c` with normal `n`. On a miss `c` plus the present
  // offset is used, which gives `dim.off` back unchanged.
  const flat = (c: Vec3, n: Vec3) => sub(rayPlane(cam.ray(at.x, at.y), c, n)?.p ?? add(c, dim.off), c);
  // An angle keeps its arc in the plane of its two legs. They must not lie in one line, which
  // `angleWith` sees to for a new one.
  if (dim.corner) return flat(a, unit(cross(sub(from, a), sub(to, a))));
  if (dim.round) {
    const round = model.roundAt(dim.round);
    // A round that the model no longer finds keeps the offset it has.
    return round ? flat(round.c, round.n) : dim.off;
  }
  return dim.text ? offFacing(desk, at, a) : offBeside(desk, at, a, unit(sub(b, a)));
}

/**
 * Two corners, or one click on an edge, set `a` and `b`, and the next click places the line. A
 * circle, an arc or an angle goes through `special` instead, which needs just one more click for
 * its place.
 */
export class DimTool extends ClickTool {
  override vcbLabel = t('m3d.vcb.length');
  override lockable = false;
  private a: DimEnd | null = null;
  private b: DimEnd | null = null;
  private off: Vec3 = [0, 0, 0];
  private edge: Snap['edge'] | null = null; // that was clicked first
  private special: Dim | null = null; // a radius, a diameter or an angle, waiting for its place
  private last: number | null = null; // the newest one takes a typed length
  override get hint(): string {
    if (this.special) return t(this.special.corner ? 'm3d.tool.dim_place_angle' : 'm3d.tool.dim_place_round');
    if (this.edge) return t('m3d.tool.dim_place_or_angle');
    return t(this.b ? 'm3d.tool.move_to_place_the_dimension_line' : this.a ? 'm3d.tool.click_the_second_corner' : this.last === null ? 'm3d.tool.dim_start' : 'm3d.tool.dim_start_resize');
  }

  override move(at: Pointer): void {
    this.at = at;
    if (this.special) {
      const { special } = this;
      // The offset goes into a copy that replaces `special`, so `pickPoint` has to read the field
      // after calling this method.
      this.special = { ...special, off: offAt(this.T, at, special) };
      const { a, from, to, length: size } = this.h.model.dimLine(this.special);
      return this.h.overlay({ shapes: [{ points: special.corner ? [from, a, to] : [from, to] }], tip: special.corner ? degrees(size) : this.fmt(size) });
    }
    if (!this.a || !this.b) {
      const snap = this.T.snap(at);
      const line = this.a ? [{ points: [this.a.p, snap.p] }] : isEdge(snap) ? [{ points: [snap.edge!.a, snap.edge!.b] }] : [];
      return this.show(snap, { shapes: line, ...(this.a && { tip: this.fmt(distance(this.a.p, snap.p)) }) });
    }
    // While the first edge is in hand, a second one that meets it turns the preview into an angle.
    // `pickPoint` makes the same test first, so a click makes what is shown.
    const second = this.edge && this.angleWith(this.T.snap(at));
    if (second) return this.h.overlay({ shapes: [{ points: [second.a.p, second.corner!.p, second.b.p] }], tip: degrees(this.h.model.dimLine(second).length) });
    const [p, q] = [this.a.p, this.b.p];
    const way = unit(sub(q, p));
    // Kept in a field because `pickPoint` stores it with the finished dimension.
    this.off = offBeside(this.T, at, p, way);
    this.h.overlay({ shapes: [{ points: [p, add(p, this.off), add(q, this.off), q] }], tip: this.fmt(distance(p, q)) });
  }

  /// The circle, the polygon or the arc under the pointer.
  private roundAt({ edge }: Snap): Dim | null {
    const curve = edge?.placed.def.edges.get(edge.id)?.curve;
    if (!edge || !curve) return null;
    // A curve whose id begins with `arc:` is measured by its radius, any other by its diameter.
    const round = { kind: curve.startsWith('arc:') ? ('rad' as const) : ('dia' as const), path: [...edge.placed.path], curve };
    const found = this.h.model.roundAt(round);
    return found && { a: { p: found.c }, b: { p: edge.a }, off: sub(edge.a, found.c), round };
  }

  /// The corner in which the edge under the pointer meets the first one.
  private angleWith(snap: Snap): Dim | null {
    const [first, second] = [this.edge, snap.edge];
    if (!first || !second || !isEdge(snap)) return null;
    // The four pairings of ends are tried: `o` and `p` are the ends that should meet, `a` and `b`
    // the far ones.
    for (const [o, a] of [[first.a, first.b], [first.b, first.a]]) {
      for (const [p, b] of [[second.a, second.b], [second.b, second.a]]) {
        // Far ends that coincide rule out the first edge itself, so a click on it again goes on to
        // place its length.
        if (distance(o, p) > 100 * EPS || distance(a, b) <= 100 * EPS) continue;
        // The cross product of two unit vectors is the sine of their angle. Near 0 the edges lie
        // in one line and span no plane for the arc.
        if (length(cross(unit(sub(a, o)), unit(sub(b, o)))) < 1e-6) return null;
        // The corner and the first leg are resolved on the first edge, the other leg on the
        // second. The starting offset is 0.3 of the second edge, until the pointer moves it.
        return { a: endOf({ ...snap, edge: first, p: a }), b: endOf({ ...snap, p: b }), off: scale(sub(b, o), 0.3), corner: endOf({ ...snap, edge: first, p: o }) };
      }
    }
    return null;
  }

  private put(dim: Dim): void {
    // Remembers the id that the step returns, or null when it returns nothing, in which case
    // `value` refuses a typed length.
    this.last =
      this.T.step(t('m3d.undo.dimension'), (_, model) => {
        model.dims.set(model.nextId, dim);
        return model.nextId++;
      }) ?? null;
  }

  override value(value: TypedValue): boolean {
    // A typed length resizes the newest dimension, and is refused while another one is being
    // drawn.
    return !this.busy && value.kind === 'len' && this.last !== null && sizeDim(this.T, this.last, value.v);
  }

  private place(special: Dim): void {
    this.special = special;
    this.busy = true;
    this.refresh();
  }

  protected override pickPoint(at: Pointer): void {
    if (this.special) {
      // Brings the offset to the place of the click before it is read; the last pointer move may
      // have been elsewhere.
      this.move(at);
      const dim = this.special;
      this.put(dim);
      const { length: size } = this.h.model.dimLine(dim);
      this.h.print(t('m3d.tool.dim_made', { len: dim.corner ? degrees(size) : this.fmt(size) }), 'done');
      this.cancel();
      this.h.overlay(null);
      return this.refresh();
    }
    const angle = this.edge && this.angleWith(this.T.snap(at));
    if (angle) return this.place(angle);
    if (this.b) {
      this.move(at);
      const [a, b, off] = [this.a!, this.b, this.off];
      this.put({ a, b, off });
      // The message depends on whether both ends are tied to vertices. The test is against
      // undefined because a vertex id of 0 would count as well.
      this.h.print(t(a.v !== undefined && b.v !== undefined ? 'm3d.tool.dim_made' : 'm3d.tool.dim_made_free', { len: this.fmt(distance(a.p, b.p)) }), 'done');
      this.cancel();
      this.h.overlay(null);
      return this.refresh();
    }
    const snap = this.T.snap(at);
    this.busy = true;
    // a circle's sides are so short that its corners mean it as well
    const round = !this.a && (isEdge(snap) || snap.kind === 'end') && this.roundAt(snap);
    if (round) return this.place(round);
    // An edge gives both ends at once, and is kept for a possible angle. Otherwise the clicks set
    // one end each, and a second click within `EPS` of the first is ignored.
    if (!this.a && isEdge(snap)) {
      this.edge = snap.edge!;
      const { a, b } = snap.edge!;
      [this.a, this.b] = [endOf({ ...snap, p: a }), endOf({ ...snap, p: b })];
    } else if (!this.a) this.a = endOf(snap);
    else if (distance(this.a.p, snap.p) > EPS) this.b = endOf(snap);
    this.refresh();
  }

  override cancel(): void {
    // `last` is left alone, so a typed length still reaches the newest dimension afterwards.
    [this.busy, this.a, this.b, this.edge, this.special] = [false, null, null, null, null];
  }
}

const MARGIN = 0.02; // m around what a section box holds
const GRIP = 9; // px beside a grip that still take it

/**
 * Follows the side grips 0 to 5, so it has to match the order in which `grips` lists them.
 */
const TURN = 6; // the grip that turns the box
const STEP = Math.PI / 12; // angles that a turn is drawn to
/**
 * 3°, the distance from a 15° step within which a turn goes to it.
 */
const NEAR = Math.PI / 60;

/// Shows only what lies in a box: a click puts it around the selected groups or the whole model, its grips move its sides
/// and turn it.
export class SectionBoxTool extends Tool {
  override gripped = true;
  override vcbLabel = t('m3d.vcb.angle');
  private grip: number | null = null; // two for each axis, the lower side first, then the one that turns
  override get hint(): string {
    return t(this.h.model.sectionBox ? 'm3d.tool.box_drag' : 'm3d.tool.box_start');
  }

  private grips(): Vec3[] {
    const box = this.h.model.sectionBox;
    if (!box) return [];
    const middle = scale(add(box.min, box.max), 0.5);
    // Half the index is the axis and its lowest bit the side: grip 3 is axis 1, upper side. Each
    // sits in the middle of its side.
    const own = Array.from({ length: 6 }, (_, i) => placed(middle, i >> 1, (i & 1 ? box.max : box.min)[i >> 1]));
    // The turning grip sits in the middle of the top edge on the upper y side. All points are
    // worked out in the box's own axes and then taken through its frame.
    return [...own, [middle[0], box.max[1], box.max[2]] as Vec3].map((p) => apply(boxFrame(box), p));
  }
  private gripAt({ x, y }: Pointer): number | null {
    const at = this.grips().findIndex((p) => {
      const on = this.h.cam.project(p);
      return on && Math.hypot(on[0] - x, on[1] - y) < GRIP;
    });
    // Where grips overlap on the screen, the first in the list wins.
    return at < 0 ? null : at;
  }
  private draw(hot: number | null): void {
    const turn = this.h.model.sectionBox?.turn ?? 0;
    this.h.overlay({ shapes: this.grips().map((p, i) => ({ points: [p], kind: i === hot ? 'grip-hot' : 'grip' })), ...(hot === TURN && { tip: degrees(turn) }) });
    this.h.vcb(this.vcbLabel, this.h.model.sectionBox ? degrees(turn) : '');
  }

  override move(at: Pointer): void {
    const { grip } = this;
    this.refresh(); // the box may be gone
    if (grip === null || !at.dragging) return this.draw(this.gripAt(at));
    const next = grip === TURN ? this.turned(at) : this.sized(at, grip);
    // Without a usable position the box stays as the last preview left it.
    if (!next) return;
    this.h.model.preview((model) => (model.sectionBox = { ...next, off: undefined }), []);
    this.h.changed();
    this.draw(grip);
  }

  private sized(at: Pointer, grip: number): SectionBox | null {
    const axis = grip >> 1;
    const box = this.h.model.sectionBox!;
    // The axis goes through the box's frame, so a side of a turned box moves along the box's own
    // direction.
    const near = closest(this.h.cam.ray(at.x, at.y), this.grips()[grip], applyDir(boxFrame(box), placed([0, 0, 0], axis, 1)));
    // `near.s` counts from where the grip is now, so it is added to the present side. NaN stands
    // for no result and is caught by the next test along with infinite values.
    const to = near ? (grip & 1 ? box.max : box.min)[axis] + near.s : NaN;
    if (!Number.isFinite(to)) return null;
    // A side stops `MARGIN` short of the opposite one: with a lower side at 0, dragging the upper
    // one to -1 leaves it at 0.02. The box can't turn inside out.
    return grip & 1 ? { ...box, max: placed(box.max, axis, Math.max(to, box.min[axis] + MARGIN)) } : { ...box, min: placed(box.min, axis, Math.min(to, box.max[axis] - MARGIN)) };
  }

  private turned(at: Pointer): SectionBox | null {
    const box = this.h.model.sectionBox!;
    const middle = apply(boxFrame(box), scale(add(box.min, box.max), 0.5));
    const on = rayPlane(this.h.cam.ray(at.x, at.y), this.grips()[TURN], [0, 0, 1])?.p;
    if (!on) return null;
    // The grip lies towards y when the turn is 0, hence the quarter turn taken off. A pointer
    // straight along y from the middle gives 90° - 90° = 0°, one along negative x gives 180° - 90°
    // = 90°.
    const free = Math.atan2(on[1] - middle[1], on[0] - middle[0]) - Math.PI / 2;
    const round = Math.round(free / STEP) * STEP;
    // 43° is 2° from 45° and becomes 45°, while 41° is 4° away and stays. Ctrl keeps the free
    // angle.
    return turnedBox(box, Math.abs(free - round) < NEAR && !at.ctrl ? round : free);
  }

  override value(value: TypedValue): boolean {
    const box = this.h.model.sectionBox;
    // A plain number is read as degrees, and so is the bare number of an entry that was parsed as
    // a length.
    const angle = value.kind === 'num' ? value.v : value.kind === 'len' ? value.num : undefined;
    if (!box || angle === undefined) return false;
    this.T.step(t('app.undo.sbox'), (_, model) => (model.sectionBox = turnedBox(box, (angle * Math.PI) / 180)));
    this.draw(null);
    return true;
  }

  override down(at: Pointer): void {
    const { model } = this.h;
    if (model.sectionBox) {
      this.grip = this.gripAt(at);
      // Away from the grips a double click fits the box anew and keeps its turn; a single click
      // does nothing.
      if (this.grip === null) return void (at.count === 2 && this.fit(model.sectionBox.turn));
      this.busy = true;
      // From here a grip in hand means an open edit: `move` previews into it, `up` commits it and
      // `cancel` aborts it.
      return model.begin();
    }
    this.fit();
  }

  /// Around the selected groups, or around everything, at an angle.
  private fit(turn = 0): void {
    const { model, path, sel } = this.h;
    const box = boxAround(model, path, sel, turn);
    if (!box) return this.h.print(t('app.sbox.empty'));
    this.T.step(t('app.undo.sbox'), (_, each) => (each.sectionBox = box));
    if (model.section) this.h.print(t('app.sbox.wins'));
    this.draw(null);
    this.refresh();
  }

  override up(): void {
    // No grip means that `down` opened no edit, so there is nothing to commit.
    if (this.grip === null) return;
    [this.grip, this.busy] = [null, false];
    this.h.model.commit(t('app.undo.sbox'));
    this.h.changed();
  }

  override cancel(): void {
    if (this.grip !== null) this.h.model.abort();
    [this.grip, this.busy] = [null, false];
  }
}

/**
 * One decimal at most: a quarter of π gives "45.0" and shows as 45°. NaN shows as 0°.
 */
const degrees = (turn: number): string => `${Number(((turn * 180) / Math.PI).toFixed(1)) || 0}°`;
/**
 * Gives a new vector and leaves `p` as it is, so the sides of a box are not changed in place.
 */
const placed = (p: Vec3, axis: number, value: number): Vec3 => p.map((each, i) => (i === axis ? value : each)) as unknown as Vec3;

/// Words that point at a place, and follow the corner that lies there.
export class TextTool extends ClickTool {
  override vcbLabel = '';
  override lockable = false;
  private a: DimEnd | null = null;
  override get hint(): string {
    return t(this.a ? 'm3d.tool.text_end' : 'm3d.tool.text_start');
  }

  override move(at: Pointer): void {
    this.at = at;
    if (!this.a) return this.show(this.T.snap(at));
    const { p } = this.a;
    this.h.overlay({ shapes: [{ points: [p, add(p, offFacing(this.T, at, p))] }] });
  }

  protected override pickPoint(at: Pointer): void {
    if (!this.a) {
      this.a = endOf(this.T.snap(at));
      this.busy = true;
      return this.refresh();
    }
    // Both are taken before `cancel` clears the corner, and the answer to the question below
    // relies on them, as the tool may be in use again by then.
    const [a, off] = [this.a, offFacing(this.T, at, this.a.p)];
    this.cancel();
    this.h.overlay(null);
    this.refresh();
    void this.h.askText(t('m3d.tool.leader_title'), t('m3d.tool.leader_label')).then((words) => {
      const text = words.trim().slice(0, LONGEST_TEXT);
      // Words have a single place, so both ends are the same. An empty answer adds nothing.
      if (text) this.T.step(t('m3d.undo.text'), (_, model) => model.dims.set(model.nextId++, { a, b: a, off, text }));
    });
  }

  override cancel(): void {
    [this.busy, this.a] = [false, null];
  }
}

/// Moves what a dimension measures, and says how long that is then. False for words.
export function sizeDim(desk: ToolDesk, id: number, asked: number): boolean {
  const { model, units, print } = desk.host;
  const dim = model.dims.get(id);
  if (!dim || dim.text) return false;
  desk.run(() => {
    model.change(t(dim.round ? 'm3d.undo.radius' : 'm3d.undo.dimension'), () => setDimLength(model, id, asked), dimScope(model, id));
    // The dimension is looked up again and measured after the change, since the model may not
    // reach the length asked for.
    const { length: size } = model.dimLine(model.dims.get(id)!);
    const done = Math.abs(size - asked) <= 100 * EPS;
    print(t(done ? 'm3d.tool.dim_set' : 'm3d.tool.dim_held', { len: formatLength(size, units) }), done ? 'done' : 'bad');
  });
  // True means that the entry was taken, even if the length was not reached; the printed message
  // tells that.
  return true;
}

/// Asks for other words. Meanwhile the model may change.
export async function editText(desk: ToolDesk, id: number): Promise<void> {
  const { host } = desk;
  const before = host.model.dims.get(id)?.text;
  if (!before) return;
  const text = (await host.askText(t('m3d.tool.leader_title'), t('m3d.tool.leader_label'), before)).trim().slice(0, LONGEST_TEXT);
  // Read again after the wait: the dimension may be gone or changed by now, and its present ends
  // and offset must be kept.
  const dim = host.model.dims.get(id);
  // Empty or unchanged words leave no undo step.
  if (text && dim?.text && text !== dim.text) desk.step(t('m3d.undo.leader_text'), (_, model) => model.dims.set(id, { ...dim, text }));
}

/// Cuts the view along a face: a click takes its plane, a second one leaves it where it is.
export class SectionTool extends ClickTool {
  override vcbLabel = t('m3d.vcb.distance');
  override lockable = false;
  /**
   * Set exactly while an edit is open in the model, which is what `cancel` goes by.
   */
  private plane: { p: Vec3; n: Vec3 } | null = null;
  override get hint(): string {
    return t(this.plane ? 'm3d.tool.section_end' : 'm3d.tool.section_start');
  }

  override move(at: Pointer): void {
    this.at = at;
    if (!this.plane) {
      const hit = this.h.scene().hit(this.h.cam.ray(at.x, at.y));
      return this.h.overlay(hit ? { protractor: { p: hit.p, n: hit.n } } : null);
    }
    const { p, n } = this.plane;
    const snap = this.T.snap(at, { from: p, lock: { kind: 'plane', dir: n } });
    // Signed along the normal: negative behind the face. The label shows the size alone.
    const d = dot(sub(snap.p, p), n);
    this.put(d);
    this.h.vcb(this.vcbLabel, this.fmt(Math.abs(d)));
  }

  private put(d: number): void {
    const { p, n } = this.plane!;
    // The distance counts from the clicked point and not from the last preview, so moves don't add
    // up.
    this.h.model.preview((model) => addSection(model, add(p, n, d), n), []);
    this.h.changed();
  }

  protected override pickPoint(at: Pointer): void {
    if (this.plane) {
      // Takes the plane as last previewed; the place of this click is not used.
      this.h.model.commit(t('m3d.undo.section'));
      [this.plane, this.busy] = [null, false];
      this.h.overlay(null);
      this.h.changed();
      return this.refresh();
    }
    const hit = this.h.scene().hit(this.h.cam.ray(at.x, at.y));
    if (!hit) return this.h.print(t('m3d.tool.section_works_on_a_face'));
    this.plane = { p: hit.p, n: hit.n };
    // Has to come before `put`, whose preview belongs to this edit.
    this.h.model.begin();
    this.busy = true;
    // Shows the cut in the face's own plane at once, so a second click without any move has
    // something to commit.
    this.put(0);
    this.h.overlay(null);
    this.refresh();
  }

  override cancel(): void {
    if (this.plane) this.h.model.abort();
    [this.plane, this.busy] = [null, false];
  }
}
