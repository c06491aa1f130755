import { texts } from '../../../base/texts';

export default texts({
  'home.title': 'Open a model or start a building',
  'home.how': 'Drop IFC, DWG, DXF or point cloud files anywhere on this page.',
  'home.open': 'Open file',
  'home.new': 'New building',
  'home.sample': 'Sample house',
  'home.sample.about': 'Sample house, ready to edit',
  'home.recent': 'Recent',
  'home.recent.none': 'The files you open and save are listed here.',
  'home.recent.forget': 'Remove {name} from the list',
  'home.drop': 'Drop to open',
  'home.models': 'Building models',
  'home.refused': '{name} can’t be opened here.',
  'home.settings': 'Settings',
  'home.tools': 'Tools',
  'home.tools.tip': 'Shows the tools before anything is open.',
  'home.help': 'Help',
});
