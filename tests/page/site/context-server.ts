/// A stand-in for the service that knows what stands round a place. Its buildings and roads are named by metres east and
/// north of where it is asked.

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';

export interface Around {
  tags: Record<string, string>;
  at: readonly (readonly [east: number, north: number])[];
}

export async function serveSurroundings(around: readonly Around[]): Promise<{ url: string; asked: string[] }> {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const query = new URL(request.url ?? '', 'http://localhost').searchParams.get('data') ?? '';
    asked.push(query);
    const [lat, lon] = (/around:\d+,([\d.-]+),([\d.-]+)\)/.exec(query) ?? []).slice(1).map(Number);
    const place = ([east, north]: readonly [number, number]) => ({ lat: lat + north / 111_320, lon: lon + east / (111_320 * Math.cos((lat * Math.PI) / 180)) });
    const elements = around.map(({ tags, at }, id) => ({ type: 'way', id, tags, geometry: at.map(place) }));
    response.writeHead(200, { 'content-type': 'application/json', 'access-control-allow-origin': '*' }).end(JSON.stringify({ elements }));
  });
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  onTestFinished(() => void server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`, asked };
}
