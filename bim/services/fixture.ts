/// Two straight pipes on one line with a gap, a bend that continues the first, and a pump with a port.

import { guid } from '../write/sample-model';

/**
 * Takes the eight ids from n to n + 7, the last being the segment itself, so the next pipe must
 * start at least eight on. The placement turns its own z to the x of the model, so that the
 * extrusion runs along x.
 */
const pipe = (n: number, at: number, length: number, radius: number) => `
#${n}=IFCCARTESIANPOINT((${at}.,0.,2500.));
#${n + 1}=IFCAXIS2PLACEMENT3D(#${n},#9,#8);
#${n + 2}=IFCLOCALPLACEMENT(#11,#${n + 1});
#${n + 3}=IFCCIRCLEPROFILEDEF(.AREA.,$,#20,${radius}.);
#${n + 4}=IFCEXTRUDEDAREASOLID(#${n + 3},#10,#8,${length}.);
#${n + 5}=IFCSHAPEREPRESENTATION(#3,'Body','SweptSolid',(#${n + 4}));
#${n + 6}=IFCPRODUCTDEFINITIONSHAPE($,$,(#${n + 5}));
#${n + 7}=IFCPIPESEGMENT('${guid(`pipe${n}`)}',$,'Pipe ${n}',$,$,#${n + 2},#${n + 6},$,.RIGIDSEGMENT.);`;

/**
 * The pipes run from 0 to 2000, 2000 to 3000 and 4000 to 5000 mm, the last one thinner. The
 * relations at the end name them as #37, #47 and #57. loops.test.ts keeps only the first fifteen
 * lines, so no pipe may come before #20.
 */
export const PIPES = `
#1=IFCPROJECT('${guid('project')}',$,'P',$,$,$,$,(#2),#4);
#2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.000E-05,#10,$);
#3=IFCGEOMETRICREPRESENTATIONSUBCONTEXT('Body','Model',*,*,*,*,#2,$,.MODEL_VIEW.,$);
#4=IFCUNITASSIGNMENT((#5));
#5=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#7=IFCCARTESIANPOINT((0.,0.,0.));
#8=IFCDIRECTION((0.,0.,1.));
#9=IFCDIRECTION((1.,0.,0.));
#10=IFCAXIS2PLACEMENT3D(#7,$,$);
#11=IFCLOCALPLACEMENT($,#10);
#12=IFCBUILDINGSTOREY('${guid('storey')}',$,'Ground',$,$,#11,$,$,.ELEMENT.,0.);
#13=IFCRELAGGREGATES('${guid('inproject')}',$,$,$,#1,(#12));
#14=IFCCARTESIANPOINT((0.,0.));
#20=IFCAXIS2PLACEMENT2D(#14,$);${pipe(30, 0, 2000, 55)}${pipe(40, 2000, 1000, 55)}${pipe(50, 4000, 1000, 25)}
#60=IFCCARTESIANPOINT((6000.,0.,1000.));
#61=IFCAXIS2PLACEMENT3D(#60,$,$);
#62=IFCLOCALPLACEMENT(#11,#61);
#63=IFCPUMP('${guid('pump')}',$,'Pump 1',$,$,#62,$,$,.CIRCULATOR.);
#64=IFCDISTRIBUTIONPORT('${guid('port')}',$,'Inlet',$,$,#62,$,.SINK.,.PIPE.,.HEATING.);
#65=IFCRELNESTS('${guid('nests')}',$,$,$,#63,(#64));
#66=IFCDISTRIBUTIONSYSTEM('${guid('system')}',$,'Heating',$,$,$,$);
#67=IFCRELASSIGNSTOGROUP('${guid('assigns')}',$,$,$,(#57,#63),$,#66);
#70=IFCRELCONTAINEDINSPATIALSTRUCTURE('${guid('contains')}',$,$,$,(#37,#47,#57,#63),#12);
`;
