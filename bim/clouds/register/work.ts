/// The long work of registration, off the page: fitting a scan to the others, and writing the joined file. Each job
/// has a worker of its own, which ends with it; stopping a job ends it at once.

import { Refusal } from '../../../base/refusal';
import type { LoadedCloud } from '../../../formats/clouds/read';
import type { Refined } from './refine';
import type { Matrix } from './rigid';
import { type Exported, type System, TooManyPoints } from './scan-export';

export interface FitRequest {
  job: 'fit';
  moving: Float64Array;
  fixed: Float64Array;
  M: Matrix;
}

export interface WriteRequest {
  job: 'write';
  kind: 'las' | 'e57';
  name: string;
  system?: System;
  scans: WriteScan[]; // their clouds without the points
}

export interface WriteScan {
  name: string;
  M: Matrix;
  cloud: LoadedCloud;
  file: File | null; // of which all points are read anew; null takes those that are held
}

/// The points of a scan that the worker asked for. They are sent one scan at a time, so that the page never copies
/// more than one.
export interface CloudReply {
  cloud: LoadedCloud;
}

export type WorkReply =
  | { round: number; M: Matrix } // error of a round, and where the scan stands after it
  | { scan: number; fraction: number } // how far the writing is
  | { need: number }
  | { unread: number; failure: Failure } // a file could not be read again: its held points are taken
  | { fitted: Refined }
  | { written: Exported }
  | { failure: Failure };

export interface Failure {
  message: string;
  key?: string;
  fill?: Record<string, unknown>;
  code?: string;
}

export const failureOf = (error: unknown): Failure => {
  if (error instanceof Refusal) return { message: error.message, key: error.key, fill: error.fill };
  if (error instanceof TooManyPoints) return { message: error.message, code: error.code };
  return { message: error instanceof Error ? error.message : String(error) };
};

export const errorOf = ({ message, key, fill, code }: Failure): Error =>
  key ? new Refusal(key, fill) : code ? new TooManyPoints(message) : new Error(message);

export function fitInWorker(input: Omit<FitRequest, 'job'>, signal: AbortSignal, round: (error: number, M: Matrix) => void): Promise<Refined> {
  const transfer = [input.fixed.buffer as ArrayBuffer]; // made for this; the moving points stay the session's
  return inWorker<Refined>({ job: 'fit', ...input }, transfer, signal, (reply, done) => {
    if ('round' in reply) round(reply.round, reply.M);
    else if ('fitted' in reply) done(reply.fitted);
  });
}

export interface WriteOptions {
  kind: 'las' | 'e57';
  name: string;
  system?: System;
  scans: WriteScan[];
  signal: AbortSignal;
  progress(scan: number, fraction: number): void;
  unread(scan: number, error: Error): void;
}

export function writeInWorker({ scans, signal, progress, unread, ...rest }: WriteOptions): Promise<Exported> {
  const heads = scans.map((scan) => ({ ...scan, cloud: { ...scan.cloud, pos: new Float32Array(), rgb: scan.cloud.rgb && new Uint8Array(), inten: undefined, cls: undefined } }));
  return inWorker<Exported>({ job: 'write', ...rest, scans: heads }, [], signal, (reply, done, answer) => {
    if ('scan' in reply) progress(reply.scan, reply.fraction);
    else if ('need' in reply) answer({ cloud: scans[reply.need].cloud });
    else if ('unread' in reply) unread(reply.unread, errorOf(reply.failure));
    else if ('written' in reply) done(reply.written);
  });
}

function inWorker<T>(
  request: FitRequest | WriteRequest,
  transfer: Transferable[],
  signal: AbortSignal,
  take: (reply: WorkReply, done: (result: T) => void, answer: (reply: CloudReply) => void) => void,
): Promise<T> {
  const worker = new Worker(new URL('./register.worker.ts', import.meta.url), { type: 'module', name: 'scan registration' });
  const result = new Promise<T>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<WorkReply>) => {
      if ('failure' in data && !('unread' in data)) reject(errorOf(data.failure));
      else take(data, resolve, (reply) => worker.postMessage(reply));
    };
    worker.onerror = (event) => reject(new Error(event.message || 'The worker could not start.'));
    signal.addEventListener('abort', () => reject(signal.reason as Error));
    worker.postMessage(request, transfer);
  });
  return result.finally(() => worker.terminate());
}
