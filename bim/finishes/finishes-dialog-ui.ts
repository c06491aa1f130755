/// The Finishes dialog: what finishes there are, which room has which, and what has to be ordered. Nothing is written
/// before it is saved.

import { typedNumber } from '../../base/typed-number';
import { openDialog, type Dialog } from '../../shell/dialogs/dialog';
import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { fmtArea, getDisplayUnits, lenMark } from '../core/units';
import { wordsOf } from '../core/words-of';
import { readMethodSetting, measureCtx } from '../model/measuring/setting';
import { lengthInput, optionField, selectInput } from '../plan/draw/fields';
import type { DrawKit } from '../plan/draw/kit';
import { loopReader } from '../walls/loops/storey-loops';
import { importedRooms } from './imported-rooms';
import { CASING_DEFAULTS, casingsOf, COAT_DEFAULTS, type Can, type Coat } from './paint';
import { freshId, offeredFinishes } from './project-finishes';
import { casingInputs, finishData, readFinishes, saveFinishesOp } from './room-finish-model';
import { cleanFinishes, FINISH_KINDS, FLOOR_PATTERNS, SURFACES, type Finish, type FinishesDoc, type Surface } from './room-finishes';
import { MATCHES, ROLL_DEFAULTS, type Roll } from './rolls';
import { TILE_DEFAULTS, type Tile } from './tiles';
import { colourOf } from './wall-finish-model';
import { ROLE_LIST, type FinishLayer } from './wall-finishes';
import './finishes.css';

const UNDER = ROLE_LIST.filter((role) => role !== 'finish');

/// With one of them chosen, or the first.
export function openFinishes(kit: () => DrawKit, first?: string): Promise<unknown> {
  // The whole state lives in this call: the draft, the id of the finish shown and the can sizes as
  // typed. A control writes its change into the draft and has the parts that depend on it drawn
  // anew from there.
  const { t } = kit();
  const w = kit().writer();
  const data = kit().S.data;
  if (!data) return Promise.resolve();
  // a copy, which only saving makes the project's
  const draft: FinishesDoc = structuredClone({ ...readFinishes(w), finishes: offeredFinishes(w) });
  let current = first ?? draft.finishes[0]?.id ?? '';
  // Every change of a finish rebuilds its boxes, so the text is kept here to be shown again just
  // as it was, even where a part of it can't be read as a number.
  let cans = ''; // as typed
  const loopsOf = loopReader(w, data.levels);
  const theirs = importedRooms(w, data.levels);
  const measure = measureCtx(data, readMethodSetting(w).method, t);
  const units = getDisplayUnits();
  const message = h('p', { class: 'finishes-message', role: 'alert' });
  const list = h('ul', { class: 'finishes-list', role: 'listbox', 'aria-label': t('fin.sec.finishes') });
  const fields = h('div', { class: 'finishes-fields' });
  const rooms = h('div', { class: 'finishes-rooms' });
  const casings = h('div', { class: 'finishes-casings' });
  const refused = () => void (message.textContent = t('model.err.length'));

  // The draft is cleaned first, since it can hold half-finished input; errors are left for save to
  // tell. Each redraw of the fields calculates anew, while the loop reader and the measuring
  // context are shared by all calls.
  const totals = () => finishData(w, cleanFinishes(draft).doc, data, loopsOf, measure).result.totals;
  const canText = (all: readonly Can[]) => all.map(({ size, count }) => `${count} × ${size} l`).join(', ');
  /// What of a finish has to be ordered, in words.
  const summary = ({ id }: Finish): string => {
    // A finish without a total is told as unused. For the others, parts that are 0 or missing turn
    // into empty strings, which the filter takes out before joining, so no stray dots remain.
    const total = totals().find(({ finish }) => finish === id);
    if (!total) return t('fin.unused');
    const { area, tiles, paint, materials, rolls, reveals } = total;
    return [
      fmtArea(area, units),
      tiles ? t('fin.sum.tiles', { n: tiles }) : '',
      rolls?.rolls ? t('fin.sum.rolls', { n: rolls.rolls }) : '',
      reveals ? t('fin.sum.reveals', { length: lenMark(reveals, units) }) : '',
      paint ? t('fin.sum.paint', { litres: paint.litres.toFixed(1), cans: canText(paint.cans) }) : '',
      paint?.primer ? t('fin.sum.primer', { litres: paint.primer.toFixed(1), cans: canText(paint.primerCans) }) : '',
      materials ? t('fin.sum.materials', { adhesive: Math.ceil(materials.adhesive ?? 0), grout: Math.ceil(materials.groutKg ?? 0) }) : '',
    ].filter(Boolean).join(' · ');
  };

  function drawList(): void {
    list.replaceChildren(
      ...draft.finishes.map((finish) =>
        h('li', { class: 'item', role: 'option', tabIndex: 0, 'aria-selected': finish.id === current, onclick: () => pick(finish.id), onkeydown: (event: KeyboardEvent) => void (event.key === 'Enter' && (event.preventDefault(), pick(finish.id))) },
          h('i', { class: 'finishes-colour', style: `background: ${colourOf(finish)}` }), h('span', null, finish.name || '–'), h('em', null, t(`fin.kind.${finish.kind}`))),
      ),
    );
  }
  const pick = (id: string) => {
    current = id;
    // The typed can sizes belong to the finish being left and have to go before draw, or the next
    // paint would show them as its own.
    cans = '';
    draw();
  };
  const draw = () => {
    drawList();
    drawFields();
    drawRooms();
    drawCasings();
  };

  /// A box for a number; what can't be read stays until it is saved, and is told then.
  const number = (label: string, value: number, take: (value: number) => void, unit = '') => {
    // Shows at most three decimals, 0.12345 as 0.123, but rounds only what is shown: unless the
    // box is changed, the draft keeps the full value.
    const input = h('input', { value: String(Math.round(value * 1000) / 1000), inputMode: 'decimal', onchange: () => take(typedNumber(input.value)) });
    return optionField(t(label), h('span', { class: 'unit-input' }, input, unit ? h('i', null, unit) : null));
  };
  const tick = (label: string, on: boolean, take: (on: boolean) => void) => {
    const box = h('input', { type: 'checkbox', checked: on, onchange: () => take(box.checked) });
    return optionField(t(label), box);
  };

  function drawFields(): void {
    const finish = draft.finishes.find(({ id }) => id === current);
    if (!finish) return fields.replaceChildren();
    // Writes into the finish in the draft and draws everything, since the name shows in the list
    // and in the choices for rooms, too. The merge is shallow: a tile, coat or roll has to be
    // passed whole, which is why each group of fields spreads the old one into its change.
    const set = (changes: Partial<Finish>) => {
      Object.assign(finish, changes);
      draw();
    };
    const name = h('input', { class: 'input', value: finish.name, onchange: () => set({ name: name.value.trim() }) });
    const colour = h('input', { type: 'color', value: colourOf(finish), onchange: () => set({ color: colour.value }) });
    const length = (label: string, key: string, value: number, take: (mm: number) => void) => optionField(t(label), lengthInput(value, `fin${key}`, take, { zero: true, refused }));
    // Choosing a kind keeps its own data and sets that of the other kinds to undefined. From tile
    // to paint, the tile is gone and the coat starts with COAT_DEFAULTS; back at tile, it starts
    // again with 197 × 197 mm and a joint of 3, not with what was typed before.
    const own = [
      optionField(t('plan.sched.name'), name),
      optionField(t('fin.f.kind'), selectInput(FINISH_KINDS.map((kind) => [kind, t(`fin.kind.${kind}`)]), finish.kind, 'finkind', (kind) =>
        set({ kind: kind as Finish['kind'], tile: kind === 'tile' ? (finish.tile ?? { w: 197, h: 197, joint: 3 }) : undefined, coat: kind === 'paint' ? (finish.coat ?? COAT_DEFAULTS) : undefined, roll: kind === 'wallpaper' ? (finish.roll ?? ROLL_DEFAULTS) : undefined }))),
      optionField(t('fin.f.colour'), colour),
      length('fin.f.thickness', 't', finish.thickness, (thickness) => set({ thickness })),
    ];
    return fields.replaceChildren(...own, ...(finish.tile ? tileFields(finish, finish.tile, set, length) : []), ...(finish.coat ? coatFields(finish.coat, set) : []), ...(finish.roll ? rollFields(finish.roll, set, length) : []), underFields(finish, set), h('p', { class: 'finishes-sum', role: 'status' }, summary(finish)));
  }

  function tileFields(finish: Finish, tile: Tile, set: (changes: Partial<Finish>) => void, length: (label: string, key: string, value: number, take: (mm: number) => void) => HTMLElement): HTMLElement[] {
    const change = (changes: Partial<Tile>) => set({ tile: { ...tile, ...changes } });
    // Where adhesive, density or pack is missing, the default is shown but not written into the
    // draft until the box is changed. The pattern goes through set, because it belongs to the
    // finish and not to the tile.
    return [
      length('fin.f.tilew', 'w', tile.w, (mm) => change({ w: mm })),
      length('fin.f.tileh', 'h', tile.h, (mm) => change({ h: mm })),
      length('fin.f.joint', 'j', tile.joint, (joint) => change({ joint })),
      optionField(t('evfin.f.pattern'), selectInput(FLOOR_PATTERNS.map((each) => [each, t(`fin.pattern.${each}`)]), finish.pattern, 'finpattern', (pattern) => set({ pattern: pattern as Finish['pattern'] }))),
      number('fin.f.adhesive', tile.adhesive ?? TILE_DEFAULTS.adhesive, (adhesive) => change({ adhesive }), 'kg/m²'),
      number('fin.f.density', tile.density ?? TILE_DEFAULTS.density, (density) => change({ density }), 'kg/m³'),
      number('fin.f.pack', tile.pack ?? TILE_DEFAULTS.pack, (pack) => change({ pack })),
      tick('fin.f.offcuts', !!tile.offcuts, (offcuts) => change({ offcuts })),
      tick('fin.f.directed', !!tile.directed, (directed) => change({ directed })),
    ];
  }

  function rollFields(roll: Roll, set: (changes: Partial<Finish>) => void, length: (label: string, key: string, value: number, take: (mm: number) => void) => HTMLElement): HTMLElement[] {
    const change = (changes: Partial<Roll>) => set({ roll: { ...roll, ...changes } });
    // A repeat above 0 typed while the match is none turns the match to straight in the same
    // change, so 530 sets both. A match chosen earlier is kept, and going back to 0 leaves the
    // match as it is.
    return [
      length('fin.f.rollwidth', 'rw', roll.width, (width) => change({ width })),
      length('fin.f.rolllength', 'rl', roll.length, (long) => change({ length: long })),
      length('fin.f.repeat', 'rr', roll.repeat, (repeat) => change({ repeat, ...(repeat > 0 && roll.match === 'none' && { match: 'straight' }) })),
      optionField(t('fin.f.match'), selectInput(MATCHES.map((each) => [each, t(`fin.match.${each}`)]), roll.match, 'finmatch', (match) => change({ match: match as Roll['match'] }))),
      length('fin.f.trim', 'rt', roll.trim, (trim) => change({ trim })),
    ];
  }

  /// The layers between the wall and the finish.
  function underFields({ under = [] }: Finish, set: (changes: Partial<Finish>) => void): HTMLElement {
    // Array.with gives a copy, so the old layers stay as they are until set swaps them, and it
    // throws for an index outside the array. The index held by each row is right because a change
    // rebuilds all the rows.
    const change = (at: number, changes: Partial<FinishLayer>) => set({ under: under.with(at, { ...under[at], ...changes }) });
    const rows = under.map(({ role, material, thickness }, i) => {
      const name = h('input', { class: 'input', value: material, placeholder: t('fin.f.material'), 'aria-label': t('fin.f.material'), onchange: () => change(i, { material: name.value.trim() }) });
      const choose = selectInput(UNDER.map((each) => [each, t(`fin.layer.${each}`)]), role, `finrole${i}`, (each) => change(i, { role: each as FinishLayer['role'] }));
      choose.setAttribute('aria-label', t('fin.layer'));
      const thick = lengthInput(thickness, `finu${i}`, (mm) => change(i, { thickness: mm }), { zero: true, refused });
      thick.querySelector('input')?.setAttribute('aria-label', t('fin.f.thickness'));
      const remove = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('fin.remove'), 'data-tip': t('fin.remove'), onclick: () => set({ under: under.toSpliced(i, 1) }) }, icon('x', 'small'));
      return h('div', { class: 'line' }, choose, name, thick, remove);
    });
    // New layers go through the first three roles of UNDER in order: the first gets index 0, the
    // second 1, the third and later ones 2. The list needs at least three roles for that.
    const addLayer = h('button', { type: 'button', class: 'button small', onclick: () => set({ under: [...under, { role: UNDER[Math.min(under.length, 2)], material: '', thickness: 0 }] }) }, t('fin.layer.add'));
    return h('div', { class: 'finishes-under' }, rows, addLayer);
  }

  function coatFields(coat: Coat, set: (changes: Partial<Finish>) => void): HTMLElement[] {
    const change = (changes: Partial<Coat>) => set({ coat: { ...coat, ...changes } });
    const sizes = h('input', {
      class: 'input', value: cans || coat.cans.join('; '),
      onchange() {
        // Has to come before change, which redraws at once and builds the box anew from cans.
        cans = sizes.value;
        change({ cans: sizes.value.split(';').map((each) => typedNumber(each)) });
      },
    });
    // The primer's cover appears only with the primer ticked; unticking hides the box but keeps
    // the value in the coat.
    return [
      number('fin.f.coats', coat.coats, (coats) => change({ coats })),
      number('fin.f.cover', coat.cover, (cover) => change({ cover }), 'm²/l'),
      tick('fin.f.primer', coat.primer, (primer) => change({ primer })),
      ...(coat.primer ? [number('fin.f.primercover', coat.primerCover, (primerCover) => change({ primerCover }), 'm²/l')] : []),
      number('fin.f.paintwaste', coat.waste, (waste) => change({ waste }), '%'),
      optionField(t('fin.f.cans'), sizes),
    ];
  }

  function drawRooms(): void {
    // Rooms of the model that have a key come first, then the imported ones; from here on both are
    // handled by guid.
    const all = [...data!.derived.spaces.filter(({ key }) => key), ...theirs];
    const finishes = [['', '–'], ...draft.finishes.map(({ id, name }) => [id, name] as const)] as const;
    // Takes the surface out of the room's entry and puts it back only for a real id, so choosing
    // the dash leaves no key behind, not an empty one. The fields are drawn again for their sum;
    // the list and the casings show nothing of what rooms have.
    const choose = (guids: readonly string[], surface: Surface, id: string) => {
      for (const guid of guids) {
        const { [surface]: _, ...rest } = draft.rooms[guid] ?? {};
        draft.rooms[guid] = id ? { ...rest, [surface]: id } : rest;
      }
      drawFields();
      drawRooms();
    };
    const cell = (guids: readonly string[], surface: Surface, name: string) => {
      // A room without a choice counts as empty, so three rooms with a, a and none give a set of
      // two, and the cell shows the entry for several. That entry has the value *, which is
      // ignored when chosen, so it overwrites no room.
      const now = new Set(guids.map((guid) => draft.rooms[guid]?.[surface] ?? ''));
      const several = now.size > 1;
      const select = selectInput([...(several ? [['*', t('fin.several')] as const] : []), ...finishes], several ? '*' : [...now][0] ?? '', `fin${surface}`, (id) => id !== '*' && choose(guids, surface, id));
      select.setAttribute('aria-label', `${name}, ${t(`fin.surface.${surface}`)}`);
      return h('td', null, select);
    };
    const row = (name: string, guids: readonly string[]) => h('tr', null, h('th', { scope: 'row' }, name), SURFACES.map((surface) => cell(guids, surface, name)));
    rooms.replaceChildren(
      all.length
        ? h('table', { class: 'finishes-table' },
            h('thead', null, h('tr', null, h('th', null, t('fin.sec.rooms')), SURFACES.map((surface) => h('th', null, t(`fin.surface.${surface}`))))),
            h('tbody', null, all.length > 1 ? row(t('fin.allrooms'), all.map(({ guid }) => guid)) : null, all.map(({ guid, number: no, name }) => row(`${no} ${name}`.trim(), [guid]))))
        : h('p', null, t('fin.norooms')),
    );
  }

  function drawCasings(): void {
    const { casings: now } = draft;
    const set = (changes: Partial<typeof CASING_DEFAULTS> | null) => {
      // Null takes the casings out. Otherwise later parts win: the defaults, then what is there,
      // then the change. Ticking the box passes an empty change and so starts from the defaults;
      // values from before an untick are gone.
      draft.casings = changes && { ...CASING_DEFAULTS, ...draft.casings, ...changes };
      drawCasings();
    };
    const length = (label: string, key: 'width' | 'stock' | 'frame') => optionField(t(label), lengthInput(now![key], `fin${key}`, (mm) => set({ [key]: mm }), { refused }));
    const result = now && casingsOf(casingInputs(data!), now);
    casings.replaceChildren(
      h('b', null, t('fin.sec.casings')),
      tick('fin.f.casings', !!now, (on) => set(on ? {} : null)),
      ...(now && result
        ? [
            length('fin.f.casingwidth', 'width'), length('fin.f.casingstock', 'stock'), length('fin.f.framedepth', 'frame'),
            tick('fin.f.casingwindows', now.windows, (windows) => set({ windows })),
            h('p', { class: 'finishes-sum', role: 'status' }, t('fin.sum.casings', { n: result.rows.length, length: lenMark(result.length, units), pieces: result.pieces })),
          ]
        : [h('span', { class: 'finishes-sum' }, t('fin.sec.casings.hint'))]),
    );
  }

  const add = () => {
    // Goes by the ids in the draft, so that finishes added but not yet saved count too.
    const id = freshId(draft.finishes.map((finish) => finish.id), 'finish');
    // The shared COAT_DEFAULTS can go in uncopied because coatFields replaces the coat and never
    // writes into it.
    draft.finishes.push({ id, name: t('fin.new'), kind: 'paint', thickness: 0, pattern: 'grid', coat: COAT_DEFAULTS });
    pick(id);
  };
  const remove = () => {
    draft.finishes = draft.finishes.filter(({ id }) => id !== current);
    pick(draft.finishes[0]?.id ?? '');
  };
  // Answers whether the draft was saved. Errors found by cleaning stop it before the commit, and
  // the first of them is told. The message is set once commit has returned, from what onError left
  // in why; without an error that is empty.
  const save = (): boolean => {
    message.textContent = '';
    const { doc, errors } = cleanFinishes(draft);
    if (errors.length) {
      message.textContent = t(`fin.err.${errors[0].code}`, { at: errors[0].at });
      return false;
    }
    let why = '';
    const done = kit().commit(saveFinishesOp(doc), { label: t('fin.undo'), verb: t('model.verb.changed'), onError: (error) => void (why = wordsOf(error)) });
    message.textContent = why;
    if (done) kit().status(t('fin.saved', { n: Object.keys(doc.rooms).length }));
    return !!done;
  };

  draw();
  const dialog: Dialog = openDialog({
    title: t('fin.title'),
    size: 'wide',
    class: 'finishes-dialog',
    content: [
      h('div', { class: 'finishes-top' },
        h('div', { class: 'finishes-side' }, list, h('div', { class: 'line' },
          h('button', { type: 'button', class: 'button small', onclick: add }, t('fin.add')),
          h('button', { type: 'button', class: 'button small', onclick: remove }, t('fin.remove')))),
        fields),
      rooms, casings, message,
    ],
    buttons: [{ id: 'save', label: t('fin.save') }],
    // Any button but save is accepted with nothing written. For save, the answer is that of
    // save(), so a refused draft isn't accepted.
    accept: (button) => button !== 'save' || save(),
  });
  return dialog.closed;
}

