/*
 * Catches what the application hands over for saving: the page's download hook is replaced first,
 * then `ask` triggers the save, and the bytes cross from the browser as base64 text.
 */
import type { Page } from 'playwright-core';

/// What the application gives the person to save.
export async function given(page: Page, ask: () => Promise<unknown>): Promise<Buffer> {
  const data = page.evaluate(
    () =>
      new Promise<string>((done) => {
        halvynApp.host.download = async (bytes, name) => {
          let text = '';
          for (const byte of typeof bytes === 'string' ? new TextEncoder().encode(bytes) : (bytes as Uint8Array)) text += String.fromCharCode(byte);
          done(btoa(text));
          return name;
        };
      }),
  );
  await ask();
  return Buffer.from(await data, 'base64');
}
