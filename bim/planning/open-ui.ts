/// Opening a construction schedule, or beginning one from the storeys.

import type { HalvynContext } from '../core/state';
import { readMspdi } from './mspdi';
import { type Schedule, setSchedule } from './session';
import { readTasks, storeyTasks } from './tasks';

/**
 * Turns schedule text into tasks and sets them on the current entry, whether the text comes from a
 * picked file or from a caller of `loadSchedule`. The form is told by the file's ending or by how
 * its text begins. A schedule can also be started from the model's storey names, without any file.
 */
export const SCHEDULE_FILES = ['.csv', '.xml', '.mspdi'];

/// A schedule out of the text of a file, whatever its form.
export const readSchedule = (name: string, text: string): Schedule => ({ ...(/\.(xml|mspdi)$/i.test(name) || /^\ufeff?\s*<(\?xml|Project)/.test(text) ? readMspdi(text) : readTasks(text)), file: name });

/// Gives whether there were any tasks.
export function loadSchedule(app: HalvynContext, name: string, text: string): boolean {
  const entry = app.cur();
  if (!entry) return false;
  const schedule = readSchedule(name, text);
  // Checked before `setSchedule`, so a file without tasks replaces nothing. The first error fills
  // the message; XML reports none and gets the general one.
  if (!schedule.tasks.length) {
    const [error] = schedule.errors;
    app.status(app.t(error ? `fd.err.${error.message}` : 'fd.none', { ...error }), true);
    return false;
  }
  setSchedule(entry, schedule);
  app.status(app.t('fd.loaded', { file: name, n: schedule.tasks.length }), false, true);
  return true;
}

export async function openSchedule(app: HalvynContext): Promise<void> {
  const [file] = await app.host.openFile([{ description: app.t('fd.files'), extensions: SCHEDULE_FILES }]);
  if (file) loadSchedule(app, file.name, await file.text());
}

export function startSchedule(app: HalvynContext): void {
  const entry = app.cur();
  const names = entry?.model.storeys.map(({ name }) => name) ?? [];
  // Without an entry or storeys nothing happens.
  if (entry && names.length) setSchedule(entry, { tasks: storeyTasks(names), errors: [], file: entry.name });
}
