/*
 * Holds the start screen's English texts by key; start-ui.ts looks them up through t, which fills
 * in {name} from the values it passes.
 */
import { texts } from '../../base/texts';

export default texts({
  'home.open': 'Open file',
  'home.recent': 'Recent',
  'home.recent.none': 'The files you open and save are listed here.',
  'home.recent.forget': 'Remove {name} from the list',
  'home.drop': 'Drop to open',
  'home.refused': '{name} can’t be opened here.',
  'home.settings': 'Settings',
  'home.tools': 'Tools',
  'home.tools.tip': 'Shows the tools before anything is open.',
  'home.other': 'Opens {name} in a new tab.',
  'home.help': 'Help',
});
