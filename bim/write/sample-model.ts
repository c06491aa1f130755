/// Small models in IFC text, for tests of whatever writes them.

import { IfcAPI } from '../ifc/api';

/**
 * The two belong together: mid is the number under which this one api knows the model, and calls
 * on the api take it to tell which model is meant. Tests spread the pair into the handle that an
 * operation is given.
 */
export interface Opened {
  api: IfcAPI;
  mid: number;
}

/**
 * Takes only the records of the DATA section; ifcText adds the rest. Each call makes an api of its
 * own and waits for Init before it opens the text, which goes in as UTF-8 bytes, the encoding that
 * savedText decodes.
 */
export async function openIfc(data: string, schema = 'IFC4'): Promise<Opened> {
  const api = new IfcAPI();
  await api.Init({ booleanKernel: false });
  return { api, mid: api.OpenModel(new TextEncoder().encode(ifcText(data, schema))) };
}

export function ifcText(data: string, schema: string): string {
  // Cuts the indentation behind each line break, so that indented template literals give records
  // that begin their lines. Blank lines vanish too, since the pattern also takes further breaks.
  const records = data.trim().split(/\n\s*/).join('\n');
  // Only the schema name and the records vary. The name is not held against the records, so a
  // caller who asks for IFC2X3 must hand in lines with the attributes of that schema.
  return `ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('a.ifc','2020-01-01T00:00:00',(''),(''),'','','');\nFILE_SCHEMA(('${schema}'));\nENDSEC;\nDATA;\n${records}\nENDSEC;\nEND-ISO-10303-21;\n`;
}

/// The file as it would be saved, without the time stamp.
export function savedText({ api, mid }: Opened): string {
  // Keeps the first string of FILE_NAME and empties the second:
  // FILE_NAME('a.ifc','2020-01-01T00:00:00' becomes FILE_NAME('a.ifc',''. Otherwise two saves of
  // an equal model could differ by their time alone, and tests could not compare whole texts.
  return new TextDecoder().decode(api.file(mid).save()).replace(/FILE_NAME\('([^']*)','[^']*'/, "FILE_NAME('$1',''");
}

/// A GlobalId for a short name.
export const guid = (name: string) => name.padEnd(22, '0');

/// A storey in metres with two walls that share a property set, a direction, a placement point and a
/// profile; the first has an opening with a door in it. Numbers are written as other programs write them.
export const HOUSE = `
#1=IFCPROJECT('${guid('project')}',$,'P',$,$,$,$,(#2),#4);
#2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.000E-05,#10,$);
#3=IFCGEOMETRICREPRESENTATIONSUBCONTEXT('Body','Model',*,*,*,*,#2,$,.MODEL_VIEW.,$);
#4=IFCUNITASSIGNMENT((#5,#6));
#5=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);
#6=IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.);
#7=IFCCARTESIANPOINT((0.,0.,0.));
#8=IFCDIRECTION((0.,0.,1.));
#9=IFCDIRECTION((1.,0.,0.));
#10=IFCAXIS2PLACEMENT3D(#7,#8,#9);
#11=IFCLOCALPLACEMENT($,#10);
#12=IFCBUILDINGSTOREY('${guid('storey')}',$,'Ground',$,$,#11,$,$,.ELEMENT.,0.);
#13=IFCRELAGGREGATES('${guid('inproject')}',$,$,$,#1,(#12));
#20=IFCCARTESIANPOINT((0.,0.));
#21=IFCCARTESIANPOINT((4.000,0.));
#22=IFCCARTESIANPOINT((4.000,0.2000));
#23=IFCPOLYLINE((#20,#21,#22,#20));
#24=IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#23);
#25=IFCEXTRUDEDAREASOLID(#24,#10,#8,3.);
#26=IFCSHAPEREPRESENTATION(#3,'Body','SweptSolid',(#25));
#27=IFCPRODUCTDEFINITIONSHAPE($,$,(#26));
#28=IFCLOCALPLACEMENT(#11,#10);
#30=IFCWALL('${guid('wallA')}',$,'A',$,$,#28,#27,'W1',.NOTDEFINED.);
#31=IFCEXTRUDEDAREASOLID(#24,#10,#8,2.50);
#32=IFCSHAPEREPRESENTATION(#3,'Body','SweptSolid',(#31));
#33=IFCPRODUCTDEFINITIONSHAPE($,$,(#32));
#34=IFCLOCALPLACEMENT(#11,#10);
#35=IFCWALL('${guid('wallB')}',$,'B',$,$,#34,#33,$,.NOTDEFINED.);
#36=IFCCOLOURRGB($,0.5,0.5,0.5);
#37=IFCSURFACESTYLESHADING(#36,$);
#38=IFCSURFACESTYLE('Grey',.BOTH.,(#37));
#39=IFCSTYLEDITEM(#25,(#38),$);
#40=IFCLOCALPLACEMENT(#28,#10);
#41=IFCOPENINGELEMENT('${guid('opening')}',$,'O',$,$,#40,$,$,.OPENING.);
#42=IFCLOCALPLACEMENT(#40,#10);
#43=IFCDOOR('${guid('door')}',$,'D',$,$,#42,$,$,2.10,0.9,.DOOR.,.NOTDEFINED.,$);
#44=IFCRELVOIDSELEMENT('${guid('voids')}',$,$,$,#30,#41);
#45=IFCRELFILLSELEMENT('${guid('fills')}',$,$,$,#41,#43);
#46=IFCRELCONTAINEDINSPATIALSTRUCTURE('${guid('contains')}',$,$,$,(#30,#35,#43),#12);
#50=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('F30'),$);
#51=IFCPROPERTYSINGLEVALUE('LoadBearing',$,IFCLOGICAL(.U.),$);
#52=IFCPROPERTYSINGLEVALUE('Width',$,IFCLENGTHMEASURE(0.2000),$);
#53=IFCPROPERTYENUMERATEDVALUE('Status',$,(IFCLABEL('NEW'),IFCLABEL('OLD')),$);
#54=IFCPROPERTYSET('${guid('common')}',$,'Pset_WallCommon',$,(#50,#51,#52,#53));
#55=IFCRELDEFINESBYPROPERTIES('${guid('defines')}',$,$,$,(#30,#35),#54);
#56=IFCMATERIAL('Brick',$,$);
#57=IFCRELASSOCIATESMATERIAL('${guid('material')}',$,$,$,(#30,#35),#56);
`;
