/*
 * Gives the wording for element types, looked up by text id: the names of the floor, roof and
 * ceiling types, the titles for each kind, and the message shown when a type does not suit an
 * element.
 */
import { texts } from '../../../base/texts';

export default texts({
  'eltype.floor-concrete': 'Concrete slab 200',
  'eltype.floor-screed': 'Concrete slab with floating screed',
  'eltype.floor-ground': 'Ground slab, insulated',
  'eltype.floor-timber': 'Timber joists with boards',
  'eltype.roof-tiled': 'Tiled roof, insulated between rafters',
  'eltype.roof-metal': 'Standing seam roof, insulated',
  'eltype.roof-flat': 'Flat concrete roof, warm',
  'eltype.ceiling-board': 'Plasterboard ceiling',
  'eltype.ceiling-fire': 'Plasterboard ceiling, two boards',
  'eltype.ceiling-panels': 'Wood panel ceiling',
  'model.err.eltype': 'This type is not made for this kind of element.',
  'eltype.type': 'Type',
  'eltype.none': 'No type',
  'eltype.title.floor': 'Floor type',
  'eltype.title.roof': 'Roof type',
  'eltype.title.ceiling': 'Ceiling type',
});
