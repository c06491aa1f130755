/// The section's bar over the 3D view, and the panel for its box: bounds, cells, tilted faces and extra
/// planes. It keeps nothing of its own; every control changes the section in the central state and applies
/// it. The style sheet places it between the workspace's bars, whatever their size.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { FACES, type Face, MAX_CELLS, MAX_PLANES, MAX_TILT, type SectionCell } from './section';
import { applyBox, applySection, besideBox, drawingView, followOrigin, newCut, onBoxGrip, type SectionCut, sectionOff, typedBound } from './section-cut';
import type { SectionAxis } from './sectioning';
import './section.css';

/// Reads and writes lengths in the person's display unit.
export interface Lengths {
  text(mm: number): string; // with its mark
  num(mm: number): string;
  parse(text: string): number; // mm, or NaN
}

/**
 * The functions are asked anew at each use, so a building turn or margin that changes later needs
 * no new panel. Without keepMargin the panel leaves out its margin section.
 */
export interface SectionSurroundings {
  lengths: Lengths;
  buildingTurn(): number; // degrees, 0 when the building stands on the model's axes
  boxMargin(): number; // mm round a selection
  keepMargin?(mm: number): boolean; // false when it can't be one
}

export interface SectionPanel {
  setTilt(a: unknown, b: unknown): void;
  boxRoundPick(): void;
  syncTurn(): void;
  dispose: Dispose;
}

const ICONS = iconNames('adjustments-horizontal', 'contrast', 'flip-vertical', 'focus-2', 'plus', 'rotate-2', 'trash', 'x');
type IconName = (typeof ICONS)[number];

/**
 * The order counts: sync hides the first button when a drawing is shown, so 'box' has to stay
 * first.
 */
const AXES = ['box', 'top', 'front', 'side'] as const;
const TURNED = 0.5; // degrees below which a building counts as straight
const DRAWING_VIEW = { top: 'iso', front: 'front', side: 'right' };

type App = Pick<HalvynContext, 'ST' | 'status' | 't'>;

/**
 * Builds the controls once, then hangs sync on ST.cutChanged. Control handlers change ST.cut and
 * apply it; sync carries the state back into the controls, so neither side has to know the other's
 * details.
 */
export function mountSectionPanel(app: App, host: HTMLElement, around: SectionSurroundings): SectionPanel {
  const { ST, status, t } = app;
  const { lengths } = around;
  // The face whose two angles the tilt fields show and setTilt changes. It lives outside fillPanel
  // so that the choice outlasts each refilling.
  let face: Face = 'x1';
  let detailed = false;

  const tool = (name: IconName, label: string, run: () => void) =>
    h('button', { class: 'icon-button', type: 'button', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name));
  /// Says a refusal or runs a change of the cut, when there is one.
  const edit = (change: (cut: SectionCut) => void) => () => ST.cut && change(ST.cut);

  // the bar
  const axisButtons = AXES.map((axis) =>
    h('button', { type: 'button', 'aria-pressed': false, onclick: edit((cut) => chooseAxis(cut, axis)) }, t(`sec.axis.${axis}`)),
  );
  // Holds metres, or a drawing's own units. Its upper end is unknown here; sync sets it on each
  // pass.
  const slider = h('input', { type: 'range', min: '0', step: 'any', 'aria-label': t('sec.offset'), oninput: edit((cut) => slide(cut, slider.valueAsNumber)) });
  // Listens for change, not input, so that a half-typed figure is neither refused nor applied.
  const offset = h('input', { class: 'input', 'aria-label': t('sec.offset'), onchange: edit((cut) => typeOffset(cut, offset.value)) });
  const place = h('div', { class: 'place' }, slider, offset);
  const roundPick = tool('focus-2', t('sec.around'), () => boxRoundPick());
  const details = tool('adjustments-horizontal', t('sec.details'), () => {
    detailed = !detailed;
    sync();
  });
  const flip = tool('flip-vertical', t('sec.flip'), edit((cut) => {
    cut.flip = !cut.flip;
    applySection(ST);
  }));
  // The caps belong to the viewer and not to the cut. Nothing is applied here, so sync has to be
  // called for the button to show its new state.
  const fill = tool('contrast', t('sec.fill'), () => {
    if (drawingView(ST)) return status(t('sec.fill.dwg'), true);
    ST.viewer.setCaps(!ST.viewer.capsOn);
    sync();
  });
  // The empty function only fills the place; mountSectionPlaneWire puts the real click on the
  // button.
  const turn = tool('rotate-2', t('sec.turn'), () => {});
  const syncTurn = mountSectionPlaneWire(app, turn, around.buildingTurn);
  const off = tool('x', t('sec.off'), () => sectionOff(ST));
  const bar = h('div', { class: 'floating section-bar', role: 'toolbar', 'aria-label': t('sec.title') }, h('div', { class: 'segments', role: 'group', 'aria-label': t('sec.axis') }, axisButtons), place, roundPick, details, flip, fill, turn, off);
  const panel = h('div', { class: 'floating section-box', role: 'region', 'aria-label': t('sec.details') });
  const root = h('div', { class: 'section-tools', hidden: true }, panel, bar);
  host.append(root);

  // Refusals and a second press on the same axis leave before anything changes, so the camera
  // doesn't jump. A plane axis starts with offset null, which means the middle: a model 3 m high
  // is cut from the top at 1.5 m.
  function chooseAxis(cut: SectionCut, axis: SectionCut['axis']): void {
    const drawing = drawingView(ST);
    if (axis === 'box' && drawing) return status(t('sec.box.ifc'), true);
    if (axis === cut.axis) return;
    cut.axis = axis;
    if (axis !== 'box') cut.offset = null;
    applySection(ST);
    if (axis === 'box') return;
    if (drawing) drawing.view(DRAWING_VIEW[axis]);
    else ST.viewer.view(axis === 'top' ? 'iso' : axis);
  }

  // Only the upper end is needed, as the slider and the typed offset both start at 0.
  const range = (axis: SectionAxis) => (drawingView(ST) ?? ST.viewer).sectionRange(axis)[1];

  function slide(cut: SectionCut, value: number): void {
    cut.offset = value;
    applySection(ST);
  }

  // Takes a figure in a drawing's own units, or in the display unit, which parse turns into
  // millimetres and the division into metres. What lies outside is held at the nearer end and
  // said: 4200 mm in a model 3 m high gives an offset of 3.
  function typeOffset(cut: SectionCut, typed: string): void {
    if (cut.axis === 'box') return;
    const drawing = drawingView(ST);
    const most = range(cut.axis);
    const text = typed.trim().replace(',', '.');
    // Number('') would be 0 and move the plane to the start, so an empty field counts as no
    // number.
    const value = drawing ? (text ? Number(text) : NaN) : lengths.parse(text) / 1000;
    if (!Number.isFinite(value)) {
      status(drawing ? t('sec.dwg.type', { units: drawing.units }) : t('sec.ifc.type'), true);
      // The cut hasn't changed, so this only puts the old figure back in place of the unreadable
      // one.
      return sync();
    }
    cut.offset = Math.min(Math.max(value, 0), most);
    if (cut.offset !== value) {
      const size = drawing ? Number(most.toFixed(3)) : lengths.text(most * 1000);
      if (drawing) status(t('sec.dwg.beyond', { size, units: drawing.units }));
      else status(t(value < 0 ? 'sec.ifc.beyond.start' : 'sec.ifc.beyond.end', { size }));
    } else status('');
    applySection(ST);
  }

  // Makes a box cut round the selected elements, starting a section if there is none. A missing
  // selection or an empty box returns before ST.cut is touched, so a refusal never starts a
  // section.
  function boxRoundPick(): void {
    const { viewer } = ST;
    if (!viewer || ST.mode !== 'ifc') return;
    const keys = [...viewer.selection];
    if (!keys.length) return status(t('sec.box.nopick'), true);
    const margin = around.boxMargin();
    const box = viewer.boxAround(keys, margin / 1000);
    if (!box) return;
    const cut = (ST.cut ??= newCut('box'));
    // The box from boxAround is already measured from the viewer's present origin, so it goes into
    // the cut only after followOrigin has been given that origin.
    followOrigin(cut, viewer.sectionOrigin(), viewer.sizeIfc());
    cut.axis = 'box';
    cut.box = box;
    applySection(ST);
    viewer.frameKeys(keys);
    status(t('sec.box.picked', { n: keys.length, margin: lengths.text(margin) }));
  }

  // Sets both angles of the chosen face in the chosen cell. Anything that is no number counts as
  // 0, so emptying a field straightens the face that way. Angles are held within MAX_TILT: 80
  // becomes 60, with a message. The slope is a tangent, which would run off towards 90 degrees.
  function setTilt(a: unknown, b: unknown): void {
    const cell = ST.cut?.cells?.[ST.cut.cell];
    if (!cell) return;
    const typed = [a, b].map((angle) => Number(angle) || 0);
    const held = typed.map((angle) => Math.min(Math.max(angle, -MAX_TILT), MAX_TILT)) as [number, number];
    if (typed.some((angle, index) => angle !== held[index])) status(t('sec.tilt.max', { n: MAX_TILT }));
    cell.tilt[face] = held;
    applyBox(ST);
  }

  // Adds a cell and makes it the chosen one. The cell and cut.box get the same box, since cut.box
  // stands for the box of the cell being edited.
  function addCell(cut: SectionCut): void {
    if (!cut.cells || !cut.box) return;
    if (cut.cells.length >= MAX_CELLS) return status(t('sec.cell.max', { n: MAX_CELLS }), true);
    cut.box = besideBox(cut.box, ST.viewer.sizeIfc()[0]);
    cut.cells.push({ box: cut.box, tilt: {}, planes: [] });
    cut.cell = cut.cells.length - 1;
    applyBox(ST);
    status(t('sec.cell.added', { n: cut.cells.length }));
  }

  // The new plane's normal is level and points midway between X and Y, so it takes off the corner
  // where both are highest. It stands a quarter of the plan diagonal from the centre, to the
  // centimetre: a box of 4 by 3 m has a diagonal of 5 and gets 1.25.
  function addPlane(cut: SectionCut): void {
    const cell = cut.cells?.[cut.cell];
    if (!cell) return;
    if (cell.planes.length >= MAX_PLANES) return status(t('sec.plane.max', { n: MAX_PLANES }), true);
    const { min, max } = cell.box;
    const diagonal = Math.hypot(max[0] - min[0], max[1] - min[1]);
    cell.planes.push({ az: 45, el: 0, off: Math.round((diagonal / 4) * 100) / 100 });
    applyBox(ST);
    // Comes after applyBox, because the new plane has no fields until the panel is filled again.
    panel.querySelector<HTMLInputElement>('.plane:last-of-type input')?.focus();
  }

  // the panel, made anew when what it lists changed
  const number = (text: string) => (text.trim() ? Number(text.trim().replace(',', '.')) : NaN);
  const field = (label: string, value: string, change: (text: string) => void) => {
    const input = h('input', { class: 'input', 'aria-label': label, 'data-tip': label, value, onchange: () => change(input.value) });
    return input;
  };
  const small = (name: IconName, label: string, run: () => void) => {
    const button = tool(name, label, run);
    button.classList.add('small');
    return button;
  };

  // Makes every control anew from the chosen cell. The handlers hold on to this cell and these
  // indices, so they are good only until the next filling.
  function fillPanel(cut: SectionCut, cells: SectionCell[]): void {
    // Replacing the children drops the focus, so the field's place among the inputs is kept, or
    // -1. The six bounds come first, then three for each plane: the first field of the second
    // plane is 9.
    const focused = document.activeElement instanceof HTMLInputElement && panel.contains(document.activeElement) ? [...panel.querySelectorAll('input')].indexOf(document.activeElement) : -1;
    const cell = cells[cut.cell];
    const size = ST.viewer.sizeIfc();
    const bounds = ['X', 'Y', 'Z'].flatMap((axis, at) => {
      const bound = (side: 'from' | 'to'): HTMLInputElement => {
        const end = side === 'from' ? cell.box.min : cell.box.max;
        return field(t(`sec.${side}`, { axis }), end[at].toFixed(2), (text) => {
          const value = number(text);
          if (Number.isFinite(value)) {
            // Only the typed end takes the new value; the other is read from the cell at that
            // moment.
            const from = side === 'from' ? value : cell.box.min[at];
            const to = side === 'to' ? value : cell.box.max[at];
            cut.box = typedBound(cell.box, at, side, from, to, size[at]);
          }
          applyBox(ST);
        });
      };
      return [h('b', null, axis), bound('from'), bound('to')];
    });
    const choose = cells.map((_, index) =>
      h('button', {
        type: 'button',
        'aria-pressed': index === cut.cell,
        'aria-label': t('sec.cell', { n: index + 1 }),
        // The index and cut.box have to move together, or the edits would go on from the former
        // cell's box.
        onclick: () => {
          cut.cell = index;
          cut.box = cells[index].box;
          applyBox(ST);
        },
      }, index + 1),
    );
    // Offered only while there are at least two cells, so one is left to choose. Removing the
    // third of three chooses the second; removing the first chooses the one that takes its place.
    const remove = cells.length > 1 && small('trash', t('sec.cell.remove'), () => {
      cells.splice(cut.cell, 1);
      cut.cell = Math.max(0, cut.cell - 1);
      cut.box = cells[cut.cell].box;
      applyBox(ST);
    });

    const angles = cell.tilt[face] ?? [0, 0];
    // Another face changes only what the fields show, so sync is enough and nothing is cut again.
    const faces = h('select', { class: 'select', 'aria-label': t('sec.tilt'), onchange: () => {
      face = faces.value as Face;
      sync();
    } }, FACES.map((name) => h('option', { value: name, selected: name === face }, t(`sec.face.${name}`))));
    // A face's angles are set as a pair, so a change in either field reads both.
    const tiltA = field(t('sec.tilt.a'), `${angles[0]}`, () => setTilt(number(tiltA.value), number(tiltB.value)));
    const tiltB = field(t('sec.tilt.b'), `${angles[1]}`, () => setTilt(number(tiltA.value), number(tiltB.value)));

    const planes = cell.planes.map((plane, index) => {
      const part = (key: 'az' | 'el' | 'off', shown: string) =>
        field(t(`sec.plane.${key}`), shown, (text) => {
          // The distance is typed in the display unit and held in metres; the two angles are plain
          // degrees.
          const value = key === 'off' ? lengths.parse(text) / 1000 : number(text);
          if (Number.isFinite(value)) plane[key] = value;
          applyBox(ST);
        });
      const away = small('x', t('sec.plane.remove'), () => {
        cell.planes.splice(index, 1);
        applyBox(ST);
      });
      return h('div', { class: 'plane' }, part('az', `${plane.az}`), part('el', `${plane.el}`), part('off', lengths.num(plane.off * 1000)), away);
    });

    // The margin is a setting of the surroundings, so the cut isn't applied. Kept or refused, the
    // field is written from boxMargin again and shows what holds.
    const margin = field(t('sec.margin'), lengths.text(around.boxMargin()), (text) => {
      if (!around.keepMargin?.(lengths.parse(text))) status(t('sec.margin.bad'), true);
      margin.value = lengths.text(around.boxMargin());
    });

    panel.replaceChildren(
      h('section', null,
        h('header', null, h('span', null, t('sec.cells')), remove, small('plus', t('sec.cell.add'), () => addCell(cut))),
        cells.length > 1 && h('div', { class: 'segments', style: 'margin-bottom:1rem' }, choose),
        h('div', { class: 'bounds' }, bounds)),
      h('section', null,
        h('header', null, h('span', null, t('sec.planes')), small('plus', t('sec.plane.add'), () => addPlane(cut))),
        planes.length ? planes : h('p', { class: 'note' }, t('sec.planes.none'))),
      h('section', null, h('header', null, t('sec.tilt')), h('div', { class: 'tilt' }, faces, tiltA, tiltB)),
      ...(around.keepMargin ? [h('section', null, h('label', { class: 'margin' }, h('span', null, t('sec.margin')), margin))] : []),
    );
    if (focused >= 0) panel.querySelectorAll('input')[focused]?.focus();
  }

  // Brings the bar and the panel into line with the state. It is safe to call without a cut: the
  // tools are hidden and the rest is skipped.
  function sync(): void {
    const { cut } = ST;
    root.hidden = !cut;
    if (!cut) return;
    const drawing = drawingView(ST);
    const boxed = cut.axis === 'box';
    AXES.forEach((axis, index) => axisButtons[index].setAttribute('aria-pressed', String(axis === cut.axis)));
    // a drawing has neither
    axisButtons[0].hidden = fill.hidden = !!drawing;
    place.hidden = flip.hidden = boxed;
    details.hidden = roundPick.hidden = !boxed;
    if (cut.axis !== 'box') {
      const most = range(cut.axis);
      const at = cut.offset ?? most / 2;
      // The maximum goes first, since a range input holds its value within it: with an old maximum
      // of 3, a value of 4.2 would be cut to 3.
      slider.max = String(most);
      slider.valueAsNumber = at;
      if (document.activeElement !== offset || !offset.matches(':active')) offset.value = drawing ? String(Number(at.toFixed(3))) : lengths.text(at * 1000);
    }
    flip.setAttribute('aria-pressed', String(cut.flip));
    fill.setAttribute('aria-pressed', String(!drawing && ST.viewer.capsOn));
    details.setAttribute('aria-expanded', String(detailed));
    panel.hidden = !boxed || !detailed || !cut.cells;
    // while a grip is dragged, the figures follow; the controls stay
    if (!panel.hidden && cut.cells) fillPanel(cut, cut.cells);
    syncTurn();
  }

  // Each hook has room for one listener, and dispose empties both along with removing the tools.
  ST.cutChanged = sync;
  ST.viewer.onGrip = (phase, grip, event) => onBoxGrip(app, phase, grip, event);
  sync();
  return {
    setTilt,
    boxRoundPick,
    syncTurn,
    dispose: dispose(
      () => root.remove(),
      () => (ST.cutChanged = undefined),
      () => (ST.viewer.onGrip = undefined),
    ),
  };
}

/// Wires the button that turns the section's frame square to the building. Gives the function that shows
/// the button as it is: a building that stands on the model's axes has none.
export function mountSectionPlaneWire({ ST, status, t }: App, button: HTMLElement, buildingTurn: () => number): () => void {
  // The viewer's frame turns first, since applySection works out its planes in that frame. The
  // axis and the flip stay, while the offset falls back to the middle.
  const turn = (radians: number) => {
    ST.viewer.setSectionTurn(radians);
    if (!ST.cut) return;
    // the numbers were in the other frame
    Object.assign(ST.cut, { offset: null, cells: null, box: null, origin: undefined, size: undefined });
    applySection(ST);
  };
  button.onclick = () => {
    const { cut, viewer } = ST;
    if (!viewer || !cut) return;
    const degrees = buildingTurn();
    const on = !viewer.sectionTurn;
    turn(on ? (degrees * Math.PI) / 180 : 0);
    status(on ? t('sec.turn.on', { deg: Math.round(degrees * 10) / 10 }) : t('sec.turn.off'));
  };
  return () => {
    // The size of the turn counts, not its sense: -12 degrees shows the button, 0.3 hides it. A
    // drawing counts as straight.
    const degrees = drawingView(ST) ? 0 : Math.abs(buildingTurn());
    button.hidden = degrees < TURNED;
    // With the button hidden nobody could turn the frame back, so it is done here. The turn is 0
    // before the section is applied, so a sync set off by that doesn't come here again.
    if (button.hidden && ST.viewer?.sectionTurn) turn(0);
    button.setAttribute('aria-pressed', String(!!ST.viewer?.sectionTurn));
  };
}
