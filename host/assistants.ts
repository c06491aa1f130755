/// Where outside assistants connect: the Model Context Protocol over HTTP, on the loopback address only. Each
/// connection is a session of the hub.
///
/// An assistant shows a key of this start. The key opens nothing else of the host, least of all its files, and
/// doesn't tell the secret that it is made from. Programs send no origin; a web page does, and is refused.

import { createHash, randomUUID, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { type Rpc, rpcError } from '../base/tool-dispatcher';
import type { ControlRelay } from './relay';

export const ASSISTANT_PATH = '/orvane/assistant';

/// The same is done in connect.js, which finds the secret in a file that only this user may read.
export const assistantKey = (secret: string): string => createHash('sha256').update(`assistant ${secret}`).digest('base64url');

const MOST_SESSIONS = 50;

interface Session {
  transport: StreamableHTTPServerTransport;
  usedAt: number;
}

export function connectAssistants(secret: string) {
  const key = Buffer.from(`Bearer ${assistantKey(secret)}`);
  const sessions = new Map<string, Session>();

  function admits({ headers }: IncomingMessage): boolean {
    const given = Buffer.from(headers.authorization ?? '');
    return headers.origin === undefined && headers['sec-fetch-site'] === undefined && given.length === key.length && timingSafeEqual(given, key);
  }

  function openSession(relay: ControlRelay): StreamableHTTPServerTransport {
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized(id) {
        sessions.set(id, { transport, usedAt: Date.now() });
        // an assistant that vanished has not said so
        if (sessions.size <= MOST_SESSIONS) return;
        const [oldest] = [...sessions.values()].sort((a, b) => a.usedAt - b.usedAt);
        void oldest.transport.close();
      },
    });
    transport.onclose = () => {
      const id = transport.sessionId;
      if (id && sessions.delete(id)) relay.ended(id);
    };
    transport.onmessage = (message: JSONRPCMessage) => {
      const request = message as Rpc;
      const relatedRequestId = request.id ?? undefined;
      const send = (answer: Rpc) => transport.send(answer as JSONRPCMessage, { relatedRequestId }).catch(() => {});
      relay
        .handle(request, transport.sessionId ?? '', send)
        .catch((error: unknown) => {
          console.error('An assistant could not be answered.', error);
          return relatedRequestId === undefined ? null : rpcError(relatedRequestId, -32603, 'Halvyn could not answer this.');
        })
        .then((answer) => answer && send(answer));
    };
    return transport;
  }

  return {
    admits,
    async handle(request: IncomingMessage, response: ServerResponse, relay: ControlRelay): Promise<void> {
      const id = request.headers['mcp-session-id'];
      const session = sessions.get(String(id));
      if (session) session.usedAt = Date.now();
      else if (id !== undefined) {
        response.writeHead(404, { 'content-type': 'application/json' });
        return void response.end(JSON.stringify(rpcError(null, -32001, 'Session not found')));
      }
      await (session?.transport ?? openSession(relay)).handleRequest(request, response);
    },
    /// A notification for one session, or for all.
    notify(message: Rpc, id?: string): void {
      const targets = id === undefined ? [...sessions.values()] : [sessions.get(id)];
      for (const target of targets) target?.transport.send(message as JSONRPCMessage).catch(() => {});
    },
    async close(): Promise<void> {
      for (const { transport } of [...sessions.values()]) await transport.close().catch(() => {});
    },
  };
}
