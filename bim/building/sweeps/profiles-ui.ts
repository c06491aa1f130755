/// The editor of sweep profiles: the list that the project offers, and one profile drawn large, whose corners are
/// dragged. Nothing changes in the model before it is saved; what is not saved yet waits here until the page closes.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { wordsOf } from '../../core/words-of';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import {
  cleanProfile, flattenLoop, profileFromLine, profileFromText, PROFILES_FILE, profilesText, allProfiles, startingProfiles, validateProfile, type SweepProfile,
} from '../../walls/profiles';
import { closedLine } from './drawn-lines';
import { saveProfilesOp } from './sweeps';
import './profiles.css';

const [addIcon, lineIcon, inIcon, outIcon] = iconNames('plus', 'polygon', 'upload', 'download');
const SVG = 'http://www.w3.org/2000/svg';
const FILES = [{ description: 'JSON', extensions: ['.json'] }];
const [WIDE, HIGH] = [360, 290]; // px of the drawing

/// What of the drawing's plane is shown, in mm.
export function fitProfile({ loops, insert }: Pick<SweepProfile, 'loops' | 'insert'>): { x: number; y: number; w: number; h: number } {
  const points = [insert, ...loops.flatMap((loop) => (loop.length ? flattenLoop(loop) : []))];
  // Zero is part of both spans and they reach at least to 20, so an empty profile still gives an
  // area to draw in.
  const span = (axis: 0 | 1) => [Math.min(0, ...points.map((p) => p[axis])), Math.max(20, ...points.map((p) => p[axis]))];
  const [[x0, x1], [y0, y1]] = [span(0), span(1)];
  const margin = 0.18 * Math.max(x1 - x0, y1 - y0, 40);
  let [w, high] = [x1 - x0 + 2 * margin, y1 - y0 + 2 * margin];
  const middle = [(x0 + x1) / 2, (y0 + y1) / 2];
  // The side that is too short for 360:290 is widened about the middle. A section of 20 by 80 has
  // a margin of 0.18 * 80 = 14.4, so it takes 48.8 by 108.8, and becomes about 135 by 108.8.
  if (w / high < WIDE / HIGH) w = (high * WIDE) / HIGH;
  else high = (w * HIGH) / WIDE;
  return { x: middle[0] - w / 2, y: middle[1] - high / 2, w, h: high };
}

/// Profiles that were changed and not saved, by model and profile.
const unsaved = new WeakMap<object, Map<string, SweepProfile>>();

/// `taken` hears of the profile that was saved last.
export function openProfiles(app: HalvynContext, kit: DrawKit, chosen: string, taken: (id: string) => void): void {
  const { t } = app;
  // Kept as JSON text, since a profile counts as an untouched starter only if its text is
  // identical, order of the keys included.
  const starters = new Map(startingProfiles().map((profile) => [profile.id, JSON.stringify(profile)]));
  let profiles = allProfiles(kit.writer());
  const model = app.cur() ?? app;
  const drafts = unsaved.get(model) ?? new Map<string, SweepProfile>();
  unsaved.set(model, drafts);
  // The model's profiles in their order, each replaced by its draft if it has one, then the drafts
  // that the model does not know.
  const offered = () => [...profiles, ...[...drafts.values()].filter((each) => !profiles.some(({ id }) => id === each.id))].map((each) => drafts.get(each.id) ?? each);
  // A copy, so that dragging a corner does not alter the profile in the list it came from.
  let draft = structuredClone(offered().find(({ id }) => id === chosen) ?? profiles[0]);
  /// A profile as the model has it; nothing for one that was never saved.
  const savedForm = () => JSON.stringify(profiles.find(({ id }) => id === draft.id));
  // The map holds the very object being edited, so later changes show in it at once. A draft
  // edited back to its saved form drops out; a new profile has no saved form and stays.
  const keep = () => void (JSON.stringify(draft) === savedForm() ? drafts.delete(draft.id) : drafts.set(draft.id, draft));
  let corner: { loop: number; at: number } | null = null;

  const list = h('div', { class: 'profile-list', role: 'listbox', 'aria-label': t('sweep.profiles') });
  const drawing = document.createElementNS(SVG, 'svg');
  drawing.setAttribute('class', 'profile-drawing');
  drawing.setAttribute('role', 'img');
  const note = h('p', { class: 'profile-note', role: 'status' });
  const name = h('input', { class: 'input', autocomplete: 'off', maxLength: 100 });
  name.addEventListener('input', () => {
    draft.name = name.value;
    keep();
  });
  const number = (key: 'x' | 'y' | 'bulge') =>
    h('input', {
      class: 'input',
      inputMode: 'decimal',
      autocomplete: 'off',
      onchange: (event) => {
        const value = Number((event.target as HTMLInputElement).value.replace(',', '.'));
        const point = corner && draft.loops[corner.loop][corner.at];
        // The arc is typed in degrees and kept as the tangent of a quarter of its angle: 180
        // becomes tan 45° = 1, and 90 about 0.414. Text that is no number changes nothing, and the
        // draw below puts the old value back.
        if (point && Number.isFinite(value)) point[key] = key === 'bulge' ? Math.tan((value * Math.PI) / 720) : value;
        draw();
      },
    });
  const [x, y, bulge] = [number('x'), number('y'), number('bulge')];
  const field = (key: string, control: HTMLElement) => h('label', { class: 'profile-field' }, h('span', null, t(key)), control);
  const point = h('div', { class: 'profile-point' }, field('sweep.x', x), field('sweep.y', y), field('sweep.arc', bulge));

  const say = (text: string, bad = false) => {
    note.textContent = text;
    note.classList.toggle('problem', bad);
  };
  const select = (profile: SweepProfile) => {
    draft = structuredClone(profile);
    corner = null;
    say('');
    draw();
  };
  const commit = (next: readonly SweepProfile[], label: string): boolean => {
    let problem = '';
    // Hands over the whole list, so a profile missing from it is removed. The message is read as
    // soon as the call returns, which needs onError to run within it.
    const done = kit.commit(saveProfilesOp(next), { label: t('sweep.profiles'), verb: t(label), onError: (error) => void (problem = wordsOf(error)) });
    say(problem, !!problem);
    profiles = allProfiles(kit.writer());
    return !!done;
  };
  const freshId = () => {
    // Drafts count too: with own-1 saved and own-2 only drafted, the next is own-3.
    for (let n = 1; ; n++) if (!offered().some(({ id }) => id === `own-${n}`)) return `own-${n}`;
  };

  // Checks the cleaned copy before anything is committed; on a problem the draft stays as it is
  // and the answer is false.
  const save = (): boolean => {
    const clean = cleanProfile({ ...draft, loops: draft.loops.filter((loop) => loop.length) })!;
    const [problem] = validateProfile(clean).errors;
    if (problem || !clean.name) {
      say(problem ? t(`sweep.err.${problem}`, { name: clean.name }) : t('sweep.err.name'), true);
      return false;
    }
    if (!commit([...profiles.filter(({ id }) => id !== clean.id), clean], 'model.verb.changed')) return false;
    drafts.delete(clean.id);
    select(clean);
    taken(clean.id);
    // Has to follow select, which empties the note.
    say(t('sweep.saved', { name: clean.name }));
    return true;
  };
  // Depends on what is stored. A profile of the project's own, or a starter saved with changes, is
  // taken out of the model. With an unchanged starter or a profile never saved, only the draft
  // goes. An unchanged starter without a draft is refused.
  const remove = () => {
    const stored = profiles.find(({ id }) => id === draft.id);
    const own = stored && starters.get(stored.id) !== JSON.stringify(stored);
    if (stored && !own && !drafts.has(draft.id)) return say(t('sweep.err.starter'), true);
    const gone = draft.name;
    if (own && !commit(profiles.filter(({ id }) => id !== draft.id), 'model.verb.deleted')) return undefined;
    drafts.delete(draft.id);
    // a starter comes back as it was
    select(profiles.find(({ id }) => id === draft.id) ?? profiles[0]);
    return say(t('sweep.deleted', { name: gone }));
  };
  const create = () => {
    select({ id: freshId(), name: t('sweep.newname'), insert: [0, 0], face: 'left', loops: [[{ x: 0, y: 0 }, { x: 20, y: 0 }, { x: 20, y: 80 }, { x: 0, y: 80 }]] });
    // By now select has drawn the rectangle and so filed it as a draft. The focus comes after
    // that, as drawing writes the field; with the text selected, typing replaces it.
    name.focus();
    name.select();
  };
  const fromLine = () => {
    // Keys of the selection are shifted by kit.kb against the ids that closedLine looks up.
    const line = closedLine(kit.writer(), kit.selectedKeys().map((key) => key - kit.kb));
    if (!line) return say(t('sweep.err.noline'), true);
    const profile = profileFromLine(line, t('sweep.newname'));
    // Checked before select, so a line that fails never becomes a draft.
    if (validateProfile(profile).errors.length) return say(t('sweep.err.cross', { name: '' }), true);
    select({ ...profile, id: freshId() });
    return say(t('sweep.fromline.done'));
  };
  const load = async () => {
    const [file] = await app.host.openFile(FILES);
    if (!file) return;
    const { profiles: read } = profileFromText(new TextDecoder().decode(await file.bytes()));
    if (!read.length) return say(t('sweep.err.file2'), true);
    // Hides the callback of the same name. It also collects the ids given out here, so two
    // profiles of one file cannot end up with the same id.
    const taken = new Set(offered().map(({ id }) => id));
    const added = read.map((profile) => {
      let { id } = profile;
      for (let n = 1; taken.has(id); n++) id = `own-${n}`;
      taken.add(id);
      return { ...profile, id };
    });
    // Loaded profiles go into the model at once, unlike new ones, which wait as drafts.
    if (!commit([...profiles, ...added], 'model.verb.added')) return;
    draw();
    say(t('sweep.loaded', { n: added.length }));
  };
  const write = async () => {
    // If the model has profiles that differ from the starters, those are written in their saved
    // form, without drafts; otherwise the one being edited is.
    const own = profiles.filter((profile) => starters.get(profile.id) !== JSON.stringify(profile));
    await app.host.download(profilesText(own.length ? own : [cleanProfile(draft)!]), PROFILES_FILE, 'application/json');
  };

  const shape = (tag: string, attributes: Record<string, string | number>) => {
    const element = document.createElementNS(SVG, tag);
    for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value));
    return element;
  };
  // SVG's y runs down, so y is negated. The loops share one path, whose even-odd filling leaves
  // holes open.
  const trace = (profile: SweepProfile) => profile.loops.filter((loop) => loop.length > 1).map((loop) => `M${flattenLoop(loop).map(([px, py]) => `${px} ${-py}`).join('L')}Z`).join('');
  const picture = (profile: SweepProfile) => {
    const { x: left, y: low, w, h: high } = fitProfile(profile);
    const small = shape('svg', { viewBox: `${left} ${-low - high} ${w} ${high}`, class: 'profile-picture', 'aria-hidden': 'true' });
    small.append(shape('path', { d: trace(profile), 'fill-rule': 'evenodd' }));
    return small;
  };

  let view = fitProfile(draft);
  // With keepView the frame stands still: refitting it during a drag would move the drawing under
  // the pointer and change what placeOf reads.
  const draw = (keepView = false) => {
    keep();
    if (!keepView) view = fitProfile(draft);
    list.replaceChildren(
      ...offered().map((profile) =>
        h('button', { type: 'button', class: 'item', role: 'option', 'aria-selected': profile.id === draft.id, onclick: () => select(profile) }, picture(profile), h('span', null, profile.name), drafts.has(profile.id) && h('small', null, t('sweep.unsaved'))),
      ),
    );
    name.value = draft.name;
    drawing.setAttribute('viewBox', `${view.x} ${-view.y - view.h} ${view.w} ${view.h}`);
    const unit = view.w / WIDE; // mm a pixel
    drawing.replaceChildren(
      shape('path', { d: `M${view.x} 0H${view.x + view.w}M0 ${-view.y}V${-view.y - view.h}`, class: 'axes' }),
      shape('path', { d: trace(draft), 'fill-rule': 'evenodd', class: 'section' }),
      ...draft.loops.flatMap((loop, l) => loop.map(({ x: px, y: py }, at) => shape('circle', { cx: px, cy: -py, r: 5 * unit, 'data-loop': l, 'data-at': at, class: corner?.loop === l && corner.at === at ? 'corner on' : 'corner' }))),
    );
    const own = corner && draft.loops[corner.loop]?.[corner.at];
    point.hidden = !own;
    if (!own) return;
    x.value = String(own.x);
    y.value = String(own.y);
    // Turns the bulge back into degrees, so 0.414 shows as 90; the rounding touches the field
    // only.
    bulge.value = String(Math.round((Math.atan(own.bulge ?? 0) * 720) / Math.PI));
  };
  const placeOf = (event: PointerEvent) => {
    const { left, top, width, height } = drawing.getBoundingClientRect();
    const round = (value: number) => Math.round(value);
    // Gives whole mm. The mapping is right while the element has the proportions of the view, as
    // SVG would otherwise centre the picture between bands.
    return { x: round(view.x + ((event.clientX - left) / width) * view.w), y: round(view.y + (1 - (event.clientY - top) / height) * view.h) };
  };
  drawing.addEventListener('pointerdown', (event) => {
    const { loop, at } = (event.target as SVGElement).dataset;
    corner = loop === undefined ? null : { loop: Number(loop), at: Number(at) };
    // The drawing takes the capture because each draw replaces the circles.
    if (corner) drawing.setPointerCapture(event.pointerId);
    draw(true);
  });
  drawing.addEventListener('pointermove', (event) => {
    if (!corner || !drawing.hasPointerCapture(event.pointerId)) return;
    // Sets x and y only, so a bulge on the corner stays.
    Object.assign(draft.loops[corner.loop][corner.at], placeOf(event));
    draw(true);
  });
  // a double click puts a corner into the edge nearest to it
  drawing.addEventListener('dblclick', (event) => {
    const p = placeOf(event as PointerEvent);
    const [loop = []] = draft.loops;
    const off = (i: number) => {
      const [a, b] = [loop[i], loop[(i + 1) % loop.length]];
      // Limited to 0..1 so that the distance is to the edge and not to its endless line; the 1
      // avoids dividing by zero where two corners coincide. Arcs are measured by their chord.
      const t2 = Math.min(1, Math.max(0, ((p.x - a.x) * (b.x - a.x) + (p.y - a.y) * (b.y - a.y)) / ((b.x - a.x) ** 2 + (b.y - a.y) ** 2 || 1)));
      return Math.hypot(p.x - a.x - (b.x - a.x) * t2, p.y - a.y - (b.y - a.y) * t2);
    };
    const nearest = loop.map((_, i) => i).sort((a, b) => off(a) - off(b))[0] ?? 0;
    // A click at (20, 40) on the new 20 by 80 rectangle is nearest to edge 1, from (20, 0) to (20,
    // 80), and goes in at index 2.
    loop.splice(nearest + 1, 0, p);
    corner = { loop: 0, at: nearest + 1 };
    draw(true);
  });
  const dropCorner = () => {
    if (!corner || draft.loops[corner.loop].length <= 3) return say(t('sweep.err.few'), true);
    draft.loops[corner.loop].splice(corner.at, 1);
    corner = null;
    return draw(true);
  };
  point.append(h('button', { type: 'button', class: 'button small', onclick: dropCorner }, t('sweep.nocorner')));

  const tool = (label: string, name2: string, run: () => unknown) => h('button', { type: 'button', class: 'button small', onclick: run }, icon(name2, 'small'), t(label));
  draw();
  openDialog({
    title: t('sweep.profiles'),
    size: 'wide',
    class: 'profiles-dialog',
    content: [
      h('div', { class: 'profile-side' }, list, h('div', { class: 'profile-tools' }, tool('sweep.new', addIcon, create), tool('sweep.fromline', lineIcon, fromLine), tool('sweep.fromfile', inIcon, () => void load().catch((error: unknown) => say(wordsOf(error), true))), tool('sweep.tofile', outIcon, () => void write().catch((error: unknown) => say(wordsOf(error), true))))),
      h('div', { class: 'profile-edit' }, field('sweep.name', name), drawing, point, note),
    ],
    buttons: [{ id: 'delete', label: t('sweep.delete'), kind: 'danger' }, { id: 'close', label: t('shell.close'), kind: 'plain' }, { id: 'save', label: t('sweep.save') }],
    // Delete always answers false. Save answers as save() does, and true without a commit when
    // nothing was changed.
    accept(button) {
      if (button === 'delete') remove();
      else if (button === 'save' && drafts.has(draft.id)) return save();
      return button !== 'delete';
    },
  });
}
