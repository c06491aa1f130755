/// Where sheets are laid out: knows the project's papers and title blocks, what title blocks say, and what the placed
/// views draw. The editor, the PDF and whoever else needs a sheet's picture ask here.

import { runInSlices, runThrough } from '../../base/slices';
import type { DrawItem } from '../../formats/pdf/draw-list';
import type { PageSetup, PageSetups } from '../../formats/plot-styles/page-setups';
import { t } from '../../shell/texts/i18n';
import { titleBlock as officeBlock } from '../core/office/standard';
import { standardFor } from '../core/office/store';
import { displayUnit } from '../core/lengths';
import type { HalvynContext } from '../core/state';
import { nextTurn } from '../ifc/api';
import { readProjectInfo } from '../model/project/info';
import type { DrawKit } from '../plan/draw/kit';
import type { ProjectViews } from '../views/project-views';
import { readCalcSets, readNoteSets, type TextSet } from '../views/records/text-sets';
import type { PlacedView, Sheet } from '../views/records/sheets';
import { composing, type ComposedSheet, type DrawingCell } from './compose';
import { PEN_SETS, setForScale } from './drawing/pens';
import { creditRows, creditsOf, mergeCredits } from './credits';
import { sheetBlocks, sideWidth, type BlockContext } from './blocks';
import { BUILTIN_TITLEBLOCKS, fieldKeyOf, readFormats, STRIP, type SheetFormats, type TitleBlock } from './formats';
import { readHistory, type IssueHistory } from './history';
import type { CalcRow } from './calc';
import { cloudItems } from './marks';
import { choiceFor, readPenSets, resolveBase, type PenSets } from './pen-sets';
import { readPageSetups } from './page-setups';
import { OWN, lyingKey, papersWith, sizeOf, type PaperSize } from './papers';
import { PRINT_TABLES, type PrintStyle } from './print-style';
import { cleanSheetOrder, readSheetOrder, sheetOrder, type SheetOrder } from './sheet-sets';
import { Sources } from './sources';
import { legendSymbols, type LegendSymbol } from './symbol-legend';
import { askedBy, parseTitleSvg, svgTitleItems, type TitleDesign } from './svg-block';
import { titleBlockItems, type Room, type TitleField } from './title-block';

/**
 * Applies when the paper is no format of the project, or is one that gives no margin.
 */
const MARGIN = 10; // mm
const SPARE = 'a3';

/**
 * All that was read from one state of the model. It is replaced as a whole when the state changes,
 * so what is worked out later and kept on it (symbols, credits, calculations) lapses with it.
 */
interface Project {
  at: unknown; // the state of the model that it was read from
  formats: SheetFormats;
  papers: Record<string, PaperSize>;
  info: Record<string, string>; // by "@group.field"
  notes: ReadonlyMap<string, TextSet>;
  issues: IssueHistory['issues'];
  pens: PenSets | null;
  order: SheetOrder;
  pageSetups: PageSetups;
  symbols?: LegendSymbol[]; // once a sheet asks for them
  credits?: string[][];
  calcs: ReadonlyMap<string, TextSet>;
  /// Works out a calculation from the model; there once a sheet with one was composed.
  calculate?: (text: string) => CalcRow[];
  /**
   * Two sets with the same text share one result.
   */
  worked: Map<string, CalcRow[]>; // by their texts
}

export class SheetDesk {
  readonly sources: Sources;
  private kept: Project | null = null;
  /**
   * By the SVG text itself, so entries stay right when the model changes. Null is kept too, for a
   * text that gave no design.
   */
  private readonly designs = new Map<string, TitleDesign | null>();
  /**
   * By "kind:ref", so a view placed on two sheets shares the ratio that it came to last.
   */
  private readonly fits = new Map<string, number>(); // the ratio at which a fitted view was last drawn

  constructor(
    private readonly app: HalvynContext,
    private readonly views: ProjectViews,
    kit: () => DrawKit,
    /// Reads the model for calculations.
    private readonly calculator: () => Promise<(text: string) => CalcRow[]>,
  ) {
    // Reads the pens when it is called, not when the desk is made, so pens changed in the project
    // take effect. Without a set for the view, the built-in one for the ratio steps in.
    this.sources = new Sources(app, views, kit, (key, ratio) => {
      const { pens } = this.now;
      const base = pens && resolveBase(choiceFor(pens, this.views.annotationKey(key)), ratio, pens.own);
      return { pens: base?.set?.mm ?? PEN_SETS[setForScale(ratio)], palette: base?.palette };
    });
  }

  /// The project's formats, papers and facts, read once for each state of the model.
  get now(): Project {
    const at = this.views.now;
    // Compared by identity: while the views return the same state object, everything read from it
    // is reused, together with what was added to it later.
    if (this.kept?.at === at) return this.kept;
    const w = this.views.writer();
    const formats = w ? readFormats(w) : { formats: [], titleBlocks: [] };
    // Facts without a value get no entry, while a number 0 stays as "0".
    const info = w ? readProjectInfo(w).groups.flatMap(({ fields }) => fields.flatMap(({ key, value }) => (value === null ? [] : [[`@${key}`, String(value)]]))) : [];
    const papers = papersWith(formats.formats);
    return (this.kept = {
      at,
      formats,
      papers,
      info: Object.fromEntries(info) as Record<string, string>,
      notes: new Map((w ? readNoteSets(w) : []).map((set) => [set.id, set])),
      calcs: new Map((w ? readCalcSets(w) : []).map((set) => [set.id, set])),
      worked: new Map(),
      issues: w ? readHistory(w).issues : [],
      pens: w && readPenSets(w),
      order: w ? readSheetOrder(w) : cleanSheetOrder(null),
      pageSetups: w ? readPageSetups(w, papers) : { setups: [], model: '' },
    });
  }

  get printTable(): PrintStyle {
    return this.now.pens?.print ?? '';
  }

  setupNamed(name: string | undefined): PageSetup | undefined {
    return this.now.pageSetups.setups.find((each) => each.name === name);
  }

  /// The table of a page setup, or the project's.
  tableOf(setup: Pick<PageSetup, 'style'> | undefined): PrintStyle {
    // Built-in tables come first, then the project's by name. A style found in neither gets the
    // project's own table, as does a missing setup.
    return PRINT_TABLES.find((each) => each === setup?.style) ?? this.now.pens?.tables.find(({ name }) => name === setup?.style) ?? this.printTable;
  }

  paperName(key: string): string {
    // A format that the project no longer has shows its bare key.
    if (key.startsWith(OWN)) return this.now.formats.formats.find(({ id }) => OWN + id === key)?.name ?? key;
    return /^a\d$/.test(key) ? key.toUpperCase() : t(`res.sh.paper.${key}`);
  }

  paperOf({ paper }: Pick<Sheet, 'paper'>): PaperSize {
    const { papers } = this.now;
    // First the papers by key, then a size taken from the key itself, and at last the spare one,
    // so that a sheet with an unknown paper can still be laid out.
    return papers[paper] ?? sizeOf(paper) ?? papers[SPARE];
  }

  blockOf({ titleBlock }: Pick<Sheet, 'titleBlock'>): TitleBlock {
    const { titleBlocks } = this.now.formats;
    return titleBlocks.find(({ id }) => id === titleBlock) ?? titleBlocks.find(({ id }) => id === STRIP)!;
  }

  marginOf({ paper }: Pick<Sheet, 'paper'>): number {
    const own = this.now.formats.formats.find(({ id }) => OWN + id === lyingKey(paper));
    // Only a missing margin gets the usual one; a format's margin of 0 stays 0.
    return own?.margin ?? MARGIN;
  }

  /// What the sheet's title block says, by key. What the office always writes stands where the sheet says nothing.
  valuesOf(sheet: Pick<Sheet, 'number' | 'title' | 'fields'>, scale = ''): Record<string, string> {
    // Office fields without a value are dropped here, or they would blank out the date or a
    // project fact of the same key.
    const office = officeBlock(standardFor(this.app.cur()).standard).fields.flatMap(({ key, value }) => (value ? [[fieldKeyOf(key), value]] : []));
    // A field with nothing but blanks counts as not filled in, so that the office's value shows
    // through.
    const given = Object.entries(sheet.fields).filter(([, value]) => value.trim());
    // Later entries win: today's date, project facts, the office, then the sheet's fields. Number,
    // title and scale come last, so a field with one of these keys can't replace them.
    return { date: today(), ...this.now.info, ...(Object.fromEntries(office) as Record<string, string>), ...Object.fromEntries(given), number: sheet.number, title: sheet.title, scale };
  }

  private designOf(svg: string): TitleDesign | null {
    // Asks whether the text has an entry, not what the entry is: a kept null would otherwise be
    // parsed again each time.
    if (!this.designs.has(svg)) this.designs.set(svg, parseTitleSvg(svg));
    return this.designs.get(svg) ?? null;
  }

  /// What a title block asks of each sheet, with the words for it.
  fieldsOf(block: TitleBlock): TitleField[] {
    // Only keys that the built-in blocks use are looked up in the texts. Any other key is shown as
    // it is written.
    const usual = new Set(BUILTIN_TITLEBLOCKS.flatMap((each) => (each.place === 'svg' ? [] : each.fields.map(({ key }) => key))));
    const named = (key: string) => (usual.has(key) ? t(`sf.field.${key}`) : key);
    if (block.place !== 'svg') return block.fields.map((field) => ({ ...field, label: field.label || named(field.key) }));
    const design = this.designOf(block.svg);
    return design ? askedBy(design).map((key) => ({ key, label: named(key), size: 'normal' })) : [];
  }

  private frameOf(sheet: Sheet, scale: string): { items: DrawItem[]; room: Room } {
    const [size, margin, block] = [this.paperOf(sheet), this.marginOf(sheet), this.blockOf(sheet)];
    const values = this.valuesOf(sheet, scale);
    if (block.place === 'svg') {
      const design = this.designOf(block.svg);
      // Without a design nothing is drawn and the room is the page within its margins: 420 by 297
      // with a margin of 10 leaves 10, 10 to 410, 287.
      return design ? svgTitleItems(design, { PW: size[0], PH: size[1], margin, vals: values }) : { items: [], room: [margin, margin, size[0] - margin, size[1] - margin] };
    }
    return titleBlockItems({ ...block, fields: this.fieldsOf(block) }, size, margin, { values, label: (key) => t(`sf.cell.${key}`) });
  }

  private context(sheet: Sheet): BlockContext {
    const { notes, issues, info } = this.now;
    const values = { ...this.valuesOf(sheet), ...Object.fromEntries(Object.entries(info).map(([key, value]) => [key.slice(1), value])) };
    const sheets = sheetOrder(this.views.now.sheets, this.now.order);
    // Held so that the two functions below keep their results on the state that this context was
    // made for. Each runs only when a block asks, and other sheets of that state then reuse the
    // result.
    const now = this.now;
    const credits = () => (now.credits ??= creditRows(mergeCredits(creditsOf(this.views.writer()!, this.app.cur()!.name))));
    const symbols = () => (now.symbols ??= legendSymbols(this.views.writer()!, displayUnit()));
    return { notes, values, issues, sheets, symbols, credits, calc: (id) => this.calculation(id), units: displayUnit(), t };
  }

  private calculation(id: string): { name: string; rows: readonly CalcRow[] } | null {
    const { calcs, worked, calculate } = this.now;
    const set = calcs.get(id);
    if (!set) return null;
    const rows = worked.get(set.text) ?? calculate?.(set.text);
    if (rows) worked.set(set.text, rows);
    return { name: set.name, rows: rows ?? [{ kind: 'text', name: set.name, value: '' }] };
  }

  /// What a placed view draws, as far as it was loaded. One that fits itself is drawn for the scale that it last came to.
  cellOf(view: PlacedView): DrawingCell | null {
    // A ratio of 0 means that the view fits itself. If it last came to 50, the picture for 50 is
    // asked for first, and then the one for the view as it was placed.
    const ratio = view.ratio || this.fits.get(`${view.kind}:${view.ref}`) || 0;
    return this.sources.cellOf({ ...view, ratio }) ?? this.sources.cellOf(view);
  }

  /// The sheet from what was loaded for it.
  composeNow = (sheet: Sheet): ComposedSheet => runThrough(this.composing(sheet));

  /**
   * A generator, so that the same work can run through at once for composeNow or in slices for
   * compose, which lets other work in between.
   */
  private composing(sheet: Sheet): Generator<void, ComposedSheet> {
    return composing(sheet, {
      size: this.paperOf(sheet),
      units: displayUnit(),
      block: (scale) => this.frameOf(sheet, scale),
      cellOf: (view) => this.cellOf(view),
      blocks: (views, area) => sheetBlocks(sheet, views, area, this.context(sheet)),
      clouds: cloudItems(sheet.clouds ?? [], { show: sheet.cloudShow, current: sheet.fields.revision ?? '' }),
      side: sideWidth(sheet),
      asShown: t('sf.cell.asshown'),
    });
  }

  /// The sheet with all that it shows. Views that fit themselves are drawn for the scale that they come to.
  async compose(sheet: Sheet, progress?: (done: number, total: number) => void): Promise<ComposedSheet> {
    // Starts over whenever a load doesn't succeed. The calculator is checked again at the top,
    // because the model may have another state by then, and a new state begins without one.
    for (;;) {
      if (sheet.calcBlocks?.length && !this.now.calculate) {
        // Held across the wait, so that the calculator lands on the state that asked for it.
        const { now } = this;
        now.calculate = await this.calculator();
      }
      if (!(await this.sources.load(sheet.views, progress))) continue;
      const first = await runInSlices(this.composing(sheet), nextTurn);
      // The first pass tells which ratio each fitting view came to. Schedules are left out and
      // don't cause a second pass.
      const fitted = first.views.filter(({ i }) => !sheet.views[i].ratio && sheet.views[i].kind !== 'schedule').map(({ i, ratio }) => ({ ...sheet.views[i], ratio }));
      if (!fitted.length) return first;
      if (!(await this.sources.load(fitted))) continue;
      // Must come before the second pass, since cellOf looks here for the ratio. A view that came
      // to 73 was just loaded for 73 and is now found under it.
      for (const { kind, ref, ratio } of fitted) this.fits.set(`${kind}:${ref}`, ratio);
      return runInSlices(this.composing(sheet), nextTurn);
    }
  }
}

/// The day by the computer's own clock: "2026-01-31".
export function today(): string {
  const now = new Date();
  // Built from the local parts, as toISOString would give the day in UTC, which can differ around
  // midnight. Months count from 0, hence the 1, and January becomes "01".
  return [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0')).join('-');
}
