/// Map services that national mapping agencies keep open to everybody, without a key or an agreement; their licences
/// ask for no more than that the source is named. Each is offered where the building stands in its country. Whatever
/// needs a key is added by its address.

import type { Area, Place } from '../systems/crs';
import { inArea, areaSize } from '../systems/crs';

export interface ReadyMap {
  kind: 'street' | 'aerial';
  url: string; // tile template
  source: string; // to be named
}

interface Country {
  area: Area; // degrees, around the country
  maps: ReadyMap[];
}

const area = (west: number, south: number, east: number, north: number): Area => ({ west, south, east, north });
const street = (url: string, source: string): ReadyMap => ({ kind: 'street', url, source });
const aerial = (url: string, source: string): ReadyMap => ({ kind: 'aerial', url, source });

const COUNTRIES: Country[] = [
  {
    area: area(9.4, 46.3, 17.2, 49.1), // Austria
    maps: [
      street('https://mapsneu.wien.gv.at/basemap/geolandbasemap/normal/google3857/{z}/{y}/{x}.png', 'basemap.at, CC BY 4.0'),
      aerial('https://mapsneu.wien.gv.at/basemap/bmaporthofoto30cm/normal/google3857/{z}/{y}/{x}.jpeg', 'basemap.at, CC BY 4.0'),
    ],
  },
  {
    area: area(5.9, 45.8, 10.5, 47.9), // Switzerland
    maps: [
      street('https://wmts.geo.admin.ch/1.0.0/ch.swisstopo.pixelkarte-farbe/default/current/3857/{z}/{x}/{y}.jpeg', '© swisstopo'),
      aerial('https://wmts.geo.admin.ch/1.0.0/ch.swisstopo.swissimage/default/current/3857/{z}/{x}/{y}.jpeg', '© swisstopo'),
    ],
  },
  {
    area: area(5.8, 47.2, 15.1, 55.1), // Germany
    maps: [street('https://sgx.geodatenzentrum.de/wmts_basemapde/tile/1.0.0/de_basemapde_web_raster_farbe/default/GLOBAL_WEBMERCATOR/{z}/{y}/{x}.png', '© GeoBasis-DE / BKG, CC BY 4.0')],
  },
  {
    area: area(-5.3, 41.3, 9.7, 51.2), // France
    maps: [
      street('https://data.geopf.fr/wmts?SERVICE=WMTS&REQUEST=GetTile&VERSION=1.0.0&LAYER=GEOGRAPHICALGRIDSYSTEMS.PLANIGNV2&STYLE=normal&FORMAT=image/png&TILEMATRIXSET=PM&TILEMATRIX={z}&TILEROW={y}&TILECOL={x}', '© IGN'),
      aerial('https://data.geopf.fr/wmts?SERVICE=WMTS&REQUEST=GetTile&VERSION=1.0.0&LAYER=ORTHOIMAGERY.ORTHOPHOTOS&STYLE=normal&FORMAT=image/jpeg&TILEMATRIXSET=PM&TILEMATRIX={z}&TILEROW={y}&TILECOL={x}', '© IGN'),
    ],
  },
  {
    area: area(3.2, 50.7, 7.3, 53.7), // Netherlands
    maps: [
      street('https://service.pdok.nl/brt/achtergrondkaart/wmts/v2_0/standaard/EPSG:3857/{z}/{x}/{y}.png', 'Kadaster, CC BY 4.0'),
      aerial('https://service.pdok.nl/hwh/luchtfotorgb/wmts/v1_0/Actueel_orthoHR/EPSG:3857/{z}/{x}/{y}.jpeg', 'Beeldmateriaal.nl, CC BY 4.0'),
    ],
  },
  {
    area: area(4, 57.8, 31.5, 71.4), // Norway
    maps: [street('https://cache.kartverket.no/v1/wmts/1.0.0/topo/default/webmercator/{z}/{y}/{x}.png', '© Kartverket, CC BY 4.0')],
  },
  {
    area: area(-18.3, 27.5, 4.5, 43.9), // Spain
    maps: [
      aerial('https://www.ign.es/wmts/pnoa-ma?service=WMTS&request=GetTile&version=1.0.0&layer=OI.OrthoimageCoverage&style=default&format=image/jpeg&tilematrixset=GoogleMapsCompatible&tilematrix={z}&tilerow={y}&tilecol={x}', 'PNOA, © IGN España, CC BY 4.0'),
    ],
  },
  {
    area: area(-180, 17.5, -64.5, 71.6), // United States
    maps: [
      street('https://basemap.nationalmap.gov/arcgis/rest/services/USGSTopo/MapServer/tile/{z}/{y}/{x}', 'U.S. Geological Survey'),
      aerial('https://basemap.nationalmap.gov/arcgis/rest/services/USGSImageryOnly/MapServer/tile/{z}/{y}/{x}', 'U.S. Geological Survey'),
    ],
  },
  {
    area: area(122.9, 24, 146, 45.6), // Japan
    maps: [
      street('https://cyberjapandata.gsi.go.jp/xyz/std/{z}/{x}/{y}.png', 'GSI Japan'),
      aerial('https://cyberjapandata.gsi.go.jp/xyz/seamlessphoto/{z}/{x}/{y}.jpg', 'GSI Japan'),
    ],
  },
];

/// Those for a place. Near a border several countries offer theirs, the smallest first.
export const readyMaps = (place: Place): ReadyMap[] =>
  COUNTRIES.filter(({ area: around }) => inArea(around, place))
    .sort((a, b) => areaSize(a.area) - areaSize(b.area))
    .flatMap(({ maps }) => maps);
