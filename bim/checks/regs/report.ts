/// The regulations that apply and what came of each rule, as a PDF.

import { toPdf } from '../../../formats/pdf/pages';
import { reportPages } from '../../structure/analysis/report-pages';
import type { PackRow, RegsSession } from './regulations-session';

type Words = (key: string, vars?: Record<string, unknown>) => string;

export async function regsReport(session: RegsSession, rows: readonly PackRow[], model: string, t: Words): ReturnType<typeof toPdf> {
  const title = t('regs.title');
  // Keyed by id, so a pack shared by several active profiles is listed once, at the place where it
  // first came up.
  const chain = [...new Map(session.active.flatMap((profile) => [...profile.chain, ...profile.parts]).map((pack) => [pack.id, pack])).values()];
  // Failed rows sort as 0 and all others as 1, so they lead the second table while the order
  // within each group stays. The sort works on a copy, as the caller's rows are readonly. Rows
  // that meet a rule and rows without a verdict are not separated. The 'sv' locale writes the date
  // as year-month-day.
  const pages = reportPages(
    [],
    [
      { title: t('regs.report.packs'), head: ['pack', 'edition', 'authority', 'state'].map((name) => t(`regs.report.${name}`)), numeric: [], rows: chain.map((pack) => [pack.name, pack.edition, pack.authority, t(`regs.pack.state.${pack.review.state}`)]) },
      { title: t('regs.report.rows'), head: ['where', 'rule', 'clause', 'need', 'found', 'result'].map((name) => t(`regs.col.${name}`)), numeric: [], rows: [...rows].sort((a, b) => Number(a.ok !== false) - Number(b.ok !== false)).map((row) => [row.where, row.rule.label, [row.packName, row.rule.clause].filter(Boolean).join(' '), session.limit(row.rule), session.found(row), session.result(row)]) },
    ],
    { title, sub: [model, new Date().toLocaleDateString('sv'), t('regs.guide')].join('   '), page: (n, of) => t('regs.report.page', { n, of }), continued: t('regs.report.continued') },
  );
  return toPdf(pages, { title });
}
