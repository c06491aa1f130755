/// Hands the report out as a PDF.

import { toPdf } from '../../../formats/pdf/pages';
import type { HalvynContext } from '../../core/state';
import { reportPictures, reportTables, type ReportInput } from './report';
import { reportPages } from './report-pages';
import type { AnalysisResult, AnalysisSession } from './session';

/**
 * Turns a finished analysis into a PDF and hands it to the host to save. Settings and results are
 * packed into one input that feeds both the pictures and the tables, which are then laid out on
 * pages and converted to bytes. A status is shown only when the download gives back a name, so a
 * download that gives none ends without a message.
 */
export async function exportReport(app: HalvynContext, { now, swing, quake }: AnalysisSession, { frame, sol, check, joints, slabs }: AnalysisResult, key: string): Promise<void> {
  const { t } = app;
  const { bases, beamEnds, braces } = now.settings;
  const assumptions = Object.entries({ bases, beamEnds, braces }).map(([name, value]) => [t(`frame.ui.f-${name.toLowerCase()}`), t(`frame.ui.opt-${value}`)] as const);
  const input: ReportInput = { frame, sol, check, joints, slabs, settings: now.settings, swing, quake, key, assumptions, t };
  const title = t('frame.ui.report-title');
  // An empty model name is filtered out, so the line then holds the date alone, without leading
  // spaces. The date is the UTC day.
  const sub = [frame.model.name, new Date().toISOString().slice(0, 10)].filter(Boolean).join('   ');
  const pages = reportPages(reportPictures(input), reportTables(input), { title, sub, page: (n, of) => t('frame.ui.page', { n, of }), continued: t('frame.ui.continued') });
  const { bytes, missing } = await toPdf(pages, { title });
  const saved = await app.host.download(bytes, `${frame.model.name || 'model'}-analysis.pdf`, 'application/pdf');
  if (saved) app.status(missing ? t('frame.ui.pdf-missing', { n: missing }) : t('frame.ui.pdf-done', { file: saved }), false, true);
}
