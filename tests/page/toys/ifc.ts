/// The IFC engine with its workers, without an application around it.

import * as engine from '../../../bim/ifc/engine';
import { ifcWorkerState, openIfcAsync, prepareIfc, streamPieces } from '../../../bim/ifc/worker/open-async';

const tools = { engine, ifcWorkerState, openIfcAsync, prepareIfc, streamPieces };
declare global {
  var ifc: typeof tools;
}
globalThis.ifc = tools;
