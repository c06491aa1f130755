/*
 * English texts for the profile section and for the report on what bodies are made of.
 */
import { texts } from '../../../base/texts';

/**
 * The report builds its row labels from the kinds in VERDICTS, so solid.parametric and the others
 * must match them. solid.shared has separate forms for one element and for several.
 */
export default texts({
  'solid.profile': 'Profile',
  'solid.width': 'Width',
  'solid.depth': 'Depth',
  'solid.radius': 'Radius',
  'solid.resize': 'Resize the profile',
  'solid.shared': { one: 'One other element has this profile and changes with it.', other: '{n} other elements have this profile and change with it.' },
  'solid.bad': 'Type a length above 0.',

  'solid.open': 'Solids report',
  'solid.open.tip': 'Shows which elements are made of solids with parameters, and which of faces or triangles.',
  'solid.counting': 'Looking at the shapes',
  'solid.share': '{share} % of {n} shapes are solids whose sizes can be changed.',
  'solid.none': 'No element of this model has a body.',
  'solid.parametric': 'Solids with parameters',
  'solid.mixed': 'Partly',
  'solid.brep': 'Faces',
  'solid.tessellated': 'Triangles',
  'solid.other': 'Something else',
});
