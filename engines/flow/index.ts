/// Pipes and ducts as calculations: the sizes they are made in, friction, sizing, and networks as trees.

export { bendRadius, brPipeSize, brSizesFor, COPPER_CLASSES, MM, nominal, pipeSize, SEWER_CLASSES, sizesFor, type PipeSize } from './pipe-tables';
export { colebrook, diameterFor, ductForFlow, GPM, pipeForFlow, ROUGHNESS, roundLoss, sectionLoss, sizeSection, WATER, type DuctShape, type SizedDuct, type Units } from './sizing';
export { accumulate, at, buildTree, pathTo, project, turn, type Piece, type Point3, type Tree } from './network';
