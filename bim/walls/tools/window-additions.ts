/// The properties of what a window may have beyond itself: a sunshade, and standing out from its wall.

import type { HalvynContext, PropertyRow, SectionContent } from '../../core/state';
import { lenMark } from '../../core/units';
import type { DisplayUnit } from '../../../shell/units/display';
import { filled, fitProject, LIMITS, PROJECT_DEFAULTS, PROJECT_KINDS, refusal, type ProjectRefusal } from '../openings/projecting';
import { cleanShade, SHADE_KINDS, SHADE_LIMITS, SHADE_START, type ShadeLength } from '../openings/shades';
import type { Opening } from '../wall';

/**
 * What the caller lends to these rows. Values pass through here in mm, and only rows and words
 * turn them into display units.
 */
export interface AdditionParts {
  t: HalvynContext['t'];
  units: DisplayUnit;
  refused(words: string): void;
  length(label: string, value: number, edit: (mm: number) => unknown, least?: number): PropertyRow;
  /**
   * Takes the whole shade or project, with the unchanged parts merged in beforehand. A null takes
   * that addition away.
   */
  set(changes: Partial<Pick<Opening, 'shade' | 'project'>>): unknown;
}

/// A refusal in words, lengths in display units.
export function words({ why, min = 0, max = 0, need = 0 }: ProjectRefusal, t: HalvynContext['t'], units: DisplayUnit): string {
  const mark = (mm: number) => lenMark(mm, units);
  // With no positive max there is no front length to name, so another text is used. Otherwise max
  // is rounded down to whole mm, so 1234.7 is told as 1234 and the length named stays within the
  // limit.
  if (why === 'front') return max > 0 ? t('proj.no.front', { front: mark(LIMITS.front), max: mark(Math.floor(max)) }) : t('proj.no.narrow');
  // Angles and numbers of panes are no lengths, so they go into the text without a unit mark.
  if (why === 'angle' || why === 'panes') return t(`proj.no.${why}`, { min, max });
  return t(`proj.no.${why}`, { min: mark(min), max: mark(Math.floor(max)), need: mark(need) });
}

/**
 * Builds two sections, each headed by a choice of kind, with further rows only once a kind is set.
 * Shade values are held to fixed ranges one by one, while a project is judged as a whole against
 * its opening.
 */
export function additionSections(opening: Opening, { t, units, refused, length, set }: AdditionParts): SectionContent[] {
  const number = (label: string, value: number, unit: string, edit: (value: number) => unknown): PropertyRow => ({
    label: t(label),
    value: String(value),
    ...(unit && { unit }),
    // A decimal comma counts as a point, so "12,5" gives 12.5. Blank text needs its own test,
    // because Number('') is 0 and would pass as a typed zero.
    edit(text) {
      const typed = Number(text.replace(',', '.'));
      if (text.trim() && Number.isFinite(typed)) edit(typed);
      else refused(t('model.err.length'));
    },
  });
  const choice = (label: string, kinds: readonly string[], value: string, edit: (kind: string) => unknown): PropertyRow => ({
    label: t(label),
    value,
    choices: [{ value: '', label: t('proj.none') }, ...kinds.map((kind) => ({ value: kind, label: t(`${label}.${kind}`) }))],
    edit,
  });

  const shade = cleanShade(opening.shade);
  // The edit is laid over the cleaned shade, so its kind and other values stay as they are.
  const shadeWith = (changes: Record<string, unknown>) => set({ shade: { ...shade, ...changes } });
  // Both limits are allowed values. Here words is a parameter that puts a limit into text, and it
  // hides the function of that name above.
  const within = (value: number, [min, max]: readonly [number, number], words: (limit: number) => string, edit: () => unknown) =>
    value >= min && value <= max ? edit() : refused(t('proj.no.range', { min: words(min), max: words(max) }));
  // The kind decides which lengths have a row, through the keys of its SHADE_START entry. A count
  // is rounded before it is checked and again when it is set, so 2.6 is checked and kept as 3.
  const shadeRows = shade
    ? [
        ...(Object.keys(SHADE_START[shade.kind]) as ShadeLength[]).map((name) =>
          length(`shade.len.${name}`, shade[name] ?? 0, (mm) => within(mm, SHADE_LIMITS.length, (limit) => lenMark(limit, units), () => shadeWith({ [name]: mm })))),
        ...(shade.kind === 'fins' ? [number('shade.count', shade.count ?? 2, '', (count) => within(Math.round(count), SHADE_LIMITS.count, String, () => shadeWith({ count: Math.round(count) })))] : []),
        ...(shade.kind === 'louvres' ? [number('shade.tilt', shade.tilt ?? 0, '°', (tilt) => within(tilt, SHADE_LIMITS.tilt, (limit) => `${limit}°`, () => shadeWith({ tilt })))] : []),
      ]
    : [];

  const project = filled(opening.project);
  const projectWith = (changes: Record<string, unknown>) => {
    // The new value is tried together with all the others, and nothing is set when refusal gives a
    // reason.
    const next = { ...project, ...changes };
    const why = refusal(next, opening);
    if (why) refused(words(why, t, units));
    else set({ project: next });
  };
  const projectAs = (kind: string) => {
    if (!kind) return set({ project: null });
    // The flag is true for the inch and foot units, so the first depth comes from the defaults
    // that go with the display units.
    const { outs } = PROJECT_DEFAULTS(['in', 'ftin', 'ftdec'].includes(units));
    const wanted = { kind, out: outs[kind as keyof typeof outs] };
    // made to fit the window at first, so that any window can have one that is wide enough
    const { project: fits } = fitProject(wanted, opening);
    if (fits) return set({ project: { ...fits } });
    // If refusal finds nothing wrong with the wanted project although no fit was found, the reason
    // falls back to 'kind'.
    return refused(words(refusal(wanted, opening) ?? { why: 'kind' }, t, units));
  };
  const projectRows = project
    ? [
        length('proj.out', project.out, (out) => projectWith({ out })),
        ...(project.kind === 'bay' ? [number('proj.angle', project.angle, '°', (angle) => projectWith({ angle }))] : []),
        ...(project.kind === 'bow' ? [number('proj.panes', project.panes, '', (panes) => projectWith({ panes }))] : []),
        ...(['seatIn', 'seat', 'head', 'over', 'frame'] as const).map((name) =>
          length(`proj.${name.toLowerCase()}`, project[name], (mm) => within(mm, LIMITS[name], (limit) => lenMark(limit, units), () => projectWith({ [name]: mm })))),
      ]
    : [];
  return [
    { id: 'window-shade', title: t('shade.kind'), folded: !shade, rows: [choice('shade.kind', SHADE_KINDS, shade?.kind ?? '', (kind) => set({ shade: kind ? { kind } : null })), ...shadeRows] },
    { id: 'window-project', title: t('proj.kind'), folded: !project, rows: [choice('proj.kind', PROJECT_KINDS, project?.kind ?? '', projectAs), ...projectRows] },
  ];
}
