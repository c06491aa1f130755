import type { Page } from 'playwright-core';

/// The file that the application gets when it next asks for one.
export async function hand(page: Page, name: string, bytes: Buffer | string): Promise<void> {
  await page.evaluate(([called, data]) => {
    const file = new File([Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))], called);
    halvynApp.host.openFile = async () => [{ name: called, file: async () => file, text: () => file.text(), bytes: async () => new Uint8Array(await file.arrayBuffer()) }] as never;
  }, [name, Buffer.from(bytes).toString('base64')] as const);
}
