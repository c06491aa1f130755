/// The views of the open project: what there are, what each shows, and what it is called. The records are read from the
/// model when somebody first asks after a change, and a file whose records don't read has none.

import { t } from '../../shell/texts/i18n';
import type { HalvynContext, ModelEntry } from '../core/state';
import { draftingKey, isDraftingId, readDraftingViews, type DraftingView } from './records/draft-records';
import { readLevels, type Level } from '../model/levels';
import { ModelWriter } from '../write/writer';
import { isSide, isUpright, parseViewKey, SIDES, splitKey, type PlanKind } from './keys';
import { annotationKey, copyRoot, readViewRecords, type Root } from './records/copies';
import { readFolders, type Folder } from './records/folders';
import type { EffectiveView } from './records/plan-views';
import type { ProjectedSettings } from './records/projected';
import { readSchemes, sheetRecords, type Scheme, type ViewProps, type ViewRow } from './records/schemes';
import { readSheets, sheetsOfView, type Sheet } from './records/sheets';
import { shownPlan, shownProjected, type ViewRecords } from './records/shown';
import { readSectionLines, sectionTitle, type SectionLineRecord } from './sections/section-lines';

export interface ViewsNow extends ViewRecords {
  sheets: Sheet[];
  folders: Folder[];
  schemes: Scheme[];
  props: ViewProps;
  offered: boolean;
  sections: SectionLineRecord[]; // and elevation markers
  dviews: DraftingView[];
}

const NOTHING: ViewsNow = {
  levels: [], views: new Map(), rcps: new Map(), templates: [], callouts: [], copies: [], projected: new Map(),
  sheets: [], folders: [], schemes: [], props: {}, offered: false, sections: [], dviews: [],
};

/// A plan whose settings can be changed.
export interface PlanTarget {
  level: string; // GlobalId
  kind: PlanKind;
  copy?: string; // id of an own copy of it
}

/// A view as the tabs above the stage name it.
export interface ElevationTab {
  key: string;
  name: string;
  kind: 'elevation' | 'section';
}

export class ProjectViews {
  private entry: ModelEntry | null = null;
  private revision = -1;
  private read: ViewsNow = NOTHING;

  constructor(private readonly app: Pick<HalvynContext, 'cur'>) {}

  get now(): ViewsNow {
    const entry = this.app.cur();
    if (entry === this.entry && (entry?.editor.revision ?? -1) === this.revision) return this.read;
    this.entry = entry;
    this.revision = entry?.editor.revision ?? -1;
    this.read = NOTHING;
    if (!entry) return this.read;
    const w = this.writer()!;
    this.read = { ...NOTHING, levels: quiet(() => readLevels(w), []), sections: readSectionLines(w) };
    this.read.dviews = quiet(() => readDraftingViews(w), []);
    this.read = quiet(() => ({ ...this.read, ...readViewRecords(w, this.read.levels), sheets: readSheets(w), folders: readFolders(w) }), this.read);
    this.read = quiet(() => ({ ...this.read, ...readSchemes(w) }), this.read);
    return this.read;
  }

  writer(): ModelWriter | null {
    const entry = this.app.cur();
    return entry && new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid);
  }

  levelOf(guid: string): Level | undefined {
    return this.now.levels.find((level) => level.guid === guid);
  }

  /// The key of a view as the plan editor names it.
  keyOf(level: number, kind: PlanKind, callout: string): string {
    if (callout) return isDraftingId(callout) ? draftingKey(callout) : `callout:${callout}`;
    const guid = this.now.levels.find(({ id }) => id === level)?.guid;
    return guid ? `${kind}:${guid}` : '';
  }

  /// The view that any key goes back to; nothing when there is none.
  rootOf(key: string): Root | null {
    const { copies, callouts, sections } = this.now;
    const { kind, ref } = splitKey(key) ?? { kind: '', ref: '' };
    if (kind === 'callout') return copyRoot(copies, callouts, ref, { levels: (guid) => !!this.levelOf(guid), sections: (guid) => sections.some((each) => each.guid === guid) });
    if (kind === 'plan' || kind === 'rcp') return this.levelOf(ref) ? { kind, ref, chain: [] } : null;
    if (kind === 'elevation' && isSide(ref)) return { kind, ref, chain: [] };
    return kind === 'section' && sections.some(({ guid }) => guid === ref) ? { kind, ref, chain: [] } : null;
  }

  draftingOf(key: string): DraftingView | undefined {
    return this.now.dviews.find(({ id }) => draftingKey(id) === key);
  }

  planSettings(key: string): EffectiveView | null {
    return shownPlan(this.now, key);
  }

  projectedSettings(key: string): ProjectedSettings {
    return shownProjected(this.now, key);
  }

  /// The elevation, section or own copy of one whose settings a view shows; nothing for plans.
  projectedOf(key: string): string | null {
    let at = key;
    for (let step = 0; step < 60 && !isUpright(at); step++) {
      const copy = this.now.copies.find(({ id }) => `callout:${id}` === at);
      if (!copy || !isUpright(copy.base)) return null;
      if (copy.mode === 'own') return at;
      at = copy.of;
    }
    return isUpright(at) ? at : null;
  }

  /// The plan whose settings a view shows: a level's, or that of an own copy on the way there.
  planOf(key: string): PlanTarget | null {
    let at = key;
    for (let step = 0; step < 60; step++) {
      const view = parseViewKey(at);
      if (!view) return null;
      if (view.kind !== 'callout') return { level: view.ref, kind: view.kind };
      const copy = this.now.copies.find(({ id }) => id === view.ref);
      const base = copy?.mode === 'own' ? parseViewKey(copy.base) : null;
      if (base && base.kind !== 'callout') return { level: base.ref, kind: base.kind, copy: copy!.id };
      at = copy?.of ?? this.now.callouts.find(({ id }) => id === view.ref)?.parent ?? '';
    }
    return null;
  }

  /// The key under which what is drawn on a view is kept.
  annotationKey(key: string): string {
    const view = parseViewKey(key);
    return view?.kind === 'callout' ? annotationKey(this.now.copies, view.ref) : key;
  }

  /// The plans, ceiling plans, callouts and drafting views in words; empty for other texts.
  viewName(key: string): string {
    const view = parseViewKey(key);
    if (!view) return splitKey(key)?.kind === 'drafting' ? (this.draftingOf(key)?.name ?? t('model.co.gone')) : '';
    if (view.kind === 'callout') return [...this.now.callouts, ...this.now.copies].find(({ id }) => id === view.ref)?.name ?? t('model.co.gone');
    const found = this.levelOf(view.ref);
    const level = found && (found.title ?? found.name);
    return level === undefined ? t('model.co.gone') : t(view.kind === 'rcp' ? 'model.co.of.rcp' : 'model.co.of.plan', { level });
  }

  /// The same for elevations and sections, too.
  anyName(key: string): string {
    const { kind, ref } = splitKey(key) ?? { kind: '', ref: '' };
    if (kind === 'elevation') return t(`res.sh.elev.${ref}`);
    if (kind === 'section') return sectionTitle(this.now.sections.find(({ guid }) => guid === ref));
    return this.viewName(key);
  }

  elevationViews(): ElevationTab[] {
    const { sections } = this.now;
    const tab = (line: SectionLineRecord): ElevationTab => ({ key: `section:${line.guid}`, name: sectionTitle(line), kind: line.kind });
    return [
      ...SIDES.map((side): ElevationTab => ({ key: `elevation:${side}`, name: t(`res.sh.elev.${side}`), kind: 'elevation' })),
      ...sections.filter(({ kind }) => kind === 'elevation').map(tab),
      ...sections.filter(({ kind }) => kind !== 'elevation').map(tab),
    ];
  }

  /// The keys of all views there are.
  existing(): Set<string> {
    const { levels, copies, callouts, dviews } = this.now;
    const further = [...copies, ...callouts].map(({ id }) => `callout:${id}`).filter((key) => this.rootOf(key)).concat(dviews.map(({ id }) => draftingKey(id)));
    return new Set([...levels.flatMap(({ guid }) => [`plan:${guid}`, `rcp:${guid}`]), ...this.elevationViews().map(({ key }) => key), ...further]);
  }

  /// What arrangements group views and sheets by.
  rows(): ViewRow[] {
    const { props, sheets } = this.now;
    const views = [...this.existing()].map((key): ViewRow => {
      const root = this.rootOf(key);
      const draft = this.draftingOf(key);
      const level = draft ? this.levelOf(draft.level) : root && this.levelOf(root.kind === 'section' ? (this.now.sections.find(({ guid }) => guid === root.ref)?.level ?? '') : root.ref);
      const settings = draft ? { scale: draft.scale } : isUpright(key) || !this.planSettings(key) ? this.projectedSettings(key) : this.planSettings(key)!;
      const copy = this.now.copies.some(({ id }) => `callout:${id}` === key);
      return {
        key,
        name: this.anyName(key),
        kind: copy ? 'copy' : splitKey(key)!.kind,
        level: level?.name ?? '',
        elevation: level?.elevation,
        scale: settings.scale ? String(settings.scale) : '',
        template: 'template' in settings ? settings.template : '',
        sheet: sheetsOfView(sheets, key)[0]?.sheetId ?? '',
        ...props[key],
      };
    });
    return [...views, ...sheetRecords(sheets, props)];
  }

  /// A name for a new view that no other one has.
  freeName(base: string): string {
    const taken = new Set([...this.now.copies, ...this.now.callouts].map(({ name }) => name));
    for (let n = 1; ; n++) {
      const name = n === 1 ? base : `${base} ${n}`;
      if (!taken.has(name)) return name;
    }
  }
}

function quiet<T>(read: () => T, missing: T): T {
  try {
    return read();
  } catch (error) {
    console.warn('[views]', error);
    return missing;
  }
}

declare module '../core/state' {
  interface State {
    views?: ProjectViews;
  }
}
