/// Hands the open drawing, or the active model, to the other applications of the suite. The page names their
/// addresses; where it names none, nothing is offered.

import { sendHandoff } from '../../shell/files/handoff';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';

export interface OtherApplication {
  url: string;
  name: string;
}

/// The drafting application, as the page's root element names it.
export function draftingApplication(): OtherApplication | null {
  const { editUrl, editApp } = document.documentElement.dataset;
  return editUrl && editApp ? { url: editUrl, name: editApp } : null;
}

export async function editDrawing(app: HalvynContext, linked: boolean): Promise<void> {
  const to = draftingApplication();
  const file = app.ST.lastDwg?.file;
  if (!to || !file) return;
  const said = t('handoff.dwg.done', { file: file.name, app: to.name });
  await hand(app, to, () => file.file(), linked ? `${said} ${t('handoff.dwg.xrefs')}` : said);
}

/// The detailing application, as the page's root element names it.
export function detailingApplication(): OtherApplication | null {
  const { handoffUrl, handoffApp } = document.documentElement.dataset;
  return handoffUrl && handoffApp ? { url: handoffUrl, name: handoffApp } : null;
}

/// The active model goes as it is now, with unsaved changes.
export async function handIfc(app: HalvynContext, { url, name }: OtherApplication): Promise<void> {
  const entry = app.cur();
  if (!entry) return;
  const now = () => new File([entry.editor.save() as BlobPart], entry.name, { type: 'application/x-step' });
  await hand(app, { url, name }, async () => now(), t('handoff.ifc.done', { file: entry.name, app: name }));
}

async function hand(app: HalvynContext, to: OtherApplication, file: () => Promise<File>, said: string): Promise<void> {
  try {
    await sendHandoff(to.url, await file(), 'halvyn');
    app.status(said, false, true);
  } catch (error) {
    console.error(error);
    app.status(t((error as { code?: unknown }).code === 'blocked' ? 'handoff.blocked' : 'handoff.failed'), true);
  }
}
