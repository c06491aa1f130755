/// The drawings of the icons that the sources name. The build fills this record; without it, as in
/// tests, there are only our own.

import { ownDrawings } from './own';

export const drawings: Record<string, string> = ownDrawings;
