/// The Wall finishes panel: the zones on the two faces of the picked wall, the finishes, what lies under them, and the lists.

import { dispose, type Dispose } from '../../base/dispose';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { fmtArea, lenMark } from '../core/units';
import { watchSight } from '../core/watch-sight';
import { wordsOf } from '../core/words-of';
import { lengthInput, optionField, selectInput } from '../plan/draw/fields';
import type { Schedule } from '../plan/schedules/schedules';
import type { Side } from '../walls/wall';
import { drawing, finishChoices } from './finish-face-ui';
import { cubic, wallSchedules } from './finish-schedules-ui';
import { freshId, offeredFinishes } from './project-finishes';
import { typeOfFinish } from './room-finishes';
import { rectArea } from './tiles';
import { colourOf, netRects, readWallFinishes, surfaces, wallFinishOp, wallFinishRows, wallRows, type FaceRoom, type FinishedWall } from './wall-finish-model';
import { byFinish, withoutZone, withType, withZone, withZoneMoved, type WallFinishesDoc, type Zone } from './wall-finishes';
import './finishes.css';

const [upIcon, downIcon, removeIcon] = iconNames('chevron-up', 'chevron-down', 'x');
const TABS = ['face', 'types', 'substrates', 'schedule'] as const;

/**
 * Holds the panel's choices in local variables and builds the body anew from them and the model at
 * each draw. Buttons either set a choice and draw, or go through `change`, which commits an
 * operation and then draws. Nothing read from the model is kept between draws, so edits made
 * elsewhere show up at the next one.
 */
export function createWallFinishes(app: HalvynContext): { element: HTMLElement; dispose: Dispose } {
  const { t } = app;
  // Asked for at each use and not stored. The assertion holds only while there is a model, which
  // is why draw tests for one before it calls a tab.
  const kit = () => app.ST.modelUi!.kit;
  let seen = false;
  let tab: (typeof TABS)[number] = 'face';
  let face: Side | null = null; // the side that somebody chose; else the one towards a room
  let room = ''; // GlobalId of the one that somebody chose, of several along a face
  let up: number | null = null; // how high the next zone goes; null to the top
  let note = '';
  const body = h('div', { class: 'wall-finishes-body' });
  const error = h('p', { class: 'finishes-message', role: 'alert' });
  const message = h('p', { class: 'finishes-sum', role: 'status' });
  const tabs = h('div', { class: 'tabs', role: 'tablist', 'aria-label': t('wfin.title') }, TABS.map((each) =>
    h('button', { type: 'button', role: 'tab', 'data-tab': each, onclick: () => {
      tab = each;
      say('');
      draw();
      body.scrollTop = 0;
    } }, t(`wfin.tab.${each}`))));
  const element = h('div', { class: 'wall-finishes', onkeydown(event: KeyboardEvent) {
    if (event.key !== 'Escape') return;
    // Keeps the key from also reaching handlers further out.
    event.stopPropagation();
    app.ST.workspace?.reveal('problems'); // in whose place it stands
  } }, tabs, body, error, message);

  // Sets both lines together, so a new message clears an old refusal and the other way round.
  // Called with an empty text it clears both.
  const say = (text: string, refused = '') => {
    note = text;
    error.textContent = refused;
    message.textContent = text;
  };
  /// What is refused changes nothing and is told here.
  const change = (next: (doc: WallFinishesDoc) => WallFinishesDoc, told = '') => {
    // onError fills this in while commit runs, and it is read directly afterwards, so the commit
    // has to finish synchronously. The draw follows a refusal as well and sets the controls back
    // to what the model holds.
    let refused = '';
    const done = kit().commit(wallFinishOp(next), { label: t('wfin.title'), verb: t('model.verb.changed'), onError: (cause) => void (refused = wordsOf(cause)) });
    say(done ? told : '', refused);
    draw();
  };
  // A reason both disables the button and becomes its tip, so a disabled button tells why.
  const button = (key: string, run: () => unknown, reason = '') => h('button', { type: 'button', class: 'button small', disabled: !!reason, 'data-tip': reason || null, onclick: run }, t(key));
  const empty = (key: string, ...more: HTMLElement[]) => h('div', { class: 'empty' }, h('p', null, t(key)), ...more);

  // ---- the picked wall

  const picked = (): FinishedWall | null => {
    const { walls, count } = kit().pickedElements();
    // Exactly one wall and nothing else may be picked. A curved wall has no row and gives null
    // like an empty selection.
    return (walls.length === 1 && count === 1 && wallRows(kit().writer(), new Set(walls))[0]) || null;
  };

  function faceTab(): HTMLElement[] {
    const row = picked();
    if (!row) return [empty('wfin.pick')];
    // Without a choice the left side is shown, unless only the right one looks into a room.
    const side = face ?? (row.room.left || !row.room.right ? 'left' : 'right');
    const { wall } = row;
    const doc = readWallFinishes(kit().writer());
    // The document is narrowed to this face before it is resolved. No measuring rule is passed, so
    // the areas shown here leave out every opening, while the lists may keep some in.
    const zones = surfaces({ ...doc, faces: doc.faces.filter((each) => each.wall === wall.guid && each.face === side) }, [row]);
    const choices = finishChoices(kit());
    // a wall that several rooms share is covered in one of them
    const shared = (each: Side): (FaceRoom | null)[] => (row.rooms[each].length > 1 ? row.rooms[each] : [null]);
    // Tries the room that was chosen, then the one in front of the middle of the face, then the
    // first. With one room or none along the face the list is [null], and `part` is null, which
    // stands for the whole face.
    const part = shared(side).find((each) => each?.guid === room) ?? shared(side).find((each) => each?.guid === row.room[side]?.guid) ?? shared(side)[0];
    // Comparing `own` with `part` works by identity, since both come from the same row. A side
    // with several rooms gets a button for each, any other side just one.
    const sides = h('span', { class: 'segments' }, (['left', 'right'] as const).flatMap((each) => shared(each).map((own) => {
      const name = (own ?? row.room[each])?.name;
      return h('button', { type: 'button', 'aria-pressed': String(each === side && own === part), onclick: () => {
        face = each;
        room = own?.guid ?? '';
        draw();
      } }, name ? t('evfin.side.room', { room: name }) : t('evfin.side.out'));
    })));
    const small = (name: string, sign: string, run: () => void, off = false) => h('button', { type: 'button', class: 'icon-button small', disabled: off, 'aria-label': t(name), 'data-tip': t(name), onclick: run }, icon(sign, 'small'));
    // `at` counts in document order, where the last zone lies on top, while the list is shown
    // reversed. So the top entry has the last index and can't go up, and index 0 can't go down.
    const line = ({ zone, rect, lost, type, ...surface }: (typeof zones)[number], at: number) =>
      h('li', { class: 'item' },
        h('i', { class: 'finishes-colour', style: `background: ${colourOf(type)}` }),
        h('span', { class: 'grow' }, type.name, ' ', h('small', null, lost ? t('wfin.lost') : `${lenMark(rect.s1 - rect.s0, kit().units)} × ${lenMark(rect.v1 - rect.v0, kit().units)}, ${fmtArea(netRects({ ...surface, rect, lost }).reduce((sum, each) => sum + rectArea(each), 0), kit().units)}`)),
        small('wfin.up', upIcon, () => change((now) => withZoneMoved(now, wall.guid, side, zone.id, 'up')), at === zones.length - 1),
        small('wfin.down', downIcon, () => change((now) => withZoneMoved(now, wall.guid, side, zone.id, 'down')), !at),
        small('wfin.remove', removeIcon, () => change((now) => withoutZone(now, zone.id))));
    // A height at or above the wall's is kept as null, so the zone is tied to the top and not to a
    // number. On a wall of 2700, typing 1200 keeps 1200 and typing 2700 gives null.
    const high = lengthInput(up ?? wall.height, 'wfinup', (mm) => void (up = mm >= wall.height ? null : mm), { refused: () => say('', t('model.err.length')) });
    // The choice lives in the object shared with the face drawing, so both start from the same
    // finish, and it outlasts a redraw.
    const choose = selectInput(choices, drawing.type, 'wfintype', (id) => void (drawing.type = id));
    const add = () => {
      // The finish is looked up again at the click, because the stored id may no longer be
      // offered.
      const finish = offeredFinishes(kit().writer()).find(({ id }) => id === drawing.type);
      if (!finish) return say('', t('evfin.err.notype'));
      return change((now) => {
        // Ids are gathered from all faces, not just this one, since coverings are matched by zone
        // id across the whole model.
        const taken = now.faces.flatMap((each) => each.zones.map(({ id }) => id));
        const whole = up === null;
        // With a room from 0 to 2000 and a height of 1200 this gives a wainscot anchored at 'a',
        // d0 0, d1 2000, v1 1200 and top false. With no room and no height it is a full zone that
        // fills the face.
        const zone: Zone = { id: freshId(taken, 'zone'), name: t('evfin.zone.name', { n: zones.length + 1 }), kind: !whole ? 'wainscot' : part ? 'custom' : 'full', type: finish.id, ...(part ? { anchor: 'a', d0: part.s0, d1: part.s1 } : { anchor: 'fill', d0: 0, d1: 0 }), v0: 0, v1: up ?? wall.height, top: whole };
        // An offered finish need not be in the document yet. Its type goes in before the zone,
        // which refers to it by id.
        return withZone(now.types.some(({ id }) => id === finish.id) ? now : withType(now, typeOfFinish(finish)), wall.guid, side, zone);
      });
    };
    const drawOn = h('button', { type: 'button', class: 'button small', onclick: async () => (await import('./finish-face-ui')).openFinishFace(kit, wall.guid, side) }, t('wfin.draw'));
    return [h('div', { class: 'wall-finishes-face' },
      h('div', null,
        h('div', { class: 'line' }, h('b', { class: 'grow' }, row.name), sides),
        zones.length ? h('ul', { 'aria-label': t('wfin.zones') }, zones.map(line).reverse()) : h('p', { class: 'muted' }, t('wfin.bare'))),
      h('div', { class: 'stack' }, optionField(t('evfin.type'), choose), optionField(t('wfin.height'), high), h('div', { class: 'line' }, button('wfin.add', add), drawOn)))];
  }

  // ---- finishes and what is under them

  const edit = async (id?: string) => {
    // Waits for the dialog and then draws, whether or not something was changed in it.
    await (await import('./finishes-dialog-ui')).openFinishes(kit, id);
    draw();
  };

  function typesTab(): HTMLElement[] {
    // Measured by the rule for wall finishes. A finish in use shows its net area, any other just
    // its kind.
    const used = new Map(byFinish(wallFinishRows(readWallFinishes(kit().writer()), kit().writer())).map((each) => [each.type, each]));
    return [
      h('ul', { 'aria-label': t('wfin.tab.types') }, offeredFinishes(kit().writer()).map((finish) =>
        h('li', null, h('button', { type: 'button', class: 'item', 'data-tip': t('wfin.edit'), onclick: () => void edit(finish.id) },
          h('i', { class: 'finishes-colour', style: `background: ${colourOf(finish)}` }), h('span', { class: 'grow' }, finish.name), h('em', null, used.has(finish.id) ? fmtArea(used.get(finish.id)!.net, kit().units) : t(`fin.kind.${finish.kind}`)))))),
      h('div', { class: 'line' }, button('wfin.edit', () => edit())),
    ];
  }

  const table = ({ title, head, rows, total, note: more }: Pick<Schedule, 'title' | 'head' | 'rows' | 'total' | 'note'>) => [
    h('b', null, title),
    h('table', { class: 'table', 'aria-label': title },
      h('thead', null, h('tr', null, head.map((each) => h('th', null, each)))),
      h('tbody', null, rows.map((cells) => h('tr', null, cells.map((each) => h('td', null, each))))),
      total ? h('tfoot', null, h('tr', null, total.map((each) => h('td', null, each)))) : null),
    ...(more ? [h('p', { class: 'muted' }, more)] : []),
  ];

  function substratesTab(): HTMLElement[] {
    const w = kit().writer();
    // Layers of different finishes that agree in role, material and thickness share a row. If one
    // finish covers 20 m² and another 5 m² over the same layer, the row shows 25 m² and names
    // both.
    const under = new Map<string, { cells: string[]; area: number; volume: number; finishes: string[] }>();
    for (const { name, net, layers } of byFinish(wallFinishRows(readWallFinishes(w), w))) {
      for (const { role, material, thickness, volume } of layers.filter((layer) => layer.role !== 'finish')) {
        // Written as JSON so that the three values stay apart and can't run together into the same
        // key.
        const key = JSON.stringify([role, material, thickness]);
        const one = under.get(key) ?? { cells: [t(`fin.layer.${role}`), material, lenMark(thickness, kit().units)], area: 0, volume: 0, finishes: [] };
        under.set(key, { ...one, area: one.area + net, volume: one.volume + volume, finishes: [...one.finishes, name] });
      }
    }
    if (!under.size) return [empty('wfin.nounder', button('wfin.edit', () => edit()))];
    return table({
      title: t('wfin.tab.substrates'),
      head: [t('fin.layer'), t('fin.f.material'), t('fin.f.thickness'), t('fin.sch.area'), t('fin.sch.volume'), t('fin.sch.finishes')],
      rows: [...under.values()].map(({ cells, area, volume, finishes }) => [...cells, fmtArea(area, kit().units), cubic(volume), finishes.join(', ')]),
    });
  }

  function scheduleTab(): HTMLElement[] {
    const all = wallSchedules(kit());
    // The ids fix the order of the tables, and one that isn't there is skipped.
    const tables = ['wallfinishtotals', 'wallfinishrooms', 'wallfinishes'].flatMap((id) => (all[id] ? table(all[id]) : []));
    return tables.length ? tables : [empty('wfin.none')];
  }

  const BODIES = { face: faceTab, types: typesTab, substrates: substratesTab, schedule: scheduleTab };
  function draw(): void {
    // While the panel is out of sight, events cost nothing. Coming into sight draws it afresh, so
    // nothing that was passed over is missed.
    if (!seen) return;
    for (const each of tabs.children) each.setAttribute('aria-selected', String((each as HTMLElement).dataset.tab === tab));
    const reason = app.cur() ? '' : t('app.why.nomodel');
    // Replacing the body destroys the focused control, so its label is noted first and the new
    // control with that label gets the focus. A control without a label loses it.
    const focus = body.contains(document.activeElement) ? document.activeElement?.getAttribute('aria-label') : null;
    body.replaceChildren(...(reason ? [h('div', { class: 'empty' }, h('p', null, reason))] : BODIES[tab]()));
    // The label is escaped because it may hold quotes, which would break the selector.
    if (focus) body.querySelector<HTMLElement>(`[aria-label="${CSS.escape(focus)}"]`)?.focus({ preventScroll: true });
  }

  return {
    element,
    dispose: dispose(
      watchSight(element, () => {
        // Has to be set before the draw, which otherwise returns at once.
        seen = true;
        draw();
      }, () => (seen = false)),
      app.on('active', draw),
      app.on('edit', draw),
      app.on('selection', () => {
        // The chosen side belongs to the old wall, but the chosen room stays: if the new wall runs
        // along it too it is picked again, and if not `part` falls back.
        face = null;
        if (note || error.textContent) say('');
        // Only this tab depends on the selection, so the others aren't rebuilt.
        if (tab === 'face') draw();
      }),
    ),
  };
}
