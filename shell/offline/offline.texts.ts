/*
 * Gives the wording of the offline form; `{size}` and `{date}` have to match the names of the
 * values that the form passes along with 'offline.kept'.
 */
import { texts } from '../../base/texts';

export default texts({
  'offline.title': 'Without a connection',
  'offline.about': 'Keeps the application on this device, so that it starts without a connection. Your files stay where they are.',
  'offline.save': 'Save for offline',
  'offline.again': 'Renew the copy',
  'offline.drop': 'Remove the copy',
  'offline.saving': 'Saving the application for offline use',
  'offline.kept': '{size} kept since {date}. Newer versions are taken over by themselves.',
  'offline.failed': 'The application could not be kept. Is there a connection, and enough room on this device?',
});
