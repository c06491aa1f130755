/// The toy's plan and its 3D view: pictures with the proportions of real ones, coloured by the tokens.

function drawing(box: string, inside: string): Element {
  // The string is parsed as HTML inside a spare element, which gives the svg and its children the
  // right namespace; createElement('svg') would not. What is passed in is taken as markup, so text
  // in it must already be escaped.
  const frame = document.createElement('div');
  frame.innerHTML = `<svg viewBox="${box}" class="drawing" role="img" aria-label="Drawing" preserveAspectRatio="xMidYMid meet">${inside}</svg>`;
  return frame.firstElementChild!;
}

/**
 * The coordinates are tied together by hand: axes at x = 0, 180 and 460 carry the outer walls, one
 * inner wall and the ticks of the dimension line. Moving an axis means moving all of these.
 */
export function planDrawing(): Element {
  // A rectangle from its upper left corner. wall(-6, -6, 472, 12) runs from -6 to 466 and is 12
  // thick, so it is centred on the line y = 0 and reaches 6 past the axes at 0 and 460.
  const wall = (x: number, y: number, w: number, h: number, more = '') => `<path class="cut ${more}" d="M${x} ${y}h${w}v${h}h${-w}z"/>`;
  const room = (x: number, y: number, name: string, area: string) => `<text x="${x}" y="${y}" class="room">${name}</text><text x="${x}" y="${y + 17}">${area} m²</text>`;
  // The head has a radius of 12 and is centred at y = -72, so it ends at -60, just where the line
  // of the axis begins. The 4 added to the text puts its baseline a little below the centre, so
  // that the label looks centred.
  const axis = (d: string, x: number, y: number, name: string) => `<path class="axis" d="${d}"/><circle class="axis-head" cx="${x}" cy="${y}" r="12"/><text x="${x}" y="${y + 4}">${name}</text>`;
  // The box starts at negative values to make room for the axis heads above the house, and reaches
  // down to 450, below the dimension line at 380.
  return drawing(
    '-70 -110 610 560',
    [
      axis('M0-60V380', 0, -72, '1') + axis('M180-60V380', 180, -72, '2') + axis('M460-60V380', 460, -72, '3'),
      wall(-6, -6, 472, 12) + wall(-6, 324, 472, 12) + wall(-6, 6, 12, 318) + wall(454, 6, 12, 318, 'picked'),
      wall(180, 6, 6, 130, 'inner') + wall(180, 210, 6, 114, 'inner') + wall(6, 200, 110, 6, 'inner') + wall(186, 165, 60, 6, 'inner') + wall(300, 165, 154, 6, 'inner'),
      '<path class="thin" d="M55-6v12M150-6v12M55 0h95M270-6v12M380-6v12M270 0h110M40 324v12M140 324v12M40 330h100M260 324v12M400 324v12M260 330h140"/>',
      '<path class="thin" d="M246 165v-48a48 48 0 0 1 48 48M116 203v-50a50 50 0 0 1 50 50"/>',
      room(90, 120, 'Bedroom', '12.1') + room(320, 90, 'Kitchen', '14.3') + room(90, 270, 'Bath', '7.4') + room(320, 255, 'Living', '24.8'),
      '<path class="thin" d="M0 380h460M0 373v14M180 373v14M460 373v14"/><text x="90" y="374">3.66</text><text x="320" y="374">5.34</text>',
    ].join(''),
  );
}

/**
 * SVG has no depth, so the order of the faces is what hides one behind another: ground, walls,
 * roof, and last the windows and the door. A face moved forward in the list would be painted over.
 */
export function viewDrawing(): Element {
  // The shade is set as an inline style, so it wins over a fill that the stylesheet gives to the
  // class. It may be a plain colour or a token such as var(--accent).
  const face = (d: string, shade: string) => `<path class="face" style="fill: ${shade}" d="${d}"/>`;
  return drawing(
    '0 0 600 460',
    [
      '<path class="ground" d="M0 400 600 250M60 450 600 310M0 330 520 200M100 250 560 460M250 210 600 380M0 290 330 460"/>',
      face('M70 200 390 300 390 410 70 295z', '#d6d0c2') + face('M390 300 520 235 520 340 390 410z', 'var(--accent)') + face('M390 300 455 190 520 235z', 'var(--accent)'),
      face('M50 205 130 95 460 180 395 312z', '#8f938f') + face('M460 180 395 312 404 314 470 190 532 240 535 232z', '#7d807d'),
      face('M115 232 185 254 185 308 115 284z', '#a9bec0') + face('M290 288 365 311 365 380 290 355z', '#a9bec0') + face('M215 262 252 274 252 348 215 333z', '#b78a55'),
    ].join(''),
  );
}
