import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, readlinkSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { connectToSessionBus } from './dbus.ts';
import type { DevtoolsConnection } from './devtools.ts';
import { lendAddress } from './ownPages.ts';
import type { FileToSave } from './types.ts';

export type MayReplace = (name: string) => Promise<boolean>;

interface HeldFile {
  url: string;
  /** Whether the user did not want to replace the file that was chosen. */
  isRefused(): boolean;
  close(): void;
}

const CHOICE_CHECK_MS = 100;
/** What the browser adds to the chosen name until the file is complete; with a number when a killed program left such a file. */
const UNFINISHED = /( \(\d+\))?\.crdownload$/;

/** With older versions of the desktop's portal for dialogs, the browser shows its own dialog. */
const PORTAL_VERSION = 3;
const PORTAL = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.DBus.Properties',
};

let asking: Promise<boolean> | null = null;

/** Whether the dialog for saving asks before it replaces a file. Only the one that the browser brings along on Linux doesn't. */
export function asksBeforeReplacing(): Promise<boolean> {
  return asking ??= findOutWhetherAsking();
}

async function findOutWhetherAsking(): Promise<boolean> {
  if (process.platform !== 'linux' || /\bKDE\b/.test(process.env.XDG_CURRENT_DESKTOP ?? '')) return true;
  try {
    const bus = await connectToSessionBus();
    const [version] = await bus.call(PORTAL, 'Get', 'ss', ['org.freedesktop.portal.FileChooser', 'version']);
    return version >= PORTAL_VERSION;
  } catch {
    return false;
  }
}

/**
 * Offers the content at an address, and holds it back until the place is chosen and the user agrees that a file there is
 * replaced: the browser leaves that file alone while its download lasts.
 */
export async function holdFile(
  connection: DevtoolsConnection, { name, content }: FileToSave, mayReplace: MayReplace,
): Promise<HeldFile> {
  const { processInfo } = await connection.send('SystemInfo.getProcessInfo');
  const { id: browserPid } = processInfo.find(({ type }: { type: string }) => type === 'browser');
  const bytes = Buffer.from(content);
  // A text that was cut can hold half a character, which a header can't.
  const wholeName = name.replace(/\p{Surrogate}/gu, '_');
  // Made before the page asks for the file: if this failed only then, an answer without headers would replace the page.
  const headers = {
    // An apostrophe in the file's name would end the name.
    'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(wholeName).replaceAll("'", '%27')}`,
    'Content-Length': bytes.length,
    'Content-Type': 'application/octet-stream',
    // Else the browser first waits for some of the content.
    'X-Content-Type-Options': 'nosniff',
  };
  // No other program of this computer can guess this address.
  const path = `/${randomUUID()}`;
  let isRefused = false;
  let download = '';

  const server = createServer((request, response) => {
    if (request.url === path) answer(response).catch(() =>  response.destroy());
    else response.destroy();
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
  const endLending = lendAddress(url);
  const stopListening = connection.on('Browser.downloadWillBegin', event => {
    if (event.url === url) download = event.guid;
  });

  async function answer(response: ServerResponse): Promise<void> {
    response.writeHead(200, headers).flushHeaders();
    let chosen: string | null = null;
    while (!chosen && !response.destroyed) {
      await sleep(CHOICE_CHECK_MS);
      chosen = findUnfinishedFile(browserPid);
    }
    if (!chosen) return;
    isRefused = existsSync(chosen) && !await mayReplace(basename(chosen));
    if (isRefused) await connection.send('Browser.cancelDownload', { guid: download });
    else response.end(bytes);
  }

  return {
    url,
    isRefused: () => isRefused,
    close: () => {
      stopListening();
      endLending();
      server.close();
      server.closeAllConnections();
    },
  };
}

function findUnfinishedFile(browserPid: number): string | null {
  const folder = `/proc/${browserPid}/fd`;
  for (const name of readdirSync(folder)) {
    try {
      const path = readlinkSync(`${folder}/${name}`);
      if (UNFINISHED.test(path)) return path.replace(UNFINISHED, '');
    } catch {
      // The browser has closed this file since the folder was read.
    }
  }
  return null;
}
