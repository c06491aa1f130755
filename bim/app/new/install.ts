/// The New building dialog, for the start screen and the File tab.

export { askNewBuilding } from './new-building-ui';
