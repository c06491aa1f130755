/// Every design finding in words: the application's own, and those of providers that add-ons register. They go to the
/// Design panel, and those that need attention to the list of problems.

import type { Dispose } from '../../../base/dispose';
import { runInSlices } from '../../../base/slices';
import type { GivenProblem } from '../../../shell/problems/problems';
import { nextTurn } from '../../ifc/api';
import { fmtArea, lenMark } from '../../core/units';
import { displayUnit } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { finite, recordOf } from '../../write/rows';
import { type Basis, type Finding, type Group, type Level, runDesignChecks } from './design-checks';
import { readingDesign } from './design-input';
import { cleanLimits } from './limits';
import { livingFindings } from './living';

/**
 * The browser's local storage keeps the person's limits under this key. keepLimits writes it and
 * storedLimits reads it, so a changed key would leave limits already stored unread.
 */
export const LIMITS_KEY = 'halvyn.designlimits';

export interface ShownFinding {
  id: string;
  level: Level;
  title: string;
  why: string;
  figures: string[];
  guids: string[];
  /**
   * Null when nothing usable was given as the basis; designProblems then puts the words of
   * 'dc.basis.none' in its place.
   */
  basis: Basis | null;
  group?: Group; // of the application's own
  fix?: { label: string; run(): unknown };
}

// ---- providers

export interface DesignProvider {
  /// Its findings now, in the person's language.
  check(): { findings?: readonly (Omit<ShownFinding, 'figures' | 'basis' | 'group'> & { figures?: string[]; basis?: unknown })[] } | null | undefined | void;
}

/**
 * Being a set, it holds a provider registered twice once, and the first dispose then removes it
 * for both callers.
 */
const providers = new Set<DesignProvider>();
const listeners = new Set<() => void>();

export const designProviders = (): readonly DesignProvider[] => [...providers];
/**
 * Listeners run at once, in the order they were added, and get no findings handed over: they have
 * to ask for them again.
 */
export const designChanged = (): void => listeners.forEach((listener) => listener());

export function addDesignProvider(provider: DesignProvider): Dispose {
  providers.add(provider);
  designChanged();
  return () => {
    // delete gives true only while the provider is still registered, so disposing a second time
    // tells nobody.
    if (providers.delete(provider)) designChanged();
  };
}

export function onDesignChange(listener: () => void): Dispose {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/// What a finding rests on, as a provider gives it.
export function cleanBasis(value: unknown): Basis | null {
  // The value comes from an add-on, so nothing about its shape is relied on. A kind other than the
  // three known ones makes the whole basis null.
  const given = recordOf(value);
  const kind = (['clause', 'method', 'ours'] as const).find((each) => each === given.kind);
  if (!kind) return null;
  // Undefined and null become an empty text; anything else is turned into a string, trimmed, then
  // cut to the given length.
  const text = (name: string, most: number) => (given[name] === undefined || given[name] === null ? '' : String(given[name] as string).trim().slice(0, most));
  const [doc, clause] = [text('doc', 200), text('clause', 100)];
  // A clause may do without a text of its own: doc 'Code A' with clause '3.2' reads 'Code A, 3.2'.
  // The other two kinds need a text, else the basis is null.
  const said = text('text', 300) || (kind === 'clause' ? [doc, clause].filter(Boolean).join(', ') : '');
  return said ? { kind, text: said, ...(doc ? { doc } : {}), ...(clause ? { clause } : {}) } : null;
}

// ---- in words

export function storedLimits(): unknown {
  // Unreadable JSON or a storage that throws counts as no limits set. What does parse is returned
  // as it is, so callers pass it through cleanLimits before using single values.
  try {
    return JSON.parse(localStorage.getItem(LIMITS_KEY) ?? '{}');
  } catch {
    return {};
  }
}

type Words = Pick<HalvynContext, 't'>;

const figureText = ({ t }: Words, { id, value, unit }: Finding['figures'][number]): string => {
  // A table of functions, so only the formatter of the given unit runs. Areas arrive in square
  // metres and fmtArea is handed them times 1e6, as square millimetres. A ratio of 12.04 reads '1
  // : 12'.
  const words = { count: () => String(Math.round(value)), mm: () => lenMark(value, displayUnit()), m2: () => fmtArea(value * 1e6, displayUnit()), ratio: () => `1 : ${Number(value.toFixed(1))}` }[unit]();
  // Capitals in the id become an underscore and a small letter to form the key: 'roomMin' looks up
  // 'dc.fig.room_min'.
  return `${t(`dc.fig.${id.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)}`)}: ${words}`;
};

/**
 * Without limits given, storage is read and parsed on each call. collect passes one cleaned set
 * instead, so all its findings are worded against the same limits.
 */
export function shownFinding(app: Words, { id, group, kind, level, vars, figures, guids, limit }: Finding, limits = cleanLimits(storedLimits())): ShownFinding {
  const { t } = app;
  // The limit a finding was held against becomes one more figure, after its own. A finding without
  // a limit gets none, and its basis below is then 'dc.basis.sense'.
  const held = limit && figureText(app, { id: 'limit', value: limits.values[limit], unit: limit === 'rampSlope' ? 'ratio' : limit === 'roomMin' ? 'm2' : 'mm' });
  return {
    id, level, group, guids,
    title: t(`dc.f.${kind}.title`, vars),
    why: t(`dc.f.${kind}.why`, vars),
    figures: [...figures.map((figure) => figureText(app, figure)), ...(held ? [held] : [])],
    basis: { kind: 'ours', text: t(!limit ? 'dc.basis.sense' : limits.from[limit] === 'yours' ? 'dc.basis.yours' : 'dc.basis.start') },
  };
}

/// All findings on the active model, worked out beside the person's work. One source that fails leaves the others;
/// nothing comes when the model changed meanwhile, since it is asked for again then.
export async function collect(app: HalvynContext): Promise<ShownFinding[] | null> {
  const entry = app.cur();
  // An empty list means there is nothing to check, unlike the null further down, which tells the
  // caller that this run is out of date.
  if (!entry || entry.editor.mid === null) return [];
  const { t } = app;
  const file = entry.ifc.api.file(entry.ifc.mid);
  const { version } = file;
  const found: ShownFinding[] = [];
  // Out of date means either that the file was edited since its version was taken above, or that
  // another model became the active one.
  const gone = () => file.version !== version || app.cur() !== entry;
  // Awaiting the work catches a rejected promise as well as a direct throw. What was pushed to
  // found before the failure stays there. An error after the model changed is not logged, since
  // pause throws on purpose then.
  const guarded = async (what: string, work: () => unknown) => {
    try {
      await work();
    } catch (error) {
      if (!gone()) console.error(`[design] ${what} failed.`, error);
    }
  };
  await guarded('The checks', async () => {
    const words = { room: t('dc.word.room'), floor: t('dc.word.floor'), stair: t('dc.word.stair'), ramp: t('dc.word.ramp'), column: t('dc.word.column') };
    const pause = async () => {
      // The model can change while this turn is given away, so it is checked right after. Throwing
      // is what ends the reading between two slices.
      await nextTurn();
      if (gone()) throw new Error('The model changed.');
    };
    const input = await runInSlices(readingDesign(entry, words), pause);
    // This has to be set before runDesignChecks gets the input, so that the checks know which
    // stair topics the regulations already report.
    input.covered = coveredBy(app);
    const limits = storedLimits();
    const clean = cleanLimits(limits);
    const show = (findings: readonly Finding[]) => found.push(...findings.map((each) => shownFinding(app, each, clean)));
    // Shown before the living findings are worked out, so these stay if that slower part fails.
    show(runDesignChecks(input, limits).findings);
    show(await runInSlices(livingFindings(entry, input, clean.values), pause));
  });
  if (gone()) return null;
  // designProviders gives a copy, so a provider that comes or goes during the loop does not
  // disturb it. Each is guarded on its own, and one that throws does not keep the next from being
  // asked.
  for (const provider of designProviders()) {
    await guarded('A provider', () => {
      for (const each of provider.check()?.findings ?? []) found.push({ ...each, figures: each.figures ?? [], basis: cleanBasis(each.basis) });
    });
  }
  return found;
}

/**
 * Rule codes of the problem store against the topic names used in the covered set. A code that is
 * not listed covers nothing.
 */
const TOPICS: Record<string, string | undefined> = { 'stair.riser.max': 'riser', 'stair.tread.min': 'tread', 'stair.width.min': 'width', 'stair.headroom.min': 'headroom' };

/// What active regulations report of stairs already.
function coveredBy({ problems }: HalvynContext): Set<string> {
  const own = problems.store.list({ accepted: 'show' }).filter(({ code, severity }) => TOPICS[code] && severity !== 'info');
  // One entry for each element and topic: a 'stair.riser.max' problem about element X gives
  // 'X|riser'.
  return new Set(own.flatMap(({ code, about = [] }) => about.map(({ id }) => `${id}|${TOPICS[code]}`)));
}

const MOST_ABOUT = 50;

export function designProblems(findings: readonly ShownFinding[], { t, label }: { t: HalvynContext['t']; label(guid: string): string }): GivenProblem[] {
  const seen = new Set<string>();
  return findings.flatMap(({ id, level, title, why, figures, guids, basis, fix }): GivenProblem[] => {
    // The first finding with an id wins. In the order collect gives them, the application's own
    // come before those of providers.
    if (level === 'ok' || !id || seen.has(id)) return [];
    seen.add(id);
    // Empty and repeated ids go before the cut, so the cap counts different elements.
    const about = [...new Set(guids.filter(Boolean))].slice(0, MOST_ABOUT).map((guid) => ({ kind: 'element', id: guid, ...(label(guid) ? { label: label(guid) } : {}) }));
    const words = [`${title}.`, why, figures.length ? `${figures.join('; ')}.` : '', `${basis?.text || t('dc.basis.none')}.`].filter(Boolean).join(' ');
    // The code is the id up to its first colon or dot, at most 40 characters: 'room.small:abc'
    // gives 'design.room'. The severity stays 'note' whatever the level, which is told in the text
    // instead. Of a fix only the label goes along, not its function.
    return [{
      id,
      code: `design.${id.split(':')[0].split('.')[0].slice(0, 40)}`,
      severity: 'note',
      text: `${t(`dc.level.${level === 'act' ? 'act' : 'look'}`)}: ${words}`,
      about,
      ...(fix ? { fixes: [{ id: 'fix', action: 'run' as const, text: fix.label }] } : {}),
    }];
  });
}

export const keepLimits = (values: Record<string, unknown>): void => {
  // The whole record is replaced, so a limit missing from values is no longer stored. An empty
  // string is kept besides the finite values; anything else is dropped.
  localStorage.setItem(LIMITS_KEY, JSON.stringify(Object.fromEntries(Object.entries(values).filter(([, value]) => value === '' || finite(value, null) !== null))));
  designChanged();
};
