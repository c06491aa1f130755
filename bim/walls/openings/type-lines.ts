/// The IFC types of doors and windows. One stands for a built-in type, or for one hand of it where its operation
/// tells the hands apart. IFC2X3 calls them styles.

import { enumeration } from '../../write/item-classes';
import type { ModelWriter } from '../../write/writer';
import type { End, Side } from '../wall';
import { handKind, openingTypeName, type OpeningType } from './opening-types';

export const OPENING_TYPE_PSET = 'Orvane_OpeningType';

/// Which way a door turns, as IFC tells it: seen in the direction in which it opens.
export function turnsLeft(hand: End, face: Side): boolean {
  return (hand === 'a') === (face === 'left');
}

/// The door operation of IFC for a type.
function operationOf(type: OpeningType, left: boolean): string {
  const side = left ? 'LEFT' : 'RIGHT';
  if (type.garage) return 'ROLLINGUP';
  if (type.revolving) return 'REVOLVING';
  if (type.bifold) return `FOLDING_TO_${side}`;
  if (type.slide || type.pocket || type.barn) return `SLIDING_TO_${side}`;
  if (type.leaves === 2) return 'DOUBLE_DOOR_SINGLE_SWING';
  return type.leaves === 1 ? `SINGLE_SWING_${side}` : 'NOTDEFINED';
}

function partitionOf(type: OpeningType): string {
  if (type.rail) return 'DOUBLE_PANEL_HORIZONTAL';
  return type.stile ? 'DOUBLE_PANEL_VERTICAL' : 'SINGLE_PANEL';
}

/// The operation or partitioning attributes that a class has, for an element and for its type alike.
export function operationAttributes(w: ModelWriter, className: string, type: OpeningType, left: boolean) {
  const wanted: Record<string, string> = {
    PredefinedType: type.kind === 'door' ? 'DOOR' : 'WINDOW',
    OperationType: type.kind === 'door' ? operationOf(type, left) : partitionOf(type),
    PartitioningType: partitionOf(type),
    ConstructionType: 'NOTDEFINED',
  };
  const attributes = (w.file.schema.entity(className)?.attrs ?? []).flatMap(({ name, t }) => {
    if (!(name in wanted)) return [];
    const items = enumeration(w.file.schema, t.tname);
    const word = [wanted[name], 'NOTDEFINED'].find((each) => items.includes(each));
    return word ? [[name, w.E(word)] as const] : [];
  });
  return Object.fromEntries(attributes);
}

/// The IFC type for openings of a built-in type, found or made.
export function openingTypeLine(w: ModelWriter, type: OpeningType, hand: End, face: Side): number {
  const left = turnsLeft(hand, face);
  const handed = type.key === 'win-tiltturn' || (type.kind === 'door' && handKind(type) !== null);
  const side = type.key === 'win-tiltturn' ? (hand === 'b' ? 'right' : 'left') : left ? 'left' : 'right';
  const key = handed ? `${type.key}:${side}` : type.key;
  const className = `IFC${type.kind.toUpperCase()}${w.v4 ? 'TYPE' : 'STYLE'}`;
  for (const id of w.index.ofType(className)) if (w.readPset(id, OPENING_TYPE_PSET)?.Key === key) return id;

  const name = `${openingTypeName(type)}${handed ? (side === 'left' ? ' L' : ' R') : ''}`;
  const id = w.makeNamed(className, {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    HasPropertySets: [w.H(w.pset(OPENING_TYPE_PSET, [['Key', 'IFCIDENTIFIER', key]]))],
    ElementType: w.L(name),
    ParameterTakesPrecedence: false,
    Sizeable: true,
    ...operationAttributes(w, className, type, left),
  });
  if (type.key === 'win-tiltturn') panelOperation(w, id, hand);
  return id;
}

/// Says on a type how its panel tilts and turns. A type that says so already keeps it.
export function panelOperation(w: ModelWriter, type: number | null, hand: End): void {
  if (!w.v4 || type === null) return;
  if (w.defs(type).some(({ def }) => w.file.type(def) === 'IFCWINDOWPANELPROPERTIES')) return;
  const panel = w.makeNamed('IFCWINDOWPANELPROPERTIES', {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    OperationType: w.E(hand === 'b' ? 'TILTANDTURNRIGHTHAND' : 'TILTANDTURNLEFTHAND'),
    PanelPosition: w.E('MIDDLE'),
  });
  w.relate(type, panel);
}
