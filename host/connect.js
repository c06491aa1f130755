/// `node host/connect.js`: the command by which an outside assistant reaches Halvyn. The assistant's program
/// starts it and speaks the Model Context Protocol over its input and output; it hands everything on to the
/// desktop host of this machine.
///
/// Halvyn may start later, or again: then the assistant is told that there are tools now. The key is worked
/// out from the record of the running host, which only this user may read, so nobody has to copy a secret.
///
/// `--root <folder>`, as often as needed, starts a Halvyn of the assistant's own instead, without a window. With
/// nobody there to ask, the assistant may do everything in it, with files of these folders only.

import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import {
  CallToolRequestSchema,
  ErrorCode,
  ListToolsRequestSchema,
  LoggingMessageNotificationSchema,
  ResultSchema,
  ToolListChangedNotificationSchema,
} from '@modelcontextprotocol/sdk/types.js';
import { startWindowless } from './windowless.js';

const { values, positionals } = parseArgs({ options: { root: { type: 'string', multiple: true } }, allowPositionals: true });
const record = positionals[0] ?? join(import.meta.dirname, 'dist/running.json');
const { version } = JSON.parse(readFileSync(join(import.meta.dirname, '../package.json'), 'utf8'));
const LOOK = 2000; // ms between two looks for a host
const LONGEST_CALL = 30 * 60_000; // ms

const server = new Server(
  { name: 'halvyn', title: 'Halvyn', version },
  {
    capabilities: { tools: { listChanged: true }, logging: {} },
    instructions:
      'Halvyn opens and edits buildings as IFC files, in a window that the person has in front of them. When it has ' +
      'no halvyn tools, ask the person to start Halvyn and to let assistants in under Settings › Assistants.',
  },
);

const own = values.root ? await startWindowless({ roots: values.root.map((folder) => resolve(folder)) }) : null;
let connection = null; // to the running host, while there is one
let connecting = null;

const halvyn = () => connection ?? (connecting ??= connect().finally(() => (connecting = null)));

async function connect() {
  let host = own;
  try {
    host ??= JSON.parse(readFileSync(record, 'utf8'));
  } catch {
    return null; // never started
  }
  if (!host.secret) return null; // ended
  if (host.root && host.root !== fileURLToPath(new URL('..', import.meta.url))) return null; // the record came along in a copied folder
  const key = createHash('sha256').update(`assistant ${host.secret}`).digest('base64url');
  const transport = new StreamableHTTPClientTransport(new URL(`http://127.0.0.1:${host.port}/orvane/assistant`), {
    requestInit: { headers: { authorization: `Bearer ${key}` } },
  });
  const client = new Client(server.getClientVersion() ?? { name: 'unknown', version: '' });
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => server.sendToolListChanged());
  client.setNotificationHandler(LoggingMessageNotificationSchema, ({ params }) => server.sendLoggingMessage(params));
  client.onclose = () => {
    if (connection?.client === client) connection = null;
  };
  // what waits for an answer hears of it at once; other errors are thrown by the request that meets them
  client.onerror = (error) => void (/stream disconnected/i.test(error.message) && client.close());
  try {
    await client.connect(transport);
  } catch {
    return null;
  }
  return (connection = { client, transport });
}

/// Asks the host, and once more when it was started anew in between. Null when there is none.
async function ask(request, options) {
  for (let first = true; ; first = false) {
    const found = await halvyn();
    if (!found) return null;
    try {
      return await found.client.request(request, ResultSchema, options);
    } catch (error) {
      // only what surely never arrived is sent again: a change must not be made twice
      const broken = error.code === ErrorCode.ConnectionClosed;
      const unheard = error.cause?.code === 'ECONNREFUSED' || [403, 404].includes(error.code);
      if (!first || !(unheard || (broken && request.method === 'tools/list'))) throw error;
      await found.client.close();
    }
  }
}

server.setRequestHandler(ListToolsRequestSchema, async ({ params }) => (await ask({ method: 'tools/list', params })) ?? { tools: [] });

server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal, sendNotification }) => {
  const progressToken = params._meta?.progressToken;
  const onprogress = (progress) => {
    if (progressToken !== undefined) void sendNotification({ method: 'notifications/progress', params: { ...progress, progressToken } });
  };
  const failed = (text) => ({ content: [{ type: 'text', text }], isError: true });
  try {
    const answer = await ask({ method: 'tools/call', params }, { signal, onprogress, timeout: LONGEST_CALL });
    return answer ?? failed('Halvyn is not running. Ask the person to start it, then try again.');
  } catch (error) {
    if (error.code !== ErrorCode.ConnectionClosed) throw error;
    return failed('Halvyn was closed meanwhile. Find out whether this was done before you try again.');
  }
});

setInterval(async () => {
  if (!connection && server.getClientVersion() && (await halvyn())) await server.sendToolListChanged().catch(() => {});
}, LOOK);

const leave = async () => {
  await connection?.transport.terminateSession().catch(() => {});
  await own?.close();
  process.exit(0);
};
process.stdin.once('end', leave);
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, leave);
await server.connect(new StdioServerTransport());
