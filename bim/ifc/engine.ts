/// The engine as a whole: its interface, the kinds of values, and a constant for every entity and type name.
/// Readers of models get it handed in, so that they can look a type code up by its name.

export { IfcAPI } from './api';
export * from './kinds';
export * from './type-codes';
