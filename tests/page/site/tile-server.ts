/// A map service for tests. Its tiles are numbered, and places that a test names are marked with a dot, each at the
/// pixel that the tile's own mathematics gives it. It speaks WMS as well.

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { crc32, deflateSync } from 'node:zlib';
import { onTestFinished } from 'vitest';

export type Rgb = readonly [r: number, g: number, b: number];

export interface Dot {
  lon: number; // degrees
  lat: number;
  color: Rgb;
}

export interface MapServer {
  url: string; // of the server
  tiles: string; // tile template
  asked: string[]; // paths of all requests
  dots: Dot[];
  finest: number; // zoom; closer ones aren't there
  ground: readonly [Rgb, Rgb]; // colours of neighbouring tiles
  /// Answers in another way, for as long as it is set.
  answer: ((request: IncomingMessage, response: ServerResponse) => void) | null;
}

const SIDE = 256;
const HALF = Math.PI * 6378137; // of the Web Mercator square, m

export async function serveMaps(): Promise<MapServer> {
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    self.asked.push(path);
    response.setHeader('access-control-allow-origin', '*');
    if (self.answer) return self.answer(request, response);
    const query = new URL(path, url).searchParams;
    if (query.get('REQUEST') === 'GetCapabilities') return void response.writeHead(200, { 'content-type': 'text/xml' }).end(CAPABILITIES);
    const picture = query.get('REQUEST') === 'GetMap' ? view(query, self) : tile(path, self);
    if (picture) response.writeHead(200, { 'content-type': 'image/png' }).end(picture);
    else response.writeHead(204).end();
  });
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  onTestFinished(() => void server.close().closeAllConnections());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const self: MapServer = { url, tiles: `${url}/{z}/{x}/{y}.png`, asked: [], dots: [], finest: 19, ground: [[240, 236, 224], [226, 232, 222]], answer: null };
  return self;
}

const CAPABILITIES = `<WMS_Capabilities version="1.3.0"><Capability><Request><GetMap><Format>image/png</Format></GetMap></Request>
<Layer><Title>Test city</Title><CRS>EPSG:3857</CRS><Layer><Name>roads</Name><Title>Roads</Title></Layer><Layer><Name>water</Name><Title>Water</Title></Layer></Layer></Capability></WMS_Capabilities>`;

type Look = Pick<MapServer, 'dots' | 'ground' | 'finest'>;

function tile(path: string, look: Look): Buffer | null {
  const [z, x, y] = (/^\/(\d+)\/(\d+)\/(\d+)/.exec(path) ?? []).slice(1).map(Number);
  if (!(z <= look.finest)) return null;
  const res = (2 * HALF) / SIDE / 2 ** z;
  const picture = new Picture(SIDE, SIDE, look.ground[(x + y) % 2]);
  // an edge and two streets, so that north and west can be told apart by eye
  picture.fill(0, 0, SIDE, 1, [150, 160, 150]);
  picture.fill(0, 0, 1, SIDE, [150, 160, 150]);
  picture.fill(118, 1, 20, SIDE, [255, 255, 255]);
  picture.fill(1, 190, SIDE, 10, [250, 214, 120]);
  [z, x, y].forEach((number, line) => picture.write(String(number), 12, 14 + line * 28));
  return picture.marked(look.dots, x * SIDE * res - HALF, HALF - y * SIDE * res, res);
}

function view(query: URLSearchParams, look: Look): Buffer {
  const [minX, , maxX, maxY] = query.get('BBOX')!.split(',').map(Number);
  const [width, height] = ['WIDTH', 'HEIGHT'].map((name) => Number(query.get(name)));
  return new Picture(width, height, look.ground[0]).marked(look.dots, minX, maxY, (maxX - minX) / width);
}

/// The digits, three by five.
const DIGITS = [[7, 5, 5, 5, 7], [2, 6, 2, 2, 7], [7, 1, 7, 4, 7], [7, 1, 7, 1, 7], [5, 5, 7, 1, 1], [7, 4, 7, 1, 7], [7, 4, 7, 5, 7], [7, 1, 1, 1, 1], [7, 5, 7, 5, 7], [7, 5, 7, 1, 7]];

export class Picture {
  private readonly pixels: Buffer;

  constructor(
    private readonly width: number,
    private readonly height: number,
    paper: Rgb,
  ) {
    this.pixels = Buffer.alloc(width * height * 3);
    this.fill(0, 0, width, height, paper);
  }

  fill(left: number, top: number, width: number, height: number, color: Rgb): void {
    for (let v = Math.max(0, top); v < Math.min(this.height, top + height); v++) {
      for (let u = Math.max(0, left); u < Math.min(this.width, left + width); u++) this.pixels.set(color, (v * this.width + u) * 3);
    }
  }

  write(number: string, left: number, top: number): void {
    [...number].forEach((digit, at) =>
      DIGITS[Number(digit)].forEach((row, v) => [4, 2, 1].forEach((bit, u) => row & bit && this.fill(left + at * 16 + u * 4, top + v * 4, 4, 4, [90, 100, 110]))),
    );
  }

  /// Marks the dots, where the top left corner lies at x, y of Web Mercator, and gives the picture as a PNG file.
  marked(dots: readonly Dot[], x: number, y: number, res: number): Buffer {
    for (const { lon, lat, color } of dots) {
      const u = ((lon / 180) * HALF - x) / res;
      const v = (y - Math.asinh(Math.tan((lat * Math.PI) / 180)) * 6378137) / res;
      for (let dv = -7; dv <= 7; dv++) for (let du = -7; du <= 7; du++) {
        const [pu, pv] = [Math.floor(u) + du, Math.floor(v) + dv];
        if (Math.hypot(pu + 0.5 - u, pv + 0.5 - v) <= 6) this.fill(pu, pv, 1, 1, color);
      }
    }
    return this.png();
  }

  private png(): Buffer {
    const { width, height, pixels } = this;
    const chunk = (name: string, data: Buffer) => {
      const body = Buffer.concat([Buffer.from(name), data]);
      const [length, sum] = [data.length, crc32(body)].map((value) => {
        const bytes = Buffer.alloc(4);
        bytes.writeUInt32BE(value);
        return bytes;
      });
      return Buffer.concat([length, body, sum]);
    };
    const head = Buffer.alloc(13);
    head.writeUInt32BE(width, 0);
    head.writeUInt32BE(height, 4);
    head.set([8, 2], 8);
    const rows = Buffer.alloc(height * (width * 3 + 1));
    for (let v = 0; v < height; v++) pixels.copy(rows, v * (width * 3 + 1) + 1, v * width * 3, (v + 1) * width * 3);
    return Buffer.concat([Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]), chunk('IHDR', head), chunk('IDAT', deflateSync(rows, { level: 1 })), chunk('IEND', Buffer.alloc(0))]);
  }
}
