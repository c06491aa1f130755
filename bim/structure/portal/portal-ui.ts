/// The dialog of portal frame buildings: places a new one on the level shown, or changes one that stands there.

import { typedNumber } from '../../../base/typed-number';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { parsePitch } from '../../core/units';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { build, clean, defaults, SECTION_FIELDS, sectionSpec, startSections, withSections, type PortalRecord } from './portal';
import { changePortal, placePortal, readPortals, releasePortal, removePortal, type PortalBuilding } from './portal-ops';
import './portal.css';

const SVG = 'http://www.w3.org/2000/svg';

/**
 * The dialog edits a draft: each control calls set, which replaces record and refreshes the
 * summary and picture, and show swaps the draft for another building's. The model changes only
 * when accept commits the draft, or at once when a building is released or removed.
 */
export function openPortals(app: HalvynContext, kit: DrawKit): void {
  const { t } = app;
  // Taken once on opening, so a new building goes to this level however long the dialog stays
  // open.
  const storey = kit.level;
  if (!app.cur() || !storey) return void app.status(t('pf.dlg.nomodel'), true);
  // If the buildings can't be read the list is empty, and the dialog can still place a new one.
  const read = (): PortalBuilding[] => {
    try {
      return readPortals(kit.writer());
    } catch {
      return [];
    }
  };
  let buildings = read();
  // Starts with the first building on this level, if there is one. The buttons offer those of
  // other levels too.
  let edited: PortalBuilding | null = buildings.find((each) => each.storey === storey.id) ?? null;
  const fresh = (): PortalRecord => withSections(defaults(), startSections(defaults().span, 'steel'));
  let record: PortalRecord = edited?.rec ?? fresh();
  let byHand = !!edited; // the sections were chosen, and don't follow the span any more

  const list = h('div', { class: 'line', role: 'group', 'aria-label': t('pf.dlg.title2') });
  const form = h('div', { class: 'portal-form' });
  const picture = document.createElementNS(SVG, 'svg');
  picture.classList.add('portal-picture');
  picture.setAttribute('aria-hidden', 'true');
  const summary = h('p', { role: 'status' });

  const set = (change: Partial<PortalRecord>) => {
    record = { ...record, ...change };
    // Until sections are typed by hand they follow the span and the material. The form is drawn
    // again only then, because its section fields still show the old names.
    if (!byHand && ('span' in change || 'material' in change)) {
      record = withSections(record, startSections(record.span, record.material));
      drawForm();
    }
    refresh();
  };
  /// Why the building can't be placed as it is, or empty.
  const problem = (): string => {
    const good = clean(record);
    if (!good) return t('pf.dlg.bad');
    for (const field of SECTION_FIELDS) {
      // sectionSpec throws on a text it can't read. The first such field is named in the message,
      // which speaks of a size for timber and of a section for steel.
      try {
        sectionSpec(good[field], good.material);
      } catch {
        return t(good.material === 'timber' ? 'pf.prob.size' : 'pf.prob.section', { section: good[field] });
      }
    }
    return '';
  };
  // Uses dialog, which is declared further down, so it must not run before openDialog has
  // returned. That is why the first show comes at the very end.
  const refresh = () => {
    const wrong = problem();
    const apply = dialog.element.querySelector<HTMLButtonElement>('button.primary');
    if (apply) apply.disabled = !!wrong;
    summary.classList.toggle('bad', !!wrong);
    if (wrong) {
      summary.textContent = wrong;
      picture.replaceChildren();
      return;
    }
    // clean can't come back empty here, as problem has just accepted the same record. drawPicture
    // relies on this too and is called only from here.
    const { stats } = build(clean(record)!);
    summary.textContent = t('pf.dlg.count', { n: stats.members, c: stats.columns, b: stats.beams, m: stats.braces, f: stats.frames, h: lengths.text(Math.round(stats.ridge)) });
    drawPicture();
  };
  /// The first frame, seen along the building.
  const drawPicture = () => {
    const { pieces, stats } = build(clean(record)!);
    const { span } = record;
    const edge = Math.max(span, stats.ridge) * 0.06;
    // SVG counts y downwards, so heights are drawn as negative. With a span of 20000 and a ridge
    // of 7000 the margin is 1200, and the view starts at -1200, -8200 and measures 22400 by 9400.
    picture.setAttribute('viewBox', `${-edge} ${-stats.ridge - edge} ${span + 2 * edge} ${stats.ridge + 2 * edge}`);
    const shape = (name: string, attributes: Record<string, string | number>, cls: string) => {
      const element = document.createElementNS(SVG, name);
      for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value));
      element.setAttribute('class', cls);
      return element;
    };
    picture.replaceChildren(
      shape('line', { x1: -edge, x2: span + edge, y1: 0, y2: 0 }, 'ground'),
      ...pieces.flatMap((piece) => {
        // Keys of the first frame begin with "F1."; the dot keeps F10 and later frames out.
        if ('plate' in piece) return piece.key.startsWith('F1.') ? [shape('polygon', { points: piece.plate.map(([x, , z]) => `${x},${-z}`).join(' ') }, 'plate')] : [];
        if ('at' in piece) return [];
        const { a, b, kind } = piece;
        if (piece.key.startsWith('F1.')) return [shape('line', { x1: a[0], y1: -a[2], x2: b[0], y2: -b[2] }, kind === 'web' ? 'thin' : 'main')];
        // Purlins and girts run along the building and are seen end on, so those of the first bay
        // become dots. Other pieces outside the first frame, such as braces between frames, are
        // left out.
        return (kind === 'purlin' || kind === 'girt') && piece.key.startsWith('B1.') ? [shape('circle', { cx: a[0], cy: -a[2], r: edge / 6 }, 'dot')] : [];
      }),
    );
  };

  // ---- the form

  const field = (label: string, control: HTMLElement, hint = '') => h('label', { class: 'field' }, h('span', null, label), control, hint && h('small', null, hint));
  const typed = (label: string, value: string, unit: string, take: (text: string) => boolean, hint = '') => {
    const control = h('input', { defaultValue: value, autocomplete: 'off', 'aria-label': label });
    // defaultValue remembers the last text that was accepted. When take refuses a new one, the
    // field falls back to it and the draft stays as it was.
    control.onchange = () => {
      if (!take(control.value)) control.value = control.defaultValue;
      else control.defaultValue = control.value;
    };
    return field(label, h('span', { class: 'unit-input' }, control, unit && h('i', null, unit)), hint);
  };
  const length = (key: 'span' | 'eave' | 'bay' | 'haunch' | 'purlinSpacing' | 'girtSpacing' | 'footingSize' | 'footingThickness' | 'trussDepth') =>
    typed(t(`pf.f.${key.toLowerCase()}`), lengths.num(record[key]), lengths.mark(), (text) => {
      // Only text that can't be read as a length is refused here. Whether the value makes a
      // building is left to problem, which also disables the button.
      const mm = lengths.parse(text);
      if (mm === null || !Number.isFinite(mm)) return false;
      set({ [key]: mm });
      return true;
    });
  const choice = (key: 'material' | 'roof' | 'chord' | 'web', values: readonly string[]) => {
    const select = h('select', { class: 'select' }, values.map((value) => h('option', { value, selected: record[key] === value }, t(`pf.${key}.${value}`))));
    select.onchange = () => {
      // Has to come before set, which then picks starting sections for the new material. Otherwise
      // sections typed for the old one would stay.
      if (key === 'material') byHand = false;
      set({ [key]: select.value });
      drawForm();
    };
    return field(t(`pf.f.${key}`), select);
  };
  const tick = (key: 'braceFirst' | 'braceLast' | 'braceRoof' | 'braceWalls' | 'footings' | 'grid' | 'levels') => {
    const box = h('input', { type: 'checkbox', checked: record[key] });
    box.onchange = () => {
      set({ [key]: box.checked });
      // This is the only tick that adds or removes fields, namely the size and thickness of the
      // footings.
      if (key === 'footings') drawForm();
    };
    return h('label', { class: 'field check' }, box, h('span', null, t(`pf.f.${key.toLowerCase()}`)));
  };
  const section = (key: (typeof SECTION_FIELDS)[number]) =>
    typed(t(`pf.f.${key.toLowerCase()}`), record[key], '', (text) => {
      // Set first, so that later changes of the span leave the typed section alone.
      byHand = true;
      set({ [key]: text.trim() });
      return true;
    });
  const group = (title: string, ...content: HTMLElement[]) => h('fieldset', { class: 'bare' }, h('legend', null, t(title)), h('div', { class: 'fields' }, content));
  const drawForm = () => {
    // Drawing replaces all the controls, and the focused one is lost with them. Its label is kept,
    // to find its successor below.
    const focused = document.activeElement instanceof HTMLElement && form.contains(document.activeElement) ? document.activeElement.getAttribute('aria-label') : null;
    form.replaceChildren(
      group(
        'pf.g.size', length('span'), length('eave'),
        typed(t('pf.f.slope'), String(Math.round(record.slope * 1000) / 1000), '°', (text) => {
          const slope = parsePitch(text);
          // Written this way round so that NaN is refused along with negative slopes; slope < 0
          // would let it pass.
          if (!(slope >= 0)) return false;
          set({ slope });
          return true;
        }, t('pf.f.slope.hint')),
        typed(t('pf.f.bays'), String(record.bays), '', (text) => {
          const bays = typedNumber(text);
          if (!Number.isFinite(bays)) return false;
          set({ bays });
          return true;
        }),
        length('bay'), choice('material', ['steel', 'timber']),
      ),
      group('pf.g.roof', choice('roof', ['rafter', 'truss']), ...(record.roof === 'truss' ? [length('trussDepth'), choice('chord', ['pitched', 'parallel']), choice('web', ['pratt', 'howe', 'warren'])] : [length('haunch')]), length('purlinSpacing'), length('girtSpacing')),
      group('pf.g.sections', ...SECTION_FIELDS.map(section)),
      group('pf.g.more', tick('braceFirst'), tick('braceLast'), tick('braceRoof'), tick('braceWalls'), tick('footings'), tick('grid'), tick('levels'), ...(record.footings ? [length('footingSize'), length('footingThickness')] : [])),
    );
    // The label is translated text and may hold quotes or other signs with a meaning in a
    // selector, hence the escape.
    if (focused) form.querySelector<HTMLElement>(`[aria-label="${CSS.escape(focused)}"]`)?.focus();
  };

  // ---- which building

  const show = (next: PortalBuilding | null) => {
    // Set before the redraws, since drawList marks the pressed button by edited and the form and
    // summary read record.
    edited = next;
    record = next?.rec ?? fresh();
    byHand = !!next;
    drawList();
    drawForm();
    refresh();
  };
  const act = (run: () => unknown) => {
    // A commit that gives nothing back leaves the list and the draft as they are. After one that
    // worked, the buildings are read again and the dialog turns to a new draft.
    if (!run()) return;
    buildings = read();
    show(null);
  };
  const drawList = () => {
    // For the button of a new building both sides are undefined while nothing is edited, so it
    // shows as pressed.
    const press = (label: string, which: PortalBuilding | null) => h('button', { type: 'button', 'aria-pressed': String(edited?.guid === which?.guid), onclick: () => show(which) }, label);
    list.replaceChildren(
      ...(buildings.length ? [h('span', { class: 'segments' }, press(t('pf.dlg.new'), null), ...buildings.map((each, at) => press(`${t('portal.name')} ${at + 1}`, each)))] : []),
      ...(edited ? [
        h('button', { type: 'button', class: 'button quiet small', 'data-tip': t('pf.dlg.release.tip'), onclick: () => act(() => kit.commit(releasePortal(edited!.guid), { label: t('pf.dlg.tool'), verb: t('pf.verb.released') })) }, t('pf.dlg.release')),
        h('button', { type: 'button', class: 'button quiet small danger', onclick: () => act(() => kit.commit(removePortal(edited!.guid), { label: t('pf.dlg.tool'), verb: t('model.verb.deleted') })) }, t('pf.dlg.remove')),
      ] : []),
    );
  };

  const dialog = openDialog({
    title: t('pf.dlg.title2'),
    size: 'wide',
    class: 'portal-dialog',
    content: [list, h('div', { class: 'portal-columns' }, form, h('div', { class: 'portal-side' }, picture, summary))],
    buttons: [{ id: 'apply', label: t('pf.dlg.apply') }],
    accept: () => {
      // what is still typed counts, too
      if (document.activeElement instanceof HTMLInputElement) document.activeElement.dispatchEvent(new Event('change'));
      // Checked again here, as the change event above may just have altered the draft.
      const good = problem() ? null : clean(record);
      if (!good) return false;
      // An edited building is changed under its GlobalId and stays on its own level, while a new
      // one goes to the level the dialog was opened on.
      const made = edited
        ? kit.commit(changePortal(edited.guid, good), { label: t('pf.dlg.tool'), verb: t('model.verb.changed') })
        : kit.commit(placePortal({ storey: storey.guid, rec: good }), { label: t('pf.dlg.tool'), verb: t('model.verb.placed') });
      return !!made;
    },
  });
  show(edited);
}
