/// Which discipline an element belongs to, by its class and its predefined type.

import type { Schema } from '../../ifc/schema';

/**
 * Sorts an element into one discipline by its class name and predefined type. The tests run from
 * top to bottom and the first that fits wins, so their order is part of the rule. Names are
 * compared in upper case, and only the MEP test asks the schema about inheritance. A class that no
 * test claims becomes "Other".
 */
export type Discipline = 'Spaces' | 'Structure' | 'Furnishing' | 'MEP' | 'Architecture' | 'Site' | 'Other';

const set = (names: string) => new Set(names.split(' ').map((name) => `IFC${name}`));

/**
 * Matched against the predefined type as it comes, so without the IFC prefix and in upper case.
 */
const STRUCTURAL_MEMBERS = new Set(
  'BRACE CHORD COLLAR MEMBER POST PURLIN RAFTER STRINGER STRUT STUD TIEBAR ARCH_SEGMENT STAY_CABLE STIFFENING_RIB STRUCTURALCABLE SUSPENDER SUSPENSION_CABLE'.split(' '),
);
const STRUCTURE = set(
  'BEAM COLUMN FOOTING PILE DEEPFOUNDATION CAISSONFOUNDATION BEARING REINFORCINGBAR REINFORCINGMESH TENDON TENDONANCHOR TENDONCONDUIT FASTENER MECHANICALFASTENER ELEMENTASSEMBLY',
);
const ARCHITECTURE = set('WALL WINDOW DOOR ROOF SLAB STAIR STAIRFLIGHT RAMP RAMPFLIGHT RAILING COVERING CURTAINWALL PLATE MEMBER CHIMNEY SHADINGDEVICE');
const SITE = set('SITE GEOGRAPHICELEMENT CIVILELEMENT EARTHWORKSELEMENT EARTHWORKSFILL REINFORCEDSOIL COURSE PAVEMENT KERB');

export function disciplineOf(schema: Schema, cls: string, predefinedType = ''): Discipline {
  const upper = cls.toUpperCase();
  // how a wall was modelled doesn't matter here
  const plain = upper.replace(/(STANDARD|ELEMENTED)CASE$/, '');
  if (upper === 'IFCSPACE' || upper === 'IFCSPATIALZONE') return 'Spaces';
  // ARCHITECTURE holds slabs and members too, so the predefined type has to be looked at first:
  // IFCSLAB with BASESLAB is Structure, with FLOOR it falls through to Architecture.
  if (plain === 'IFCSLAB' && predefinedType === 'BASESLAB') return 'Structure';
  if (plain === 'IFCMEMBER' && STRUCTURAL_MEMBERS.has(predefinedType)) return 'Structure';
  if (STRUCTURE.has(plain)) return 'Structure';
  if (/^IFC(FURNISHINGELEMENT|FURNITURE|SYSTEMFURNITUREELEMENT)/.test(upper)) return 'Furnishing';
  if (upper === 'IFCTRANSPORTELEMENT' || schema.isA(upper, 'IFCDISTRIBUTIONELEMENT')) return 'MEP';
  if (ARCHITECTURE.has(plain)) return 'Architecture';
  return SITE.has(plain) ? 'Site' : 'Other';
}
