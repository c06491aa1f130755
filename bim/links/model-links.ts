/// The other model files that a project links. Each link is a document reference of the IFC project; where the
/// linked model stands and how it looks are JSON in a property set of the project, under the link's identifier.
/// Document references with other identifiers belong to other programs.

import { refuse } from '../../base/refusal';
import { angleOf, sub, turned, type Point } from '../../base/plane';
import { I4, invert, mul, scaling, type Matrix } from '../ifc/geometry/math';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { cleanLook, LINK_ID, type LinkLook } from './link-look';
import { clearLinkLooks } from './link-looks';

const LINKS_PSET = 'Orvane_Links';
const LOCATION_LENGTH = 255;
const MODES = ['file', 'map', 'points'] as const; // how the placement was found

export type LinkMode = (typeof MODES)[number];

export interface ModelLink {
  ref: number; // line of the document reference
  rel: number; // line of its relation with the project
  id: string; // "link-1"
  name: string;
  location: string;
  mode: LinkMode;
  m: Matrix; // from the link's mm to the model's mm, column by column
  look: LinkLook | null;
}

export function readLinks(w: ModelWriter): ModelLink[] {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) return [];
  const rows = w.readPset(project, LINKS_PSET) ?? {};
  return w.index.ofType('IFCRELASSOCIATESDOCUMENT').flatMap((rel): ModelLink[] => {
    const ref = w.read.r(rel, 'RelatingDocument');
    if (ref === undefined || !/documentreference/i.test(w.file.type(ref) ?? '') || !w.read.refs(w.read.a(rel, 'RelatedObjects')).includes(project)) return [];
    const text = (attribute: string) => w.read.str(w.read.a(ref, attribute)) ?? '';
    const id = text('Identification') || text('ItemReference');
    if (!LINK_ID.test(id)) return [];
    const { mode, m, look } = metaOf(rows[id]);
    return [
      {
        ref,
        rel,
        id,
        name: text('Name'),
        location: text('Location'),
        mode: MODES.find((each) => each === mode) ?? 'file',
        m: Array.isArray(m) && m.length === 16 && m.every(Number.isFinite) ? (m as number[]) : I4,
        look: cleanLook(look),
      },
    ];
  });
}

function metaOf(row: unknown): { mode?: unknown; m?: unknown; look?: unknown } {
  try {
    const meta: unknown = JSON.parse(String(row ?? ''));
    return typeof meta === 'object' && meta !== null ? meta : {};
  } catch {
    return {};
  }
}

const writeMeta = (w: ModelWriter, id: string, mode: LinkMode, m: Matrix, look: LinkLook | null) => {
  const [project] = w.index.ofType('IFCPROJECT');
  const meta = { mode, m: m.map((value) => w.round(value, 9)), ...(look && { look }) };
  w.upsertPset(project, LINKS_PSET, [[id, 'IFCTEXT', JSON.stringify(meta)]]);
};

const locationValue = (w: ModelWriter, location: string) => w.T(w.v4 ? 'IFCURIREFERENCE' : 'IFCLABEL', location.slice(0, LOCATION_LENGTH));

export interface NewLink {
  name: string;
  location?: string;
  mode?: LinkMode;
  m?: Matrix;
  look?: unknown;
}

/// The link keeps its identifier when the step is done again.
export const addLink = ({ name, location, mode = 'file', m = I4, look = null }: NewLink) => {
  const matrix = [...m];
  const clean = cleanLook(look);
  let link = '';
  return op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) refuse('model.err.link.noproject');
    if (!link) {
      const used = new Set(readLinks(w).map(({ id }) => id));
      let number = 1;
      while (used.has(`link-${number}`)) number++;
      link = `link-${number}`;
    }
    const id = w.makeNamed('IFCDOCUMENTREFERENCE', {
      Location: locationValue(w, location || name),
      [w.v4 ? 'Identification' : 'ItemReference']: w.T('IFCIDENTIFIER', link),
      Name: w.L(name),
    });
    w.makeNamed('IFCRELASSOCIATESDOCUMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: [w.H(project)], RelatingDocument: w.H(id) });
    writeMeta(w, link, mode, matrix, clean);
    clearLinkLooks(w, link);
    return { id, ids: [], link };
  });
};

export interface LinkChange {
  mode?: LinkMode;
  m?: Matrix;
  location?: string;
  look?: unknown; // null takes the default look away
}

const linkOf = (w: ModelWriter, id: string) => readLinks(w).find((each) => each.id === id) ?? refuse('model.err.link.none');

export function changeLinkIn(w: ModelWriter, id: string, { mode, m, location, look }: LinkChange): ModelLink {
  const link = linkOf(w, id);
  const clean = cleanLook(look);
  if (look !== undefined && look !== null && !clean) refuse('model.err.look.value');
  if (mode !== undefined || m !== undefined || look !== undefined) writeMeta(w, id, mode ?? link.mode, m ?? link.m, look === undefined ? link.look : clean);
  if (location !== undefined) w.write({ ...w.touch(link.ref), Location: locationValue(w, location) });
  return link;
}

export const changeLink = (id: string, change: LinkChange) => op((w) => ({ id: changeLinkIn(w, id, change).ref, ids: [] }));

export const removeLink = (id: string) =>
  op((w) => {
    const { rel, ref } = linkOf(w, id);
    w.remove(rel);
    w.dropTree(ref);
    w.upsertPset(w.index.ofType('IFCPROJECT')[0], LINKS_PSET, [[id, 'IFCTEXT', '']]);
    return { id: null, ids: [] };
  });

// ---- placing a link

export interface Georeference {
  kind: string; // "map" when the file says where it stands on the map
  matrix: Matrix; // from file units to map units
  mapUnitM: number; // m
}

/// The placement by which two models stand on the same map. `modelMm` and `linkMm` are the lengths of their units.
export function mapMatrix(model: Georeference | null | undefined, link: Georeference | null | undefined, modelMm: number, linkMm: number): number[] | null {
  if (model?.kind !== 'map' || link?.kind !== 'map') return null;
  const back = invert(model.matrix);
  if (!back) return null;
  // files on one grid may name its foot differently
  const unit = Math.abs(link.mapUnitM / model.mapUnitM - 1) < 1e-5 ? model.mapUnitM : link.mapUnitM;
  const toMetres = mul(scaling(unit), mul(link.matrix, scaling(1 / linkMm)));
  const fromMetres = mul(scaling(modelMm), mul(back, scaling(1 / model.mapUnitM)));
  return mul(fromMetres, toMetres);
}

type Place = readonly [x: number, y: number, z?: number]; // mm

/// The placement that brings a point of the link onto one of the model, and a second one into its direction.
export function pairsMatrix([[a, b], [a2, b2]]: readonly (readonly [link: Place, model: Place])[]): number[] {
  const plan = ([x, y]: Place): Point => [x, y];
  const turn = angleOf(sub(plan(b2), plan(b))) - angleOf(sub(plan(a2), plan(a)));
  const [x, y] = turned(plan(a), turn);
  const [c, s] = [Math.cos(turn), Math.sin(turn)];
  return [c, s, 0, 0, 0 - s, c, 0, 0, 0, 0, 1, 0, b[0] - x, b[1] - y, (b[2] ?? 0) - (a[2] ?? 0), 1];
}
