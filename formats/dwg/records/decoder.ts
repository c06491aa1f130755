/// How a type's own part of a record is read: the readers stand behind the common data and the common
/// handles, and the result is the fields that the type adds. Whatever a decoder throws as a `DataError`
/// fails that record alone.

import type { BitReader } from '../bits/reader';
import type { Entity, EntityCommon } from '../entities';
import type { DrawingObject, ObjectCommon } from '../objects';
import type { HandleReader, ReadContext, Rec } from './record';

export type Decoder<Fields> = (r: BitReader, h: HandleReader, rec: Rec, ctx: ReadContext) => Fields;

type Typed<All, Type> = All extends { type: infer Own } ? (Type extends Own ? All : never) : never;
type OwnFields<All, Common> = All extends unknown ? Omit<All, keyof Common | 'type'> : never;

/// The decoders of entities, by the type's name in the model.
export type EntityDecoders = { [Type in Entity['type']]?: Decoder<OwnFields<Typed<Entity, Type>, EntityCommon>> };

/// The decoders of non-graphic objects.
export type ObjectDecoders = { [Type in DrawingObject['type']]?: Decoder<OwnFields<Typed<DrawingObject, Type>, ObjectCommon>> };
