/*
 * Holds the English wording for opening, listing and remembering project folders, as a table from
 * key to text that t looks up.
 */
import { texts } from '../../../base/texts';

/**
 * Names in braces must match what callers pass. Where one and other differ, callers give both n,
 * the number itself, and count, the number as shown.
 */
export default texts({
  'file.folder': 'Open folder',
  'folder.kind': 'Folder',
  'folder.reading': 'Reading {name}',
  'folder.files': { one: '{count} file', other: '{count} files' },
  'folder.models': { one: '{count} IFC model', other: '{count} IFC models' },
  'folder.drawings': { one: '{count} drawing', other: '{count} drawings' },
  'folder.status.truncated': 'Incomplete',
  'folder.role.backups': { one: '{count} older copy', other: '{count} older copies' },
  'folder.backup': 'Copy {number}',
  'folder.other': 'This kind of file can’t be opened here.',
  'folder.hint': 'This folder has no models.',
  'folder.toomany': 'The folder has more than {n} files. Choose one further down.',
  'folder.recent': 'Project folders',
  'folder.recent.reopen': 'Open {name}',
  'folder.recent.forget': 'Remove {name} from the list',
  'folder.recent.denied': '{name} was not opened: the browser was not allowed to read it.',
});
