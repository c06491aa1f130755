/// Linked models can look different in each view. The looks of a view are one row of a property set of the project,
/// as JSON; a link without one there has the look that its record gives it for all views.

import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { isUpright, parseViewKey } from '../views/keys';
import { cleanLook, isRecord, LINK_ID, type LinkKind, type LinkLook } from './link-look';

const LOOKS_PSET = 'Orvane_LinkLooks';
const FORMAT = 'orvane-linklooks';

/// By view key, then by link.
export type LinkLooks = ReadonlyMap<string, ReadonlyMap<string, LinkLook>>;

export const mayLook = (key: string): boolean => key === '3d' || !!parseViewKey(key) || isUpright(key);

export function readLinkLooks(w: ModelWriter): LinkLooks {
  const looks = new Map<string, Map<string, LinkLook>>();
  const [project] = w.index.ofType('IFCPROJECT');
  for (const [key, text] of Object.entries((project !== undefined && w.readPset(project, LOOKS_PSET)) || {})) {
    const links = mayLook(key) && text ? linksIn(String(text)) : null;
    if (links?.size) looks.set(key, links);
  }
  return looks;
}

function linksIn(text: string): Map<string, LinkLook> {
  const links = new Map<string, LinkLook>();
  let kept: unknown;
  try {
    kept = JSON.parse(text);
  } catch {
    return links;
  }
  if (!isRecord(kept) || kept.format !== FORMAT || !isRecord(kept.links)) return links;
  for (const [id, raw] of Object.entries(kept.links)) {
    const look = LINK_ID.test(id) && cleanLook(raw);
    if (look) links.set(id, look);
  }
  return links;
}

/// Gives a link a look of its own in one view, or takes it away.
export function setLinkLookIn(w: ModelWriter, key: string, link: string, look: unknown): void {
  if (!mayLook(key)) refuse('model.err.look.view');
  if (!LINK_ID.test(link)) refuse('model.err.link.none');
  const clean = cleanLook(look);
  if (look !== null && !clean) refuse('model.err.look.value');
  const links = new Map(readLinkLooks(w).get(key));
  if (clean) links.set(link, clean);
  else links.delete(link);
  const [project] = w.index.ofType('IFCPROJECT');
  w.upsertPset(project, LOOKS_PSET, [[key, 'IFCTEXT', links.size ? JSON.stringify({ format: FORMAT, links: Object.fromEntries(links) }) : '']]);
}

export const setLinkLook = (key: string, link: string, look: LinkLook | null) => op((w) => setLinkLookIn(w, key, link, look));

/// A new link may get the identifier of one that was removed: it must not look as that one did.
export function clearLinkLooks(w: ModelWriter, link: string): void {
  for (const [key, links] of readLinkLooks(w)) if (links.has(link)) setLinkLookIn(w, key, link, null);
}

// ---- what a look comes to

const PREFIXES: [LinkKind, RegExp][] = [
  ['wall', /^ifc(wall|curtainwall)/i],
  ['slab', /^ifc(slab|footing|roof|covering|plate)/i],
  ['column', /^ifc(column|beam|member)/i],
  ['door', /^ifc(door|window)/i],
  ['stair', /^ifc(stair|ramp|railing)/i],
  [
    'service',
    /^ifc(flow|distribution|pipe|duct|cable|energy|electric|lightfixture|sanitary|sensor|actuator|alarm|fire|unitary|boiler|chiller|pump|fan|valve|outlet|switch|junction|protective|transformer|motor)/i,
  ],
];

export const kindOfClass = (name: string | undefined): LinkKind => PREFIXES.find(([, begins]) => begins.test(name ?? ''))?.[0] ?? 'other';

/// The look of a link in a view: the view's own, else that of the link, else as it is.
export const lookFor = (link: { id: string; look: LinkLook | null }, key: string, looks: LinkLooks): LinkLook => looks.get(key)?.get(link.id) ?? link.look ?? cleanLook({})!;

export const PX = 96 / 25.4; // for each mm of a pen

/// The width of a look's lines, in millimetres on paper; nothing where the model's own holds.
export function widthOf(look: LinkLook, cls: string, cut: boolean): number | undefined {
  if (look.style === 'pen') return look.pen;
  const widths = look.weights === 'table' ? look.table[kindOfClass(cls)] : undefined;
  return cut ? widths?.cut : widths?.view;
}

const PALE = 70; // per cent see-through in 3D, at least

export const seeThroughOf = ({ show, style, seeThrough }: LinkLook): number => (!show ? 0 : style === 'pale' ? Math.max(PALE, seeThrough) : seeThrough);
