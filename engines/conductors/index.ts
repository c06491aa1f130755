/// Conductors: their sizes in mm², gauges and circular mils, what they carry, and the voltage they lose on the way.

export { KCMIL_MM2, parseAmpacity, parseSize, sizeLabel, sizeList, type Ampacity, type Size, type SizeFamily } from './sizes';
export { chainDrop, MATERIALS, pickSize, resistancePerM, voltageDrop, type Load, type Metal, type Picked, type SizeRequest, type Tap } from './drop';
