/// The colour panel: colours the active model by a look or by the values of one field, and shows the colours
/// as a legend whose rows isolate their elements. Colours can be changed, kept in a file and opened again.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { colourSpace, onSpaceChange } from '../../../shell/look/space';
import { soon } from '../../../shell/workspace/soon';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { readViewLooks } from '../../views/records/looks';
import { ModelWriter } from '../../write/writer';
import { indexOf, readyIndex, wholeIndex } from '../index/entry-index';
import { fieldOptions, shownField, shownValue } from '../index/fields-ui';
import type { Field } from '../../model/index/property-index';
import { shownValue as measured } from '../../core/element-rows';
import { unitsOfModel } from '../../model/length-unit';
import { showOnly } from '../show-only';
import { watchSight } from '../../core/watch-sight';
import { applyScheme, colorByValue, readScheme, schemeOf, type ValueScheme } from './by-value';
import { colorsOf, type Legend, type LegendRow } from './legend';
import { applyLookScheme, lookBy, type LookScheme, lookSchemeOf } from './looks';
import { roomFields, roomsOf, scaleBy } from './room-scale';
import './colors.css';

declare module '../../core/state' {
  interface State {
    /**
     * Besides these it holds "room:" and a field's id while rooms are coloured, or "scale:loads"
     * while another panel's numbers are shown. `legendNow` chooses its way by these beginnings.
     */
    colorField?: string; // what the model is coloured by: empty, a field's id, "look:white" or "look:pastel"
    colorLegend?: Legend | null;
    colorScheme?: LookScheme | ValueScheme | null; // what the colours follow when they aren't the built-in ones
    /**
     * These are positions in `colorLegend.legend`, not keys, so they mean nothing under another
     * legend and are emptied when another colouring is chosen.
     */
    picked?: Set<number>; // legend rows whose elements are isolated
    lookGlass?: boolean; // glass keeps its own look in the white model
    colorRooms?: number[] | null; // keys of the rooms that a scale shows alone
    /// Colours rooms by numbers that another panel worked out; the rest of the model turns see-through.
    colorScale?: (legend: Legend, shown: { rooms: number[]; what: string }) => void;
    /// Ends the colouring that is on, for whoever paints the model otherwise.
    colorOff?: (quiet?: boolean) => void;
  }
}

const MOST_BYTES = 2_000_000; // of a scheme file
const ROOM = 'room:'; // before the field by which rooms are coloured
const LOOKS = ['pastel', 'white'] as const;
const [offIcon, saveIcon, openIcon] = iconNames('x', 'download', 'upload');

export interface ColorPanel {
  element: HTMLElement;
  actions: HTMLElement[]; // for the panel's heading
  /// Colours by "look:pastel", "look:white" or a field; an empty text switches the colours off.
  colorBy(what: string): Promise<void>;
  recolor(row: number, color: string): void;
  setGlass(on: boolean): void;
  isolateValue(row: number, add?: boolean): void;
  saveScheme(): Promise<void>;
  openScheme(file: Blob): Promise<void>;
  colorOff(quiet?: boolean): void;
  dispose: Dispose;
}

/**
 * What is coloured stands in `ST`, and the panel is drawn from it. An action first sets
 * `colorField`, `colorScheme` and `picked`, then calls `paint`, which works out the legend, hands
 * its colours to the viewer and draws the rows; `keep` stores a look with the project afterwards.
 * Indexes load asynchronously, so actions await `ready` before they paint, and check that the same
 * model is still active.
 */
export function createColorPanel(app: HalvynContext): ColorPanel {
  const { ST, t } = app;
  ST.lookGlass ??= true;
  const theme = () => (colourSpace() === 'model' ? 'dark' : 'light');
  let spacesWereOff = false; // before a scale showed the rooms
  const look = () => (ST.colorField?.startsWith('look:') ? ST.colorField.slice(5) : null);
  const storeys = () => (app.cur()?.model.storeys ?? []).map(({ name }) => name).reverse();

  /// All open models, the active one first: its units and its order of storeys count.
  const all = () => app.models.toSorted((a, b) => Number(b === app.cur()) - Number(a === app.cur()));
  const ready = async () => {
    for (const entry of app.models) await readyIndex(entry);
  };

  // ---- colouring

  /// The legend of what is chosen, over the model as it is now.
  const legendNow = (): Legend | null => {
    const entry = app.cur();
    if (!entry || !ST.colorField) return null;
    // The numbers behind such a scale came from another panel and can't be worked out again here,
    // so the legend that was handed over is given back as it is.
    if (ST.colorField.startsWith('scale:')) return ST.colorLegend ?? null;
    if (ST.colorField.startsWith(ROOM)) return roomLegend(entry, ST.colorField.slice(ROOM.length));
    const index = wholeIndex(all());
    const { colorScheme: scheme } = ST;
    // The scheme is asked before the name of the look, because an opened or recoloured look sets
    // both, and its own colours must win over the built-in ones.
    if (scheme) return 'look' in scheme ? applyLookScheme(index, scheme) : applyScheme(index, scheme);
    const name = look();
    if (name) return lookBy(index, name, { theme: theme(), keepGlass: ST.lookGlass });
    // Only the field "storey" gets an order of its own, the reverse of the model's list; all other
    // fields are sorted by their text.
    return colorByValue(index, ST.colorField, { theme: theme(), order: ST.colorField === 'storey' ? storeys() : [] });
  };
  const roomLegend = (entry: ModelEntry, field: string): Legend => {
    const index = indexOf(entry, { spaces: true });
    const { kind, label = '' } = index.fields.find(({ id }) => id === field) ?? {};
    const units = unitsOfModel(entry.ifc.api, entry.ifc.mid);
    const measure = kind === 'length' || kind === 'area' || kind === 'volume' ? kind : undefined;
    const show = (value: number) => {
      const { value: text, unit } = measured({ name: label, value, measure } as Parameters<typeof measured>[0], units);
      return unit ? `${text} ${unit}` : text;
    };
    const values = index.values(field);
    // Rooms without a number stay in, with undefined as their value, so that the scale knows of
    // every room and not just of the measured ones.
    const numbers = roomsOf(index).map((id) => [index.keyBase + id, values.get(id)] as const);
    return scaleBy(new Map(numbers.map(([key, value]) => [key, typeof value === 'number' ? value : undefined])), { theme: theme(), show });
  };
  /// Rooms are volumes that nobody sees otherwise, so they are shown for as long as the scale is.
  const showRooms = (rooms: number[]) => {
    // Notes only a change made here. If the spaces were visible already, `endScale` leaves them
    // visible.
    if (!ST.viewer.spacesOn) {
      spacesWereOff = true;
      ST.viewer.setSpacesVisible(true);
    }
    ST.colorRooms = rooms;
    showOnly(app, rooms, { ghost: true });
  };
  /// Whatever comes instead of a scale finds the model as it was.
  const endScale = () => {
    // `colorRooms` tells whether a scale is on; even an empty list counts, as it isn't null.
    // Without a scale this does nothing, so any colouring may call it first and an isolation made
    // elsewhere stays.
    if (!ST.colorRooms) return;
    ST.colorRooms = null;
    showOnly(app, null);
    if (spacesWereOff) ST.viewer.setSpacesVisible(false);
    spacesWereOff = false;
  };
  const applyScale = (legend: Legend, { rooms, what }: { rooms: number[]; what: string }) => {
    endScale();
    // Must stand before `paint`: for a field that begins with "scale:" `legendNow` returns
    // `colorLegend`, so the new legend has to be in place by then.
    Object.assign(ST, { colorField: 'scale:loads', colorLegend: legend, colorScheme: null, picked: new Set() });
    showRooms(rooms);
    paint();
    keep();
    app.status(t('color.scale.shown', { what }), false, true);
  };
  const paint = () => {
    ST.colorLegend = legendNow();
    ST.viewer.setColors(ST.colorLegend?.colorOf);
    draw();
  };
  /// The look that stands in the project, as text. Colours by values aren't kept.
  let kept = 'null';
  const lookNow = () => {
    const { colorLegend: legend, colorScheme: scheme } = ST;
    const name = legend && look();
    // Null for values, rooms and scales, so going from a look to one of these takes the stored
    // look away. `keepGlass` can be true only for the white look.
    return name ? { look: name, keepGlass: name === 'white' && !!legend.keepGlass, ...(scheme && 'look' in scheme && { scheme }) } : null;
  };
  /// Keeps the look with the project, once the action that chose it is over.
  const keep = soon(() => {
    // While an action is still running, it puts itself off and looks again later, so that what
    // gets stored is the state after the action.
    if (ST.busy) return keep();
    const now = lookNow();
    if (JSON.stringify(now) === kept) return;
    kept = JSON.stringify(now);
    globalThis.halvynViewLooks?.save3d(now);
  });
  /// Shows the look that a project kept. It comes out of a file, so it is read like a scheme of one.
  const restore = async (stored: Record<string, unknown>) => {
    const entry = app.cur();
    const name = LOOKS.find((each) => each === stored.look);
    if (!entry || !name) return;
    await ready();
    // Loading takes time. If another model became active meanwhile, or somebody has chosen colours
    // already, the stored look gives way.
    if (entry !== app.cur() || ST.colorField) return;
    // Turned back into text to pass through the same checks as a file. If it fails them, the look
    // is still shown, in its built-in colours.
    const read = stored.scheme ? readScheme(JSON.stringify(stored.scheme)) : null;
    const scheme = read?.ok && 'look' in read.scheme ? read.scheme : null;
    // For pastel the stored `keepGlass` is false whatever the switch said, so it counts only for
    // white. Otherwise restoring pastel would turn the glass switch off for the next white model.
    Object.assign(ST, { colorField: `look:${name}`, colorScheme: scheme, lookGlass: stored.keepGlass !== false || name !== 'white', picked: new Set() });
    paint();
    kept = JSON.stringify(lookNow());
  };
  /// Undo and redo take the look back and bring it again.
  const followKept = (entry: ModelEntry) => {
    const w = new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid);
    const stored = readViewLooks(w).get('3d') ?? null;
    if (JSON.stringify(stored) === kept) return;
    kept = JSON.stringify(stored);
    // `restore` does nothing while something is coloured, so the old look must go first. Colours
    // by values aren't a look: they stay, and `restore` then leaves them alone.
    if (look()) colorOff(true);
    if (stored) void restore(stored);
  };
  const colorBy = async (what: string) => {
    const entry = app.cur();
    if (!entry) return;
    if (!what) return colorOff();
    await ready();
    const rooms = what.startsWith(ROOM) ? await readyIndex(entry, { spaces: true }) : null;
    // The model may have changed during either wait. The old scale is ended only after this check,
    // so a choice that came too late changes nothing.
    if (entry !== app.cur()) return;
    endScale();
    Object.assign(ST, { colorField: what, colorScheme: null, picked: new Set() });
    if (rooms) showRooms(roomsOf(rooms).map((id) => rooms.keyBase + id));
    paint();
    keep();
  };
  // With `quiet` neither the store nor the status line hears of it. That matters when the active
  // model changes or an undo is followed: the colours go from the view, but the look in the
  // project must not be wiped.
  const colorOff = (quiet = false) => {
    if (!ST.colorField) return;
    endScale();
    Object.assign(ST, { colorField: '', colorLegend: null, colorScheme: null, picked: new Set() });
    ST.viewer.setColors(null);
    dispatchEvent(new Event('halvyn-scale-off'));
    draw();
    if (quiet) return;
    keep();
    app.status(t('color.cleared'), false, true);
  };

  const fieldNow = (): Field | undefined => {
    const entry = app.cur();
    const { colorScheme: scheme } = ST;
    // A scheme may name a field that the open models lack; its own description then serves, so the
    // scheme can still be saved or recoloured.
    return (entry && wholeIndex(all()).fields.find(({ id }) => id === ST.colorField)) ?? (scheme && 'field' in scheme ? (scheme.field as Field) : undefined);
  };
  /// The colours shown, as a scheme that outlives edits and changes of the theme.
  const schemeNow = (): LookScheme | ValueScheme | null => {
    const { colorLegend: legend } = ST;
    if (!legend) return null;
    if (legend.look) return lookSchemeOf(legend);
    const field = fieldNow();
    return field ? schemeOf(legend, field) : null;
  };
  const recolor = (row: number, color: string) => {
    const { colorLegend: legend } = ST;
    if (!legend?.legend[row]) return;
    const rows = legend.legend.with(row, { ...legend.legend[row], color });
    ST.colorLegend = { ...legend, legend: rows, colorOf: colorsOf(rows) };
    // A scale has no scheme to carry the new colour, so the changed legend itself goes to the
    // viewer, without `paint`, which would work the legend out anew.
    if (legend.kind === 'scale') {
      ST.viewer.setColors(ST.colorLegend.colorOf);
      return draw();
    }
    // Read from the legend changed just above. `paint` then rebuilds the legend from this scheme,
    // so the new colour outlasts later edits.
    ST.colorScheme = schemeNow();
    paint();
    keep();
    app.status(t('color.scheme.changed'), false, true);
  };
  const setGlass = (on: boolean) => {
    if (!look()) return;
    ST.lookGlass = on;
    // `applyLookScheme` gets no separate glass setting, so the scheme has to carry it too;
    // otherwise the switch would have no effect on a look with its own colours.
    if (ST.colorScheme && 'look' in ST.colorScheme) ST.colorScheme = { ...ST.colorScheme, keepGlass: on };
    paint();
    keep();
  };

  // ---- files

  const saveScheme = async () => {
    const scheme = ST.colorScheme ?? schemeNow();
    if (!scheme) return;
    const label = 'look' in scheme ? t(`color.look.${scheme.look}`) : scheme.field.label;
    // Characters that file names can't hold become one space per run: "Fire/Rating" gives "Fire
    // Rating colors.json". A label with nothing left falls back to "colors".
    const name = `${label.replace(/[\\/:*?"<>|]+/g, ' ').trim().slice(0, 80) || 'colors'} colors.json`;
    const saved = await app.host.download(`${JSON.stringify(scheme, null, 2)}\n`, name, 'application/json');
    if (saved) app.status(t('color.scheme.saved', { name: saved }), false, true);
  };
  const openScheme = async (file: Blob) => {
    const entry = app.cur();
    if (!entry) return;
    // The size is checked before the text is read, so an oversized file is never loaded; it ends
    // in the same message as one that can't be understood.
    const read = file.size > MOST_BYTES ? null : readScheme(await file.text());
    if (!read?.ok) return app.status(t('color.scheme.bad'), true);
    const { scheme } = read;
    await ready();
    endScale();
    Object.assign(ST, { colorField: fieldOf(scheme), colorScheme: scheme, picked: new Set() });
    if ('look' in scheme) ST.lookGlass = scheme.keepGlass;
    paint();
    keep();
    if ('look' in scheme) return app.status(t('color.look.opened', { look: t(`color.look.${scheme.look}`) }), false, true);
    const field = scheme.field.label || scheme.field.id;
    const { legend = [], missing, unmatched } = ST.colorLegend ?? {};
    if (missing) return app.status(t('color.scheme.missing', { field }), true);
    const n = legend.filter((row) => row.count && !row.none && !row.outside).length;
    app.status(t('color.scheme.opened', { field, n }) + (unmatched ? ` ${t('color.scheme.unmatched', { n: unmatched })}` : ''), false, true);
  };

  // ---- the legend

  const rowName = (row: LegendRow): string => {
    if (row.none) return t('color.none');
    if (row.outside) return t('color.outside');
    // Shows how many different values were gathered here, which can be far fewer than the row's
    // elements.
    if (row.other) return t('color.other', { n: ST.colorLegend?.unmatched ?? row.count });
    if (ST.colorLegend?.look) return t(row.kind ? `color.kind.${row.kind}` : 'color.look.white');
    return ST.colorLegend?.kind === 'range' || ST.colorLegend?.kind === 'scale' ? row.label : shownValue(ST.colorField ?? '', row.value);
  };
  const isolateValue = (at: number, add = false) => {
    const rows = ST.colorLegend?.legend ?? [];
    if (!rows[at]) return;
    const picked = new Set(add ? ST.picked : []);
    // pressing the only shown row again shows everything
    if (picked.has(at) || (!add && ST.picked?.size === 1 && ST.picked.has(at))) picked.delete(at);
    else picked.add(at);
    ST.picked = picked;
    const keys = [...picked].flatMap((each) => rows[each].keys);
    // With nothing picked, a scale goes back to its rooms rather than to the whole model; without
    // a scale, null lifts the isolation.
    showOnly(app, keys.length ? keys : (ST.colorRooms ?? null), { ghost: !!ST.colorRooms });
    draw();
    if (keys.length) app.status(t('color.isolated', { n: keys.length, value: rowName(rows[at]) }));
    else app.status(t('color.shown.all'));
  };

  const choice = h('select', { class: 'select', 'aria-label': t('color.by'), onchange: () => void app.guard(() => colorBy(choice.value)) });
  const tool = (name: string, label: string, run: () => unknown) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name, 'small'));
  const off = tool(offIcon, t('color.off'), () => colorOff());
  const save = tool(saveIcon, t('color.scheme.save'), () => void app.guard(saveScheme));
  const picker = h('input', { type: 'file', accept: '.json,application/json', hidden: true });
  picker.onchange = () => {
    const [file] = picker.files ?? [];
    if (file) void app.guard(() => openScheme(file));
    // Emptied so that choosing the same file again fires a change event; the browser fires none
    // when the value stays the same.
    picker.value = '';
  };
  const open = tool(openIcon, t('color.scheme.open'), () => picker.click());
  const glass = h('input', { type: 'checkbox', role: 'switch', class: 'switch', onchange: () => setGlass(glass.checked) });
  const glassRow = h('label', { class: 'field check' }, glass, h('span', null, t('color.glass')));
  const list = h('ul', { class: 'legend', 'aria-label': t('color.title') });
  const empty = h(
    'div',
    { class: 'empty' },
    icon('palette'),
    h('p', null, t('color.empty')),
    h('button', { type: 'button', class: 'button', onclick: () => void app.guard(() => colorBy('look:pastel')) }, t('color.look.pastel')),
  );
  const element = h('div', { class: 'colors' }, h('div', { class: 'by' }, choice, picker), glassRow, list, empty);

  const fillChoice = async () => {
    const entry = app.cur();
    if (entry) await ready();
    const fields = entry ? wholeIndex(all()).fields : [];
    if (entry !== app.cur()) return;
    const chosen = ST.colorField ?? '';
    const ofRooms = entry ? roomFields(await readyIndex(entry, { spaces: true })) : [];
    // Checked again after the second wait, or a slow index of one model could fill the list with
    // its rooms after another became active.
    if (entry !== app.cur()) return;
    const known = fields.filter(({ id }) => id !== 'guid');
    const looks = LOOKS.map((name) => h('option', { value: `look:${name}`, selected: chosen === `look:${name}` }, t(`color.look.${name}`)));
    choice.replaceChildren(
      h('option', { value: '', selected: !chosen }, t('color.nothing')),
      h('optgroup', { label: t('color.looks') }, looks),
      ...(ofRooms.length ? [h('optgroup', { label: t('color.rooms') }, ofRooms.map((field) => h('option', { value: ROOM + field.id, selected: chosen === ROOM + field.id }, shownField(field))))] : []),
      ...fieldOptions(known, /^(look|room|scale):/.test(chosen) ? '' : chosen),
    );
  };
  const draw = () => {
    const { colorLegend: legend } = ST;
    // The rows are replaced below, which would drop the keyboard focus. The row's position is
    // remembered here, and the new button at that position gets the focus back.
    const focused = document.activeElement instanceof HTMLElement && list.contains(document.activeElement) ? document.activeElement.dataset.row : undefined;
    if (choice.value !== (ST.colorField ?? '')) void fillChoice();
    off.hidden = !legend;
    save.hidden = !legend || legend.kind === 'scale';
    empty.hidden = !!legend;
    glassRow.hidden = legend?.look !== 'white';
    glass.checked = !!ST.lookGlass;
    list.hidden = !legend;
    list.replaceChildren(
      ...(legend?.legend ?? []).map((row, at) => {
        const name = rowName(row);
        const color = h('input', { type: 'color', value: row.color, 'aria-label': t('color.change', { name }), 'data-tip': t('color.change', { name }), onchange: () => recolor(at, color.value) });
        const shown = h(
          'button',
          { type: 'button', 'data-row': at, 'aria-pressed': !!ST.picked?.has(at), 'data-tip': t('color.row.tip'), disabled: !row.count, onclick: (event) => isolateValue(at, event.ctrlKey || event.metaKey || event.shiftKey) },
          h('span', null, name),
          h('em', null, String(row.count)),
        );
        return h('li', { class: 'item', 'aria-current': !!ST.picked?.has(at) }, color, shown);
      }),
    );
    if (focused) list.querySelector<HTMLElement>(`[data-row="${focused}"]`)?.focus({ preventScroll: true });
  };

  const follow = soon(() => {
    if (!ST.colorField || !app.cur()) return;
    const before = ST.colorLegend;
    const now = legendNow();
    ST.colorLegend = now;
    // The legend is renewed after each change, since counts and names may differ, but the viewer
    // is bothered only when an element's colour changed.
    if (!sameColors(before, now)) ST.viewer.setColors(now?.colorOf);
    draw();
  });
  draw();
  ST.colorOff = colorOff;
  ST.colorScale = applyScale;
  return {
    element,
    actions: [off, save, open],
    colorBy,
    recolor,
    setGlass,
    isolateValue,
    saveScheme,
    openScheme,
    colorOff,
    dispose: dispose(
      app.on('active', () => {
        colorOff(true);
        // What is stored belongs to the model that was active before. Starting from 'null' keeps
        // the comparison from mistaking the old model's look for the new one's.
        kept = 'null';
        if (globalThis.halvynViewLooks) globalThis.halvynViewLooks.restore = (stored) => void restore(stored);
        if (element.checkVisibility()) void fillChoice();
      }),
      watchSight(element, () => void fillChoice()),
      app.on('edit', ({ entry, how }) => {
        if (how !== 'done') followKept(entry);
        follow();
      }),
      app.on('models', follow),
      app.on('models', draw),
      onSpaceChange(follow),
    ),
  };
}

/// What a scheme colours by, as the choice names it.
const fieldOf = (scheme: LookScheme | ValueScheme): string => ('look' in scheme ? `look:${scheme.look}` : scheme.field.id);

function sameColors(a: Legend | null | undefined, b: Legend | null): boolean {
  // With a legend missing on either side, or different sizes, only null against null counts as the
  // same. With equal sizes one pass over `a` is enough: a key that `b` lacks gives undefined,
  // which differs from the colour.
  if (!a || !b || a.colorOf.size !== b.colorOf.size) return a === b;
  for (const [key, color] of a.colorOf) if (b.colorOf.get(key) !== color) return false;
  return true;
}

export function installColors(app: HalvynContext, panel: ColorPanel): Dispose {
  // An empty text means that the command can run; any other text is the reason why it can't.
  const model = () => (app.cur() ? '' : app.t('app.why.nomodel'));
  return dispose(
    panel.dispose,
    app.palettes.add({ id: 'colors', label: 'color.title', icon: 'palette', side: 'left', with: 'model', element: panel.element, actions: panel.actions }),
    app.commands.add({
      id: 'model.colors',
      label: 'color.open',
      tip: 'color.open.tip',
      icon: 'palette',
      why: model,
      // The panel is revealed first, then the choice of fields gets the focus, so the keyboard can
      // go on from there. Without a workspace nothing happens.
      run: () => app.ST.workspace?.reveal('colors')?.querySelector('select')?.focus(),
    }),
    app.ribbon.add({ id: 'model.colors', group: 'look' }),
    app.ribbon.add({ id: 'model.colors', group: 'data', big: true }),
  );
}
