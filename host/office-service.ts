/// What the services of an office have in common: they offer a folder to all who reach this machine, and know who has
/// their key.

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface ServiceOptions {
  folder: string;
  port?: number;
  address?: string; // where it listens; everywhere when absent
  key?: string;
}

export interface OfficeService {
  port: number;
  key: string;
  close(): Promise<void>;
}

export interface Asked {
  request: IncomingMessage;
  response: ServerResponse;
  url: URL;
  admitted: boolean; // with the key
}

/// `methods` and `headers` are what pages may ask with, beside their key.
export async function startService(
  { port = 0, address, key = `orv_${randomBytes(24).toString('hex')}` }: ServiceOptions,
  { methods, headers = '' }: { methods: string; headers?: string },
  answer: (asked: Asked) => Promise<void> | void,
): Promise<OfficeService> {
  const admits = ({ authorization = '' }: IncomingMessage['headers']): boolean => {
    const [given, wanted] = [Buffer.from(authorization.replace(/^Bearer /, '')), Buffer.from(key)];
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  };
  const serve = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    // pages of other addresses may ask, but a browser sends them no key that they don't have
    response.setHeader('access-control-allow-origin', '*');
    response.setHeader('cross-origin-resource-policy', 'cross-origin');
    if (request.method === 'OPTIONS') {
      return void response.writeHead(204, { 'access-control-allow-headers': `authorization, content-type${headers && `, ${headers}`}`, 'access-control-allow-methods': methods }).end();
    }
    await answer({ request, response, url: new URL(request.url ?? '/', 'http://service'), admitted: admits(request.headers) });
  };
  const server = createServer((request, response) => {
    serve(request, response).catch((error: unknown) => {
      console.error(error);
      if (response.headersSent) response.destroy();
      else fail(response, 500);
    });
  });
  await new Promise<void>((done, failed) => server.once('error', failed).listen(port, address, done));
  return {
    port: (server.address() as AddressInfo).port,
    key,
    close: () =>
      new Promise((done) => {
        server.close(() => done());
        server.closeAllConnections();
      }),
  };
}

export const json = (response: ServerResponse, value: unknown): void => void response.writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' }).end(JSON.stringify(value));
export const fail = (response: ServerResponse, status: number, message?: string): void => void response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify({ status: 'error', message }));
