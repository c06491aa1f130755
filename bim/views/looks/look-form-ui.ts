/// How the view that shows is drawn, as a small form below the view bar. Every change is kept at once, as one step, and
/// the drawing beside the form follows.

import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { penColour } from '../../plan/canvas/colours';
import type { DrawKit } from '../../plan/draw/kit';
import type { Run } from '../browser/folders-ui';
import type { OpenViews } from '../open-views-ui';
import type { ProjectViews } from '../project-views';
import { DrawnLooks } from './drawn';
import { HAND_KEYS } from './hand-lines';
import { sceneHand } from './hand-tracer';
import { structureSet } from './load-bearing';
import { cleanOverride, PEN_CATEGORIES, PEN_COLORS, PEN_DASHES, setViewHand, setViewPens, type PenOverride } from './pens';
import { PHASE_VIEWS } from './phases';
import { setStructureMode, STRUCTURE_MODES, structureMode, type StructureMode } from './structure-view';
import { typeKeyOf } from './type-keys';
import { phaseIn } from './view-looks';
import './looks.css';

const [bin] = iconNames('x');
/**
 * Goes from 0 to 1. It is taken when a view has no hand yet, and also when its hand has strength
 * 0, so that choosing a hand shows something.
 */
const STRENGTH = 0.6;
/**
 * Categories listed here borrow their label from the texts of the plan view; the others have one
 * among the pen texts.
 */
const CAT_WORD: Readonly<Record<string, string>> = {
  IfcSlab: 'slabs', IfcRoof: 'roofs', IfcColumn: 'columns', IfcBeam: 'beams', IfcStair: 'stairs', IfcRamp: 'ramps', IfcRailing: 'railings', IfcFurniture: 'furniture',
  IfcFurnishingElement: 'furnishing', IfcFlowTerminal: 'fixtures', IfcLightFixture: 'lights', IfcPipeSegment: 'pipes', IfcDuctSegment: 'ducts', IfcSpace: 'rooms',
};
const WEIGHTS = [0.5, 1, 1.5, 2, 3, 4, 6, 8];

export interface LookForm {
  toggle(): void;
  sync(): void;
}

interface Around {
  views: ProjectViews;
  kit: () => DrawKit;
  opened: OpenViews;
  run: Run;
  setPhase(key: string, phase: string): string | null;
}

/**
 * The form element is made once and stays in the page, while its contents are built anew from the
 * model by each `draw` and dropped on closing. What outlasts a redraw is `wanted`, the pen being
 * put together. Controls write through `run` or `setPhase`, and `sync` brings an open form up to
 * date.
 */
export function createLookForm(app: HalvynContext, { views, kit, opened, run, setPhase }: Around, button: HTMLElement): LookForm {
  const { t, ST } = app;
  const form = h('div', { class: 'pop-form look-form', popover: 'auto', role: 'group', 'aria-label': t('looks.title') });
  document.body.append(form);
  // Combinations with Ctrl or Meta still pass, so the shortcuts of the application work from
  // within the form.
  form.addEventListener('keydown', (event) => {
    if (!event.ctrlKey && !event.metaKey) event.stopPropagation(); // letters here are no tools
  });
  const isOpen = () => form.matches(':popover-open');
  // Needs the form to be showing, since a hidden one has no width. With the button at 900, a
  // window of 1000 and a form of 300, the left edge is min(900, 692) = 692; it does not go below
  // 8.
  const place = () => {
    const { left, bottom } = button.getBoundingClientRect();
    // as far to the right as it goes, so that the drawing stays in sight
    form.style.left = `${Math.max(8, Math.min(left, innerWidth - form.offsetWidth - 8))}px`;
    form.style.top = `${bottom + 6}px`;
    form.style.maxHeight = `${innerHeight - bottom - 16}px`;
  };
  // An auto popover also closes on Escape or a click outside, so the button's state and the
  // clearing hang on this event and not on `toggle`.
  form.addEventListener('toggle', () => {
    button.setAttribute('aria-expanded', String(isOpen()));
    if (!isOpen()) return form.replaceChildren(); // which know the model
    place();
    form.querySelector('select')?.focus();
  });

  // Reports the outcome of a change: a text is a refusal and shows as an error, null means it went
  // through. Gives true for success, which callers use to decide whether to redraw.
  const said = (refusal: string | null, done = '') => {
    if (refusal) app.status(refusal, true);
    else if (done) app.status(done, false, true);
    return !refusal;
  };
  // The value is set once the options exist, as a select can't take a value that it doesn't offer.
  // Setting it from code raises no change event.
  const select = (options: readonly (readonly [value: string, label: string])[], value: string, change: (value: string) => void, more: Record<string, string> = {}) => {
    const made = h('select', { class: 'select', ...more }, options.map(([each, label]) => new Option(label, each)));
    made.value = value;
    made.onchange = () => change(made.value);
    return made;
  };
  const row = (label: string, control: HTMLElement) => h('label', { class: 'field row' }, h('span', null, t(label)), control);
  const note = (text: string) => h('p', { class: 'small note' }, text);

  // The hand of a view can be its own, come from its template, or come from another view or
  // template above it. The first two differ in who may edit here, the last in what the empty
  // choice means.
  const handRows = (key: string, looks: DrawnLooks): (HTMLElement | false)[] => {
    const own = views.annotationKey(key);
    const hand = looks.handOf(key);
    const inherited = hand && hand.from !== 'own' ? hand : null;
    // Stays null when the template belongs to this very view, which then locks both controls.
    // Otherwise the empty option names the inherited hand, and choosing another one gives the view
    // its own.
    const above = inherited?.from === 'template' && inherited.key === own ? null : inherited;
    // An empty name removes the view's own hand, so it goes back to what it inherits or to ruled
    // lines.
    const keep = (name: string, strength: number) => said(run(setViewHand(own, name ? { hand: name, strength } : null), t('model.pens.hand'), 'model.verb.changed'));
    const none = above ? t('model.pens.hand.parent', { name: t(`model.pens.hand.${above.hand}`) }) : t('model.pens.hand.ruled');
    const shown = inherited && above ? '' : (hand?.hand ?? '');
    const way = select([['', none], ...HAND_KEYS.map((each) => [each, t(`model.pens.hand.${each}`)] as const)], shown, (name) => keep(name, hand?.strength || STRENGTH), { 'data-hand': '' });
    const percent = (value: number) => `${Math.round(value)} %`;
    const strength = Math.round((hand?.strength ?? STRENGTH) * 100);
    const output = h('output', null, percent(strength));
    const slider = h('input', { type: 'range', min: '0', max: '100', step: '5', value: String(strength), 'aria-label': t('model.pens.hand.strength'), 'data-hand-strength': '' });
    // Dragging changes the scene on the canvas and writes nothing. It needs a hand to start from,
    // and is left out while `ST.drawing` has a key.
    slider.oninput = () => {
      output.textContent = percent(slider.valueAsNumber);
      const { pv } = kit();
      // the plan shows at once what it would be
      if (hand && !ST.drawing?.key) pv.setScene({ ...pv.scene, hand: sceneHand({ ...hand, strength: slider.valueAsNumber / 100 }, pv.scene.scale) });
    };
    // the arrow keys change it in many small steps, which are one change
    let waits = 0;
    // Writes at most one step for a run of small ones. The comparison is with the strength at the
    // time the form was drawn, so going from 60 to 70 and back to 60 writes nothing.
    const settle = () => {
      clearTimeout(waits);
      waits = 0;
      if (hand && slider.valueAsNumber !== strength) keep(hand.hand, slider.valueAsNumber / 100);
    };
    // Tells which way the slider was last moved. A pointer raises change once on release, but the
    // keyboard does so with each press.
    let keys = false;
    slider.onkeydown = () => (keys = true);
    slider.onpointerdown = () => (keys = false);
    slider.onchange = () => {
      clearTimeout(waits);
      // Each further press starts the 600 ms again, so the value is kept after the last one.
      if (keys) waits = window.setTimeout(settle, 600);
      else settle();
    };
    // Leaving the slider keeps a waiting value at once.
    slider.onblur = () => waits && settle();
    const byTemplate = !!inherited && !above;
    way.disabled = slider.disabled = byTemplate;
    // Entries that are false are rows that don't apply; `draw` filters them out. Strength is
    // missing while the hand comes from above, because there is no own hand to set it on.
    return [
      row('model.pens.hand', way),
      !!hand && !above && row('model.pens.hand.strength', h('span', { class: 'strength' }, slider, output)),
      byTemplate && note(t('model.pens.hand.template', { name: inherited.template })),
    ];
  };

  // The rows for phase and load-bearing structure. The phase goes by the key of the view itself,
  // the structure mode by the key that `annotationKey` gives.
  const showRows = (key: string, looks: DrawnLooks): (HTMLElement | false)[] => {
    const w = views.writer()!;
    const own = views.annotationKey(key);
    const mode = structureMode(w, own);
    const structure = select(STRUCTURE_MODES.map((each) => [each, t(`lb.mode.${each}`)]), mode, (next) => said(run(setStructureMode(own, next as StructureMode), t('lb.mode'), 'model.verb.changed')), { 'data-structure': '' });
    const settings = views.planSettings(key) ?? views.projectedSettings(key);
    const phase = phaseIn(settings);
    // The list has no empty entry, so `all` stands for the empty phase and is turned back into it
    // before it is kept.
    const phases = select(PHASE_VIEWS.map((each) => [each, t(`phase.view.${each}`)]), phase || 'all', (next) => {
      // After a refusal the select would still show the refused choice; redrawing puts the kept
      // one back.
      if (!said(setPhase(key, next === 'all' ? '' : next))) sync();
    }, { 'data-phases': '' });
    const template = 'template' in settings ? settings.template : '';
    const isCallout = views.now.callouts.some(({ id }) => `callout:${id}` === key);
    // A template, or the view that a callout belongs to, rules the phase, so it can't be chosen
    // here; a note below says why.
    phases.disabled = !!template || isCallout;
    // The notes also tell when a setting has nothing to work on. `structureSet` goes through the
    // elements of the model, so it is asked last and not at all while the mode is off.
    return [
      row('phase.view', phases),
      template ? note(t('model.pv.tpl.note', { name: template })) : isCallout && note(t('phase.view.callout')),
      !!phase && !looks.phased.size && note(t('phase.none')),
      row('lb.mode', structure),
      mode !== 'off' && !structureSet(w).size && note(t('lb.none')),
    ];
  };

  // Pens

  let wanted = { scope: 'wall', weight: '', dash: 'solid', color: '' };
  // An override can outlive what it points to, so each way of naming ends in a general word. The
  // keys of the application are the model's ids moved up by `kb`.
  const nameOf = ({ scope: { by, value } }: PenOverride): string => {
    if (by === 'category') return categoryWord(value);
    const w = views.writer()!;
    if (by === 'element') {
      const id = w.productByGuid(value);
      return (id !== null && app.nameOf(kit().kb + id)) || t('model.pens.is.element');
    }
    const wall = kit().projectWallType(value)?.name;
    const line = w.byGuid(value);
    return wall || (line !== null && w.read.str(w.read.a(line, 'Name'))) || t('model.pens.is.type');
  };
  const categoryWord = (value: string) => t(CAT_WORD[value] ? `model.pv.cat.${CAT_WORD[value]}` : `model.pens.cat.${value}`);

  // A category stands for itself, but type and element are taken from the selection at the moment
  // of applying. Three selected walls of one type give one scope by type and three by element;
  // those without a value are left out, and an empty list means that nothing fitting was selected.
  const scopesFor = (choice: string): PenOverride['scope'][] => {
    if (choice !== 'type' && choice !== 'element') return [{ by: 'category', value: choice }];
    const w = views.writer()!;
    const ids = kit().selectedKeys().map((key) => key - kit().kb);
    const values = ids.map((id) => (choice === 'type' ? typeKeyOf(w, id) : w.guidOf(id)));
    return [...new Set(values)].flatMap((value) => (value ? [{ by: choice, value }] : []));
  };
  // Writes the whole list of pens of the view, so callers pass those that stay along with the new
  // ones.
  const put = (key: string, pens: readonly PenOverride[], done: string) => said(run(setViewPens(key, pens), t('model.pens.what'), 'model.verb.changed'), done);
  const apply = (key: string, pens: readonly PenOverride[]) => {
    const scopes = scopesFor(wanted.scope);
    if (!scopes.length) return said(t(wanted.scope === 'type' || wanted.scope === 'element' ? 'model.pens.pick' : 'model.pens.none'));
    // Both parts have to match, since a type and an element are told apart by `by` as well as by
    // value.
    const same = ({ scope }: PenOverride) => scopes.some(({ by, value }) => by === scope.by && value === scope.value);
    // The empty weight becomes 0 and then null, which leaves the weight as it is. An override that
    // `cleanOverride` rejects drops out, and if none is left the old pens stay untouched.
    const added = scopes.flatMap((scope) => cleanOverride({ id: newId(), scope, weight: Number(wanted.weight) || null, dash: wanted.dash, color: wanted.color }) ?? []);
    if (!added.length) return said(t('model.pens.nothing'));
    // One scope holds one pen: the old one for the same scope goes, the others keep their order,
    // and the new ones come last.
    return put(key, [...pens.filter((pen) => !same(pen)), ...added], t('model.pens.done', { n: scopes.length }));
  };

  // A pen without a weight of its own is shown 1.5 px wide.
  const swatch = ({ weight, dash, color }: Pick<PenOverride, 'weight' | 'dash' | 'color'>) =>
    h('span', { class: `pen-line ${dash}`, style: `--pen: ${penColour(kit().pv.looks, { color }, 'currentColor')}; --weight: ${weight ?? 1.5}px`, 'aria-hidden': 'true' });
  // Names just what the pen changes: weight 2 with a solid dash and no colour reads "2".
  const penWords = ({ weight, dash, color }: PenOverride) =>
    [weight !== null && String(weight), dash !== 'solid' && t(`model.pens.dash.${dash}`), color && t(`model.pens.color.${color}`)].filter(Boolean).join(', ');

  const penRows = (key: string, pens: readonly PenOverride[]): (HTMLElement | false)[] => {
    // Makes the change handler for one field of `wanted`. It replaces the object and repaints the
    // sample line, but the model stays as it is until apply is pressed.
    const keep = (name: keyof typeof wanted) => (value: string) => {
      wanted = { ...wanted, [name]: value };
      shown.replaceChildren(swatch({ weight: Number(wanted.weight) || null, dash: wanted.dash as PenOverride['dash'], color: wanted.color }));
    };
    const categories = PEN_CATEGORIES.filter((each) => each !== 'IfcSpace').map((each) => [each, categoryWord(each)] as const);
    const scope = select([...categories, ['type', t('model.pens.by.type')], ['element', t('model.pens.by.element')]], wanted.scope, keep('scope'), { 'data-pen-scope': '' });
    const weight = select([['', t('model.pens.weight.own')], ...WEIGHTS.map((each) => [String(each), String(each)] as const)], wanted.weight, keep('weight'), { 'data-pen-weight': '' });
    const dash = select(PEN_DASHES.map((each) => [each, t(`model.pens.dash.${each}`)]), wanted.dash, keep('dash'), { 'data-pen-dash': '' });
    const color = select([['', t('model.pens.color.own')], ...PEN_COLORS.map((each) => [each, t(`model.pens.color.${each}`)] as const)], wanted.color, keep('color'), { 'data-pen-color': '' });
    const shown = h('span', { class: 'pen-shown' });
    // Sets the colour to what it already is, to paint the sample for the first time. It has to
    // come after `shown` is declared, or the handler would fail on it.
    keep('color')(wanted.color);
    const remove = (pen: PenOverride) => {
      const label = t('model.pens.remove', { name: nameOf(pen) });
      // Removal goes by identity, so `pen` must be an entry of the same `pens` list that is
      // filtered.
      return h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => put(key, pens.filter((each) => each !== pen), '') }, icon(bin, 'small'));
    };
    return [
      h('h3', null, t('model.pens.title')),
      pens.length > 0 && h('ul', { class: 'pens' }, pens.map((pen) => h('li', null, swatch(pen), h('span', { class: 'name' }, nameOf(pen)), h('small', null, penWords(pen)), remove(pen)))),
      row('model.pens.for', scope),
      row('model.pens.weight', weight),
      row('model.pens.dash', dash),
      row('model.pens.color', color),
      h(
        'div',
        { class: 'line' },
        shown,
        pens.length > 1 && h('button', { type: 'button', class: 'button', 'data-pen-clear': '', onclick: () => put(key, [], t('model.pens.cleared')) }, t('model.pens.clear')),
        h('button', { type: 'button', class: 'button primary', 'data-pen-apply': '', onclick: () => apply(key, pens) }, t('model.pens.apply')),
      ),
    ];
  };

  const draw = () => {
    const key = opened.shown();
    const entry = app.cur();
    if (!key || !entry) return form.hidePopover();
    const own = views.annotationKey(key);
    // Uses the looks that the plan already holds, and works them out from the model where there
    // are none.
    const looks = ST.viewLooks?.now() ?? new DrawnLooks(entry);
    // Must be read before the contents are replaced, since the focused control goes with them. Its
    // first data attribute serves as its name: `data-pen-dash` is read as `penDash`, and the new
    // control with that name gets the focus.
    const focus = document.activeElement instanceof HTMLElement && form.contains(document.activeElement) ? Object.keys(document.activeElement.dataset)[0] : undefined;
    // a drafting view has nothing of the model
    const ofModel = key.startsWith('drafting:') ? [] : [...handRows(key, looks), ...showRows(key, looks)];
    // Pens are read and written under the annotation key, while the title and the other rows start
    // from the key of the view itself.
    form.replaceChildren(...[h('h2', null, views.anyName(key)), ...ofModel, ...penRows(own, looks.pensOf(own))].filter((each) => each !== false));
    if (focus) [...form.querySelectorAll<HTMLElement>('select, input, button')].find(({ dataset }) => focus in dataset)?.focus();
  };
  // Placed again after drawing, because new contents can change the width. A closed form is left
  // empty, as `toggle` draws it on opening.
  const sync = () => {
    if (!isOpen()) return;
    draw();
    place();
  };

  return {
    sync,
    toggle() {
      // Drawn before it shows, so that the toggle event finds a width to place by and a select to
      // focus.
      if (!isOpen()) draw();
      form.togglePopover();
    },
  };
}

/**
 * Cuts off the leading "0." and fills up short results: 0.5 is "0.i" in base 36 and gives
 * "i00000".
 */
const newId = (): string => Math.random().toString(36).slice(2, 8).padEnd(6, '0');
