/// What a group can be in a building model.
export const IFC_CLASSES = ['IfcWall', 'IfcSlab', 'IfcRoof', 'IfcColumn', 'IfcBeam', 'IfcDoor', 'IfcWindow', 'IfcStair', 'IfcRamp', 'IfcRailing', 'IfcCovering', 'IfcFooting', 'IfcFurniture', 'IfcBuildingElementProxy'] as const;

/// What becomes of an element, as IFC says it.
export const STATUSES = ['NEW', 'EXISTING', 'DEMOLISH', 'TEMPORARY'];
