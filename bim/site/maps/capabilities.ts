/// What map servers say they offer, read into map layers. Names and texts come from the server and are cleaned where a
/// record is made of them; its addresses are followed only on the server that the person named.

import { SaxesParser } from 'saxes';
import { refuse } from '../../../base/refusal';
import type { Point } from '../../../base/plane';
import { byCode, crsFromEntry, transformer } from '../systems/crs';
import type { SystemRecord } from '../systems/system';
import { arcgisBase, checkUrl, codeOfCrs, isLatFirst, type Box4, type CrsName } from './addresses';
import { systemFields, type MapLayer } from './map-records';
import { wmtsGrid, type TileGrid } from './tile-grid';

/// A layer that can be added to the project.
export interface Offer {
  title: string;
  layer: Partial<MapLayer> & Pick<MapLayer, 'kind'>;
}

const MOST_OFFERS = 2000;
const MOST_DEPTH = 60;
const MERCATOR = 3857;
const GETMAP_FORMATS = ['image/png', 'image/png; mode=8bit', 'image/jpeg', 'image/webp'];

// XML

interface Node {
  name: string; // without its prefix
  attributes: Record<string, string>;
  children: Node[];
  text: string;
}

function readXml(text: string): Node {
  const root: Node = { name: '', attributes: {}, children: [], text: '' };
  const open = [root];
  const local = (name: string) => name.slice(name.indexOf(':') + 1);
  const parser = new SaxesParser({ xmlns: false });
  parser.on('error', () => refuse('mapl.caps.bad'));
  parser.on('opentag', ({ name, attributes }) => {
    if (open.length > MOST_DEPTH) refuse('mapl.caps.bad');
    const node: Node = { name: local(name), attributes: {}, children: [], text: '' };
    for (const [key, value] of Object.entries(attributes)) node.attributes[local(key)] = String(value);
    open.at(-1)!.children.push(node);
    open.push(node);
  });
  parser.on('text', (more) => void (open.at(-1)!.text += more));
  parser.on('cdata', (more) => void (open.at(-1)!.text += more));
  parser.on('closetag', () => void open.pop());
  parser.write(text).close();
  return root.children[0] ?? refuse('mapl.caps.bad');
}

const all = (node: Node | undefined, name: string): Node[] => node?.children.filter((child) => child.name === name) ?? [];
/// The first node at the end of a path of names.
const at = (node: Node | undefined, ...path: string[]): Node | undefined => path.reduce<Node | undefined>((from, name) => from?.children.find((child) => child.name === name), node);
const said = (node: Node | undefined, ...path: string[]): string => at(node, ...path)?.text.trim() ?? '';
const numbers = (text: string): number[] => text.split(/[\s,]+/).filter(Boolean).map(Number);

// Systems

const known = (code: number | null | undefined): SystemRecord | null => {
  const entry = byCode(code);
  return entry ? crsFromEntry(entry) : null;
};

/// The project's own system is best, since its pictures lie straight; then the one that every server has.
function bestSystem(names: readonly string[], own: number | null): SystemRecord | null {
  const codes = names.flatMap((name) => codeOfCrs(name)?.code ?? []);
  return known([own, MERCATOR, ...codes].find((code) => code !== null && codes.includes(code) && byCode(code))) ?? null;
}

/// The address that a server advertises, when it is on the server that was asked; else the one that was asked.
function endpoint(advertised: string | undefined, asked: string): string {
  const url = checkUrl(asked);
  const rest = [...url.searchParams].filter(([key]) => !/^(service|request|version)$/i.test(key));
  url.search = new URLSearchParams(rest).toString();
  if (!advertised || !URL.canParse(advertised)) return url.href;
  const other = new URL(advertised);
  if (other.origin !== url.origin || other.username) return url.href;
  for (const [key, value] of rest) if (!other.searchParams.has(key)) other.searchParams.set(key, value); // a key that the person has
  return other.href;
}

// Services

export interface ReadOptions {
  url: string; // that was asked
  own?: number | null; // EPSG code of the project's system
}

export function readCapabilities(text: string, options: ReadOptions): Offer[] {
  const root = readXml(text);
  if (/^(WMS_Capabilities|WMT_MS_Capabilities)$/.test(root.name)) return wmsOffers(root, options);
  if (root.name === 'Capabilities' && at(root, 'Contents')) return wmtsOffers(root, options);
  const problem = said(root, 'ServiceException') || said(root, 'Exception', 'ExceptionText');
  return problem ? refuse('mapl.caps.said', { said: problem.slice(0, 200) }) : refuse('mapl.caps.bad');
}

function wmsOffers(root: Node, { url, own = null }: ReadOptions): Offer[] {
  const version = root.attributes.version === '1.1.1' ? '1.1.1' : '1.3.0';
  const request = at(root, 'Capability', 'Request', 'GetMap');
  const formats = all(request, 'Format').map((format) => format.text.trim());
  const format = GETMAP_FORMATS.find((each) => formats.includes(each)) ?? GETMAP_FORMATS[0];
  const address = endpoint(at(request, 'DCPType', 'HTTP', 'Get', 'OnlineResource')?.attributes.href, url);
  const offers: Offer[] = [];
  const walk = (layer: Node, systems: readonly string[], source: string) => {
    const here = [...systems, ...[...all(layer, 'CRS'), ...all(layer, 'SRS')].flatMap((each) => each.text.trim().split(/\s+/))];
    const attribution = said(layer, 'Attribution', 'Title') || source;
    const name = said(layer, 'Name');
    const system = name && offers.length < MOST_OFFERS ? bestSystem(here, own) : null;
    if (system) {
      const title = said(layer, 'Title') || name;
      offers.push({ title, layer: { kind: 'wms', name: title, url: address, layer: name, format, version, attribution, ...systemFields(system) } });
    }
    for (const child of all(layer, 'Layer')) walk(child, here, attribution);
  };
  const publisher = said(root, 'Service', 'ContactInformation', 'ContactPersonPrimary', 'ContactOrganization');
  for (const layer of all(at(root, 'Capability'), 'Layer')) walk(layer, [], publisher);
  return offers;
}

function wmtsOffers(root: Node, { url, own = null }: ReadOptions): Offer[] {
  const contents = at(root, 'Contents');
  const getTile = all(at(root, 'OperationsMetadata'), 'Operation').find(({ attributes }) => attributes.name === 'GetTile');
  const address = endpoint(at(getTile, 'DCP', 'HTTP', 'Get')?.attributes.href, url);
  const source = said(root, 'ServiceProvider', 'ProviderName');
  const sets = new Map(all(contents, 'TileMatrixSet').map((set) => [said(set, 'Identifier'), set]));
  return all(contents, 'Layer').slice(0, MOST_OFFERS).flatMap((layer): Offer[] => {
    const name = said(layer, 'Identifier');
    const links = all(layer, 'TileMatrixSetLink').map((link) => said(link, 'TileMatrixSet'));
    const crsOf = (set: string) => said(sets.get(set), 'SupportedCRS');
    const system = bestSystem(links.map(crsOf), own);
    const set = links.find((each) => system && codeOfCrs(crsOf(each))?.code === system.code);
    if (!name || !set || !system) return [];
    const corners = ['LowerCorner', 'UpperCorner'].flatMap((corner) => numbers(said(layer, 'WGS84BoundingBox', corner)));
    const grid = gridOf(sets.get(set)!, codeOfCrs(crsOf(set))!, system, corners.length === 4 ? (corners as unknown as Box4) : null);
    if (!grid) return [];
    const styles = all(layer, 'Style');
    const style = said(styles.find(({ attributes }) => attributes.isDefault === 'true') ?? styles[0], 'Identifier');
    const formats = all(layer, 'Format').map((format) => format.text.trim());
    const format = formats.find((each) => GETMAP_FORMATS.includes(each)) ?? formats.find((each) => each.startsWith('image/')) ?? GETMAP_FORMATS[0];
    const resources = all(layer, 'ResourceURL').filter(({ attributes }) => attributes.resourceType === 'tile');
    const resource = (resources.find(({ attributes }) => attributes.format === format) ?? resources[0])?.attributes.template ?? '';
    // a time or another dimension stands at what the server calls its default
    const template = all(layer, 'Dimension').reduce((text, each) => text.replaceAll(`{${said(each, 'Identifier')}}`, encodeURIComponent(said(each, 'Default'))), resource);
    const plain = template.replace(/\{\w*\}/g, '0');
    const near = URL.canParse(plain) && new URL(plain).origin === new URL(address).origin;
    const title = said(layer, 'Title') || name;
    const text = JSON.stringify(grid);
    return [{ title, layer: { kind: 'wmts', name: title, url: address, layer: name, style, format, set, grid: text, template: near ? template : '', attribution: source, ...systemFields(system) } }];
  });
}

function gridOf(set: Node, { code, crs84, lonFirst }: CrsName, system: SystemRecord, bbox84: Box4 | null): TileGrid | null {
  const matrices = all(set, 'TileMatrix').map((matrix) => {
    const number = (name: string) => Number(said(matrix, name));
    return { id: said(matrix, 'Identifier'), scale: number('ScaleDenominator'), tw: number('TileWidth'), th: number('TileHeight'), mw: number('MatrixWidth'), mh: number('MatrixHeight'), tl: numbers(said(matrix, 'TopLeftCorner')) as Point };
  });
  if (!matrices.length || !matrices.every(({ scale, tw, th, tl }) => scale > 0 && tw >= 1 && th >= 1 && tl.length === 2 && tl.every(Number.isFinite))) return null;
  return wmtsGrid({ code, crs84, latFirst: system.unit === 'deg' && isLatFirst(code) && !lonFirst, matrices }, system.unit, { toSet: system.unit === 'deg' ? null : transformer({ proj4: '+proj=longlat +datum=WGS84' }, system), bbox84 });
}

/// What an ArcGIS service says of itself, as JSON.
export function readArcgis(text: string, { url }: ReadOptions): Offer[] {
  let about: Record<string, unknown>;
  try {
    about = (JSON.parse(text) ?? {}) as Record<string, unknown>;
  } catch {
    return refuse('mapl.caps.bad');
  }
  const part = (from: unknown, name: string): unknown => (typeof from === 'object' && from !== null ? (from as Record<string, unknown>)[name] : undefined);
  const problem = part(about.error, 'message');
  if (problem) refuse('mapl.caps.said', { said: String(problem).slice(0, 200) });
  const tiles = about.tileInfo;
  const reference = part(tiles, 'spatialReference') ?? about.spatialReference;
  const system = known(codeOfCrs(String(part(reference, 'latestWkid') ?? part(reference, 'wkid') ?? ''))?.code);
  const { base } = arcgisBase(url);
  const title = String(about.mapName || about.name || base.split('/').at(-2) || '').slice(0, 200);
  const attribution = String(about.copyrightText ?? '');
  const levels = part(tiles, 'lods');
  const origin = part(tiles, 'origin');
  if (!system || !Array.isArray(levels) || !levels.length) return [{ title, layer: { kind: 'arcgis', name: title, url: base, attribution, ...systemFields(system ?? known(MERCATOR)!) } }];
  const grid = {
    code: system.code,
    origin: [Number(part(origin, 'x')), Number(part(origin, 'y'))],
    matrices: levels.map((level) => ({ id: String(part(level, 'level')), res: Number(part(level, 'resolution')), tw: Number(part(tiles, 'cols')), th: Number(part(tiles, 'rows')) })),
  };
  return [{ title, layer: { kind: 'arcgis', name: title, url: base, attribution, grid: JSON.stringify(grid), ...systemFields(system) } }];
}
