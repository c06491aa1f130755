/// Sends exchange documents to whoever listens, on this page or in another window of the same address. A browser carries
/// such messages within one origin only.

import { clean, type Document } from './elecx';

const CHANNEL = 'wj-elecx';

export interface LiveLink {
  send(doc: Document): void;
  /// Asks the others to send what they have.
  ask(): void;
  close(): void;
}

interface Message {
  from: string;
  doc?: unknown; // without one it is a question
}

/// `hear` gets the documents of the others with the tool that sent them, `asked` is told when somebody wants one.
export function live(tool: string, hear: (doc: Document, from: string) => void, asked: () => void = () => {}): LiveLink {
  const channel = new BroadcastChannel(CHANNEL);
  channel.onmessage = ({ data }: MessageEvent<Partial<Message> | null>) => {
    if (typeof data?.from !== 'string') return;
    if (data.doc) hear(clean(data.doc), data.from.slice(0, 40));
    else asked();
  };
  const post = (message: Message) => channel.postMessage(message);
  return { send: (doc) => post({ from: tool, doc: structuredClone(doc) }), ask: () => post({ from: tool }), close: () => channel.close() };
}
