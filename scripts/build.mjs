// Builds the application into a folder that runs without its sources.
import { cpSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build as bundle } from 'esbuild';

const root = fileURLToPath(new URL('..', import.meta.url));
const app = join(root, 'app');
const pages = join(app, 'src', 'renderer');

/** Page scripts: one classic script per window, because pages opened from files may not load modules. */
const PAGE_SCRIPTS = ['appearance', 'shell', 'startup', 'widget', 'update'];

export async function build({ outputFolder = join(root, 'dist'), packaged = false } = {}) {
  // Built aside and put in place at the end: a failed build leaves the last one usable.
  const finishedFolder = outputFolder;
  outputFolder = `${finishedFolder}.new-${process.pid}`;
  const shared = {
    bundle: true,
    minify: packaged,
    sourcemap: packaged ? false : 'linked',
    logLevel: 'warning',
    define: { BRINDLEMARK_PACKAGED: String(packaged) },
  };
  await Promise.all([
    bundle({
      ...shared,
      entryPoints: existing([join(app, 'main.ts')]),
      outdir: outputFolder,
      platform: 'node',
      format: 'esm',
      target: 'node20',
      packages: 'external',
      splitting: true,
      chunkNames: '[name]-[hash]',
    }),
    bundle({
      ...shared,
      sourcemap: false,
      entryPoints: existing([join(app, 'bridge.ts'), join(app, 'updateBridge.ts')]),
      outdir: outputFolder,
      format: 'iife',
      target: 'chrome120',
    }),
    bundle({
      ...shared,
      entryPoints: existing(PAGE_SCRIPTS.map(name => join(pages, 'js', `${name}.ts`))),
      outdir: join(outputFolder, 'renderer', 'js'),
      format: 'iife',
      target: 'chrome120',
    }),
  ]);
  cpSync(pages, join(outputFolder, 'renderer'), { recursive: true, filter: path => !/\.(ts|map)$/.test(path) });
  embedLogo(join(outputFolder, 'renderer'));
  if (existsSync(join(root, 'build'))) cpSync(join(root, 'build'), join(outputFolder, 'build'), { recursive: true });
  rmSync(finishedFolder, { recursive: true, force: true });
  renameSync(outputFolder, finishedFolder);
}

/** Chart exports draw the sidebar's logo on a canvas, which a picture from a file would make unreadable. */
function embedLogo(folder) {
  const shellPage = join(folder, 'index.html');
  const html = readFileSync(shellPage, 'utf8').replace(
    /(?<=id="sidebar-brand-icon" src=")[^"]+/,
    path => `data:image/png;base64,${readFileSync(join(folder, path), 'base64')}`,
  );
  writeFileSync(shellPage, html);
}

function existing(files) {
  return files.filter(file => existsSync(file));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build();
