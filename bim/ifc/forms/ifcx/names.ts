/// Attribute names of the IFCX format, the properties that it defines without a set, and what their values
/// must be. The format's own descriptions stand on the net; with these, files read and write without it.

import type { AttributeSchema, DataType, QuantityKind, ValueSchema } from './file';

export const CLASS = 'bsi::ifc::class';
export const PROPERTY = 'bsi::ifc::prop::';
export const QUANTITY = 'bsi::ifc::quantity::';
export const MATERIAL = 'bsi::ifc::material';
export const BOUNDARY = 'bsi::ifc::spaceBoundary';
export const COLOUR = 'bsi::ifc::presentation::diffuseColor';
export const OPACITY = 'bsi::ifc::presentation::opacity';
export const MESH = 'usd::usdgeom::mesh';
export const TRANSFORM = 'usd::xformop';

/// Where the documentation of a class stands.
export const classUri = (name: string): string => `https://identifier.buildingsmart.org/uri/buildingsmart/ifc/5/class/${name}`;

/**
 * A third member names the kind of quantity. It goes into the schemas below and decides which
 * entity the IFC4 writer makes: Height, of kind Length, becomes an IfcQuantityLength. A row
 * without one, such as NumberOfStoreys, leaves the writer to judge by the name.
 */
export const PROPS: readonly (readonly [name: string, type: DataType, kind?: QuantityKind])[] = [
  ['Name', 'String'],
  ['Description', 'String'],
  ['UsageType', 'String'],
  ['TypeName', 'String'],
  ['RefElevation', 'Real', 'Length'],
  ['ElevationOfRefHeight', 'Real', 'Length'],
  ['ElevationOfTerrain', 'Real', 'Length'],
  ['NumberOfStoreys', 'Integer'],
  ['IsExternal', 'Boolean'],
  ['Station', 'Real'],
  ['Volume', 'Real', 'Volume'],
  ['NetVolume', 'Real', 'Volume'],
  ['Height', 'Real', 'Length'],
  ['Width', 'Real', 'Length'],
  ['Length', 'Real', 'Length'],
  ['Depth', 'Real', 'Length'],
  ['NetArea', 'Real', 'Area'],
  ['NetSideArea', 'Real', 'Area'],
  ['CrossSectionArea', 'Real', 'Area'],
];

/**
 * A member is required unless it says `optional`: in `coded`, a missing code is reported as an
 * error, while a missing uri passes.
 */
const record = (values: Record<string, ValueSchema>): AttributeSchema => ({ value: { dataType: 'Object', objectRestrictions: { values } } });
const coded = record({ code: { dataType: 'String' }, uri: { dataType: 'String', optional: true } });
/**
 * Asks for an array and no more; what stands in it isn't checked.
 */
const list: ValueSchema = { dataType: 'Array' };

/**
 * The rows of PROPS join under their prefix, so Height stands as `bsi::ifc::prop::Height` with
 * type Real and kind Length. Where a row has no kind, the key is left off instead of being set to
 * undefined.
 */
export const CORE_SCHEMAS: Readonly<Record<string, AttributeSchema>> = {
  [CLASS]: coded,
  [MATERIAL]: coded,
  [COLOUR]: { value: list },
  [OPACITY]: { value: { dataType: 'Real' } },
  [BOUNDARY]: { value: { dataType: 'Object' } },
  [MESH]: record({ points: list, faceVertexIndices: list, faceVertexCounts: { ...list, optional: true } }),
  [TRANSFORM]: record({ transform: list }),
  ...Object.fromEntries(PROPS.map(([name, dataType, quantityKind]) => [`${PROPERTY}${name}`, { value: { dataType, ...(quantityKind ? { quantityKind } : {}) } }])),
};
