/// The coordinate reference system that a cloud file states: its EPSG number and the units of its plan
/// coordinates and heights, out of WKT (both versions) or GeoTIFF keys.

export interface Crs {
  crs?: string;
  code?: number;
  unit?: string;
  zUnit?: string;
}

/// EPSG numbers of units.
const UNITS: Record<number, string> = { 9001: 'm', 9002: 'ft', 9003: 'ftUS' };

const unitOfFactor = (metres: number): string | undefined => {
  if (Math.abs(metres - 1) < 1e-9) return 'm';
  if (Math.abs(metres - 0.3048) < 1e-9) return 'ft';
  return Math.abs(metres - 1200 / 3937) < 1e-7 ? 'ftUS' : undefined;
};

const LONGEST = 50_000; // characters; a description of a system has some thousands

export function crsOfWkt(wkt: string): Crs {
  if (wkt.length > LONGEST) return {};
  const horizontal = partOf(wkt, /(PROJCS|PROJCRS|PROJECTEDCRS)\s*\[/i) ?? partOf(wkt, /(GEOGCS|GEOGCRS|GEODCRS)\s*\[/i) ?? wkt;
  const vertical = partOf(wkt, /(VERT_CS|VERTCRS|VERTICALCRS)\s*\[/i);
  const geographic = /^(GEOG|GEOD)/i.test(horizontal); // a site's own system is neither
  const unit = geographic ? 'deg' : lengthUnit(horizontal);
  return { crs: wkt.trim(), code: ownCode(horizontal), unit, zUnit: (vertical && lengthUnit(vertical)) ?? (geographic ? 'm' : unit) };
}

/// A directory of keys: four numbers each, of which the first is the key and the last its value.
export function crsOfKeys(keys: Uint16Array, ascii: string): Crs {
  const value = (key: number) => {
    for (let at = 4; at + 3 < keys.length; at += 4) if (keys[at] === key) return keys[at + 3];
    return undefined;
  };
  const known = (code: number | undefined) => (code && code < 32767 ? code : undefined);
  const projected = known(value(3072));
  const geographic = known(value(2048));
  const code = projected ?? (value(1024) === 2 ? geographic : undefined);
  const unit = value(1024) === 2 ? 'deg' : UNITS[value(3076) ?? 0];
  const name = ascii.split(/[|\0]/)[0].trim();
  return { crs: code || name ? name || `EPSG:${code}` : undefined, code, unit, zUnit: UNITS[value(4099) ?? 0] ?? (unit === 'deg' ? 'm' : unit) };
}

/// The part of a WKT that begins with a word, up to its closing bracket.
function partOf(wkt: string, word: RegExp): string | undefined {
  const start = wkt.search(word);
  if (start < 0) return undefined;
  let depth = 0;
  for (let at = wkt.indexOf('[', start), quoted = false; at < wkt.length; at++) {
    const sign = wkt[at];
    if (sign === '"') quoted = !quoted;
    else if (!quoted && sign === '[') depth++;
    else if (!quoted && sign === ']' && --depth === 0) return wkt.slice(start, at + 1);
  }
  return undefined;
}

/// The number that closes a part; those before it belong to what stands inside.
function ownCode(part: string): number | undefined {
  const found = /(?:AUTHORITY|ID)\s*\[\s*"EPSG"\s*,\s*"?(\d+)"?[^\]]*\]\s*\]$/i.exec(part);
  return found ? Number(found[1]) : undefined;
}

/// The last length unit is that of the axes; earlier ones belong to parameters.
function lengthUnit(part: string): string | undefined {
  const units = [...part.matchAll(/(?:LENGTH)?UNIT\s*\[\s*"[^"]*"\s*,\s*([\d.eE+-]+)/gi)];
  return unitOfFactor(Number(units.at(-1)?.[1]));
}
