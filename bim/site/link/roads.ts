/// Linked roads in the model: their surfaces as elements of the site, the parts of one road in one group.

import { t } from '../../../shell/texts/i18n';
import { apply } from '../../ifc/geometry/math';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { addToSite, markedWith } from '../terrain/marked';
import { setGroundBody, siteMap } from '../terrain/ground-body';

const ROAD_PSET = 'Orvane_LinkedRoad';
const GROUP_PSET = 'Orvane_RoadGroup';
const ASPHALT = [0.45, 0.46, 0.48];

export const readRoads = (w: ModelWriter): { id: number; link: string }[] =>
  markedWith(w, ROAD_PSET, 'IFCGEOGRAPHICELEMENT').map((id) => ({ id, link: ownSet(w, id, ROAD_PSET)?.text('LinkId') ?? '' }));

/// A road that came before is made again under the same GlobalId.
export const placeRoad = ({ id: link, name, alignment, road, points, faces }: { id: string; name: string; alignment: string; road: string; points: number[]; faces: number[] }) =>
  op((w) => {
    // Looked up by the link's id, not by the name, so a renamed road is still found.
    const known = readRoads(w).find((each) => each.link === link);
    const guid = known && (w.guidOf(known.id) ?? undefined);
    // The GlobalId is read before this line, while the old element still exists. Dropping first
    // would leave nothing to take it from.
    if (known) w.dropProduct([known.id]);
    const { id } = addToSite(w, { className: 'IFCGEOGRAPHICELEMENT', name: name || t('sl.road'), guid, objectType: 'Road', predefined: 'USERDEFINED' });
    const toSite = siteMap(w);
    const corners = Array.from({ length: points.length / 3 }, (_, i) => apply(toSite, points[3 * i], points[3 * i + 1], points[3 * i + 2]).map((mm) => w.round(w.u(mm), 3)));
    // Corner numbers count from 0 in the package and from 1 in IFC: a face 0, 1, 2 is written as
    // 1, 2, 3.
    const CoordIndex = Array.from({ length: faces.length / 3 }, (_, i) => [faces[3 * i] + 1, faces[3 * i + 1] + 1, faces[3 * i + 2] + 1]);
    // A road without faces still becomes an element with its property set and group, but gets no
    // body.
    if (CoordIndex.length) {
      const list = w.makeNamed('IFCCARTESIANPOINTLIST3D', { CoordList: corners });
      setGroundBody(w, id, w.makeNamed('IFCTRIANGULATEDFACESET', { Coordinates: w.H(list), Closed: w.T('IFCBOOLEAN', false), CoordIndex }), 'Road', ASPHALT);
    }
    // By this set readRoads finds the element again. Without it the next package would add a
    // second road beside this one.
    w.upsertPset(id, ROAD_PSET, [['LinkId', 'IFCIDENTIFIER', link]]);
    if (alignment) groupUnder(w, alignment, road, id);
    return { id, ids: [id] };
  });

/// The parts of one road stand in one group.
function groupUnder(w: ModelWriter, alignment: string, name: string, element: number): void {
  // The alignment's id decides which group it is. The name is written only when the group is made,
  // so a later part with another road name joins the group without renaming it.
  const known = w.index.ofType('IFCGROUP').find((id) => ownSet(w, id, GROUP_PSET)?.text('AlignmentId') === alignment);
  const group = known ?? w.makeNamed('IFCGROUP', { GlobalId: w.gid(), OwnerHistory: w.ownerHistory(), Name: w.L(name), ObjectType: w.L('Road') });
  if (known === undefined) w.upsertPset(group, GROUP_PSET, [['AlignmentId', 'IFCLABEL', alignment]]);
  w.joinRelation('IFCRELASSIGNSTOGROUP', 'RelatedObjects', element, 'RelatingGroup', group);
}
