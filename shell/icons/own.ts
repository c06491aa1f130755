/// Drawings that no icon package has: parts of a building and the marks of its drawings, on the same
/// grid of 24 and made for the same 1.5 px line as the package's outlines.

export const ownDrawings: Record<string, string> = {
  // in plan or elevation, whichever is recognised faster
  wall: '<path d="M3 7.5h18v9H3zM3 12h18M9 7.5V12M15 7.5V12M12 12v4.5"/>',
  'curtain-wall': '<path d="M4 4h16v16H4zM9.3 4v16M14.7 4v16M4 12h16"/>',
  door: '<path d="M5 20V5.5A14.5 14.5 0 0 1 19.5 20M2.5 20H5M19.5 20h2"/>',
  window: '<path d="M2 12h20M5 8.5h14v7H5z"/>',
  opening: '<path d="M7 8H2.5v8H7zM17 8h4.5v8H17z"/><path stroke-dasharray="1.5 2.5" d="M8.5 8h7M8.5 16h7"/>',
  floor: '<path d="m12 5.5 9 4.75L12 15l-9-4.75zM3 10.25v3.5l9 4.75 9-4.75v-3.5"/>',
  slab: '<path d="m12 5.5 9 4.75L12 15l-9-4.75zM3 10.25v3.5l9 4.75 9-4.75v-3.5M12 15v3.5"/>',
  roof: '<path d="M2.5 14.5 12 6l9.5 8.5v3.5L12 9.5 2.5 18z"/>',
  dormer: '<path d="M2.5 18 12 5.5 21.5 18M8.5 18v-5L12 10l3.5 3v5zM2.5 18h19"/>',
  gutter: '<path d="M2.5 4.5 11 11.5M5 12.5a4 4 0 0 0 8 0zM9 16.5V21M16.5 7v14M16.5 7 11 7"/>',
  'roof-plane': '<path d="M3 16.5 8 7h13l-5 9.5zM3 16.5v2.5h13l5-9.5V7M16 16.5V19"/>',
  room: '<path d="M9 20H4V4h16v16h-5M9 20v-6a6 6 0 0 1 6 6"/>',
  stair: '<path d="M3 20h4.5v-4H12v-4h4.5V8H21V4"/>',
  ramp: '<path d="M3 18 21 7.5V18zM3 18v-2.5"/>',
  railing: '<path d="M3 7h18M5 7v13M19 7v13M5 17h14M9.7 7v10M14.3 7v10"/>',
  framing: '<path d="M3 4h18M3 20h18M4.5 4v16M19.5 4v16M9 4v16M15 4v5.5M9 9.5h10.5M9 14h6M15 14v6"/>',
  column: '<path d="M7 3.5h10v3H7zM7 17.5h10v3H7zM9 6.5v11M15 6.5v11"/>',
  beam: '<path d="M5 4.5h14v3h-5.3v9H19v3H5v-3h5.3v-9H5z"/>',
  ceiling: '<path d="M2.5 5h19M6 5v3h12V5M12 8v5M8 17a4 4 0 0 1 8 0z"/>',
  footing: '<path d="M9.5 3.5V14M14.5 3.5V14M4 14h16v5.5H4z"/>',
  foundation: '<path d="M5 3.5V13M19 3.5V13M5 8h14M2.5 13h5v5h9v-5h5v7.5h-19z"/>',
  countertop: '<path d="M2.5 7h19v3h-19zM4 10v10.5h16V10M12 10v10.5M9.5 13v2M14.5 13v2"/>',
  pile: '<path d="M5 4h14v4H5zM9 8v9l3 4 3-4V8"/>',
  pipe: '<path d="M4 6.5h7a7 7 0 0 1 7 7V20M4 12.5h5a3 3 0 0 1 3 3V20M4 4.5v10M10 20h10"/>',
  duct: '<path d="M3 9.5 8 5h13v8.5L16 18H3zM3 9.5h13V18M16 9.5 21 5"/>',
  valve: '<path d="M4 10v9l8-4.5 8 4.5v-9l-8 4.5zM12 14.5V6M8.5 6h7"/>',
  'cable-tray': '<path d="M3 8v9h18V8"/><circle cx="7.5" cy="13.5" r="1.75"/><circle cx="12" cy="13.5" r="1.75"/><circle cx="16.5" cy="13.5" r="1.75"/>',

  // marks and views
  grid: '<circle cx="8" cy="5" r="2.5"/><circle cx="16" cy="5" r="2.5"/><path d="M8 7.5V21M16 7.5V21M4 12h16M4 17.5h16"/>',
  level: '<path d="M2.5 17h19M7 9h12M7 9l4 8 4-8"/>',
  section: '<path d="M5 4v4M5 10.5v3M5 16v4M5 4h11M13 1.5 16 4l-3 2.5M5 20h11M13 17.5l3 2.5-3 2.5"/>',
  elevation: '<path d="M2.5 20h19M5 20V10.5L12 5l7 5.5V20M10 20v-5.5h4V20"/>',
  plan: '<path d="M4 4h16v16H4zM12 4v5M4 13.5h4.5M13 13.5h7M13 13.5V20"/>',
  'ceiling-plan': '<path d="M4 4h16v16H4zM4 9.3h16M4 14.7h16M9.3 4v16M14.7 4v16"/>',
  'model-line': '<path d="M4 4v16h16M8.5 15.5l9-9"/>',
  'push-pull': '<path d="M3.5 14.5 9 11.7l5.5 2.8L9 17.3zM3.5 14.5v3.7L9 21l5.5-2.8v-3.7M9 17.3V21M9 9V2.5M6.3 5.2 9 2.5l2.7 2.7M18 10v9M15.8 16.8 18 19l2.2-2.2"/>',
  'new-building': '<path d="M5 21V5a2 2 0 0 1 2-2h9a2 2 0 0 1 2 2v7M3 21h10M9 7.5h.01M14 7.5h.01M9 12h.01M14 12h.01M9 16.5h.01M18 16v6M15 19h6"/>',
};
