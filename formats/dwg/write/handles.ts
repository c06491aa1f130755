/// The handles of the written file. An object keeps the handle that it has in the model, so that references in
/// extended data and in records that are carried undecoded stay right; only one without a handle, or with one that
/// another object has taken, gets a new one.

import type { DrawingModel, Handle } from '../model';

const HIGHEST = 2 ** 48; // higher ones are damage

export class Handles {
  private readonly taken = new Set<number>();
  private readonly written = new Map<Handle, number>(); // by the model's handle
  private last = 0;

  constructor(model: DrawingModel) {
    const see = (handle: Handle | undefined) => {
      const number = numberOf(handle);
      if (number > this.last) this.last = number;
    };
    for (const table of Object.values(model.tables)) {
      for (const { handle, owner } of table) {
        see(handle);
        see(owner);
      }
    }
    for (const { handle, record, endHandle, entities } of model.blocks) {
      [handle, record, endHandle].forEach(see);
      for (const entity of entities) {
        see(entity.handle);
        if ('attribs' in entity) for (const attrib of entity.attribs) see(attrib.handle);
        if ('vertices' in entity) for (const vertex of entity.vertices) if ('handle' in vertex) see(vertex.handle);
      }
    }
    for (const { handle } of [...model.layouts, ...model.objects]) see(handle);
  }

  next(): number {
    this.taken.add(++this.last);
    return this.last;
  }

  /// The handle of one more object.
  take(source?: Handle): number {
    const own = numberOf(source);
    const handle = own && !this.taken.has(own) ? own : this.next();
    this.taken.add(handle);
    if (own && !this.written.has(keyOf(source!))) this.written.set(keyOf(source!), handle);
    return handle;
  }

  /// A second model object that is written as one with the first.
  mapSrc(source: Handle | undefined, handle: number): void {
    if (numberOf(source) && !this.written.has(keyOf(source!))) this.written.set(keyOf(source!), handle);
  }

  of(source: Handle | undefined): number {
    return source ? (this.written.get(keyOf(source)) ?? 0) : 0;
  }

  get seed(): number {
    return this.last + 1;
  }
}

const keyOf = (handle: Handle): Handle => handle.toUpperCase().replace(/^0+(?=.)/, '');

function numberOf(handle: Handle | undefined): number {
  const number = /^[0-9a-f]+$/i.test(handle ?? '') ? Number.parseInt(handle!, 16) : 0;
  return number < HIGHEST ? number : 0;
}
