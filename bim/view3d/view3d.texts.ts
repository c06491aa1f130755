/*
 * English wording for the 3D view's looks, tools and view panes, found by key; the {view} slot has
 * to survive any rewording under that same name.
 */
import { texts } from '../../base/texts';

export default texts({
  'look.edges': 'With edges',
  'look.shaded': 'Without edges',
  'look.wireframe': 'Wireframe',
  'look.clay': 'Clay',
  'look.soft': 'Soft shadows',
  'look.ink': 'Ink drawing',
  'look.failed': 'This device cannot draw that look. The view is shaded instead.',
  'view.section': 'Section',
  'view.section.around': 'Section box',
  'view.measure': 'Distance',
  'view.measure.area': 'Area',
  'view.walk': 'Walk',
  'view.four': 'Four views',
  'ui.vp.activate': 'Work in this view: {view}',
});
