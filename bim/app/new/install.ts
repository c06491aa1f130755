/// The New building dialog, for the start screen and the File tab.

import { sharedStandard } from '../../core/office/shared';
import { resolve } from '../../core/office/standard';

export { askNewBuilding } from './new-building-ui';

/// The paper that the office standard names, or an empty text.
export const officePaper = (): string => resolve({ shared: sharedStandard() }).standard.titleBlock.paper;
