/// Scripts to begin from, for each language. The first is what a new editor holds.

import type { Language } from './tools';

/**
 * The record's type demands a list for each language. Comment lines at the top of an "asks" source
 * are read by `parseHeader`, so they must stay before the first line of code. In its Python loop
 * only the first room is closed; later ones draw three sides and share the wall before them. With
 * a width of 3600 the door's offset is 3600 / 2 - 500 = 1300. The Lua windows, 1000 wide, sit in
 * the middle of each gap: at 2400 their offsets are 700, 3100, 5500 and 7900 on a wall of 9600.
 * Lua counts walls from 1, Python from 0.
 */
export const EXAMPLES: Record<Language, { id: string; source: string }[]> = {
  python: [
    {
      id: 'room',
      source: `# A room with a door. help(wj.walls_add) says what a tool takes.
import orvane as wj
room = wj.walls_add(points=[[0, 0], [5000, 0], [5000, 4000], [0, 4000]], closed=True)
wj.opening_add(wall=room["walls"][0], kind="door", offset=2000)
print(len(room["walls"]), "walls")
`,
    },
    {
      id: 'asks',
      source: `# button: Row of rooms
# input: count (integer 1 to 20) = 4: Rooms
# input: width (number 1500 to 20000) = 3600: Width of each | in millimetres
# input: depth (number 1500 to 20000) = 4200: Depth | in millimetres
# input: doors (bool) = yes: A door in each room
import orvane as wj

ask = wj.inputs
for i in range(ask["count"]):
    x = i * ask["width"]
    corners = [[x, 0], [x + ask["width"], 0], [x + ask["width"], ask["depth"]], [x, ask["depth"]]]
    # the wall between two rooms is the first one's
    room = wj.walls_add(points=corners, closed=i == 0)
    if ask["doors"]:
        wj.opening_add(wall=room["walls"][0], kind="door", offset=ask["width"] / 2 - 500)
print(ask["count"], "rooms")
`,
    },
    {
      id: 'house',
      source: `# A house: the outside walls of every level with their windows, a stair up to the next one, and a roof on the last.
import orvane as wj

width, depth = 9000, 7000
outline = [[0, 0], [width, 0], [width, depth], [0, depth]]
levels = wj.model_describe()["levels"]
for i, level in enumerate(levels):
    name = level["name"]
    walls = wj.walls_add(level=name, points=outline, closed=True, type="ext-300")["walls"]
    wj.floor_add(level=name, points=outline)
    for side in (0, 2):
        for offset in (1500, 6000):
            wj.opening_add(wall=walls[side], kind="window", offset=offset, width=1400)
    if i == 0:
        wj.opening_add(wall=walls[0], kind="door", offset=4000)
    if i < len(levels) - 1:
        wj.stair_add(level=name, start=[2500, depth - 1500])
wj.roof_add(level=levels[-1]["name"], style="gable-short", pitch=38)
print(len(levels), "levels")
`,
    },
    {
      id: 'doors',
      source: `# Which doors are narrower than 900 mm?
import orvane as wj

answer = wj.elements_query(query="select name, level, width from doors where width < 0.9")
for row in answer["rows"]:
    print(*row)
print(answer["total"], "doors")
`,
    },
  ],
  lua: [
    {
      id: 'room',
      source: `-- A room with a door. wj.help(wj.walls_add) says what a tool takes.
local room = wj.walls_add{ points = { {0, 0}, {5000, 0}, {5000, 4000}, {0, 4000} }, closed = true }
wj.opening_add{ wall = room.walls[1], kind = "door", offset = 2000 }
print(#room.walls .. " walls")
`,
    },
    {
      id: 'asks',
      source: `-- button: Wall with windows
-- input: count (integer 1 to 50) = 4: Windows
-- input: gap (number 500 to 20000) = 2400: From one to the next | in millimetres
local count, gap = wj.inputs.count, wj.inputs.gap
local wall = wj.walls_add{ points = { {0, 0}, {count * gap, 0} } }.walls[1]
for i = 0, count - 1 do
  wj.opening_add{ wall = wall, kind = "window", offset = (i + 0.5) * gap - 500, width = 1000 }
end
print(count .. " windows")
`,
    },
  ],
};
