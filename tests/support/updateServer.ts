/*
 * Runs a small HTTP server that offers signed release manifests and installers to an application
 * under test. Requests are answered from a table of exact paths, which publishing fills and a test
 * may change at any time. The key pair is made anew for each server, so an application accepts its
 * manifests only with the public key returned here. The server ends with the test it was started
 * for.
 */
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import type { TestContext } from 'node:test';

const MEGABYTE = 1024 * 1024;

interface Installer {
  size: number;
  sha256: string;
  stream(): Readable;
}

export type UpdateServer = Awaited<ReturnType<typeof startUpdateServer>>;

/** The maker's update server, on this computer and with a release key of its own. */
export async function startUpdateServer(t: TestContext) {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const routes: Record<string, RequestListener> = {};
  const requests: string[] = [];
  const server = createServer((request, response) => {
    // Noted before the route is looked up, so requests that end in a 404 are listed too.
    requests.push(request.url!);
    const route = routes[request.url!];
    if (route) route(request, response);
    else response.writeHead(404).end();
  });
  // Port 0 lets the system choose a free one, which is known only once the server is listening.
  server.listen(0);
  await once(server, 'listening');
  t.after(() => {
    server.close();
    // Closing alone leaves active connections open, such as a download that is still running.
    server.closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;
  const address = `http://127.0.0.1:${port}`;

  function signEnvelope(manifest: string): Record<string, string> {
    // Ed25519 takes no separate digest, hence the null. The signature covers the exact bytes of
    // this text, so the manifest travels as a string and not as a nested object.
    return { algorithm: 'ed25519', manifest, signature: sign(null, Buffer.from(manifest), privateKey).toString('base64') };
  }

  /** Offers a release for every platform, each with this installer. */
  function publish(changes: object, installer: Installer = createInstaller(1)): void {
    const artifact = { kind: 'appimage', url: `${address}/installer`, sha256: installer.sha256, size: installer.size };
    const platforms = ['linux-x64', 'linux-arm64', 'darwin-x64', 'darwin-arm64', 'win32-x64', 'win32-arm64'];
    // The changes come last and replace whole fields: given artifacts take the place of all six
    // platforms.
    const manifest = {
      schema: 1, product: 'brindlemark', channel: 'live', version: '1.1.0', minimumVersion: '1.0.0',
      artifacts: Object.fromEntries(platforms.map(platform => [platform, artifact])), ...changes,
    };
    // The manifest is signed once, here; publishing again replaces both routes.
    routes['/latest.json'] = answer(JSON.stringify(signEnvelope(JSON.stringify(manifest))));
    routes['/installer'] = (_request, response) => void installer.stream().pipe(response);
  }

  const manifestUrl = `${address}/latest.json`;
  const publicKeyPem = publicKey.export({ type: 'spki', format: 'pem' }) as string;
  return {
    address, port, routes, requests, signEnvelope, publish, manifestUrl, publicKey: publicKeyPem,
    /** For an application that asks this server for updates. */
    env: {
      BRINDLEMARK_UPDATE_URL: manifestUrl,
      BRINDLEMARK_UPDATE_PUBLIC_KEY: publicKeyPem,
      BRINDLEMARK_UPDATE_CURRENT_VERSION: '1.0.0',
    },
  };
}

export function answer(body: string | Buffer): RequestListener {
  return (_request, response) => void response.end(body);
}

export function redirect(location: string): RequestListener {
  return (_request, response) => void response.writeHead(302, { location }).end();
}

/** A file of any size that is never held in memory. */
export function createInstaller(megabytes: number, block = randomBytes(MEGABYTE)): Installer {
  // Hashes the block as often as the stream will send it, so that the digest fits the download.
  const digest = createHash('sha256');
  for (let count = 0; count < megabytes; count += 1) digest.update(block);
  return {
    size: megabytes * block.length,
    sha256: digest.digest('hex'),
    // The list holds the same block again and again: 300 entries need the memory of one. Each call
    // makes a new stream, since one can be read only once.
    stream: () => Readable.from(Array<Buffer>(megabytes).fill(block)),
  };
}
