// Builds the application into a folder that runs without its sources.
import { createHash } from 'node:crypto';
import { cpSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build as bundle } from 'esbuild';

const root = fileURLToPath(new URL('..', import.meta.url));
const app = join(root, 'app');
const pages = join(app, 'src', 'renderer');

/** Page scripts: one classic script per window, because pages opened from files may not load modules. */
const PAGE_SCRIPTS = ['appearance', 'shell', 'startup', 'widget', 'updates'];

export async function build({ outputFolder = join(root, 'dist'), packaged = false } = {}) {
  // Built aside and put in place at the end: a failed build leaves the last one usable.
  const newFolder = `${outputFolder}.new-${process.pid}`;
  try {
    await buildInto(newFolder, packaged);
    rmSync(outputFolder, { recursive: true, force: true });
    renameSync(newFolder, outputFolder);
  } finally {
    rmSync(newFolder, { recursive: true, force: true });
  }
}

async function buildInto(folder, packaged) {
  const shared = {
    bundle: true,
    minify: packaged,
    sourcemap: packaged ? false : 'linked',
    logLevel: 'warning',
    define: { BRINDLEMARK_PACKAGED: String(packaged) },
  };
  const program = { ...shared, outdir: folder, platform: 'node', format: 'esm', target: 'node22', packages: 'external' };
  await Promise.all([
    // A file by itself, of the kind that Node.js loads fastest: it starts the browser, and the rest loads meanwhile.
    bundle({
      ...program,
      entryPoints: [join(app, 'main.ts')],
      outExtension: { '.js': '.cjs' },
      format: 'cjs',
      external: ['./program.js'],
      define: { ...shared.define, 'import.meta.dirname': '__dirname' },
    }),
    bundle({ ...program, entryPoints: [join(app, 'program.ts')], splitting: true, chunkNames: '[name]-[hash]' }),
    // The reading thread's script by itself: if it shared pieces with the program, that would read more files at its start.
    bundle({ ...program, entryPoints: { readingThread: join(app, 'src', 'main', 'figures', 'thread', 'thread.ts') } }),
    bundle({ ...program, entryPoints: { catchingThread: join(app, 'src', 'platform', 'catchingThread.ts') } }),
    bundle({ ...program, entryPoints: { keywordThemeWorker: join(app, 'src', 'main', 'keywordThemes', 'worker.ts') } }),
    bundle({
      ...shared,
      sourcemap: false,
      entryPoints: [join(app, 'bridge.ts'), join(app, 'updateBridge.ts')],
      outdir: folder,
      format: 'iife',
      target: 'chrome120',
    }),
    bundle({
      ...shared,
      entryPoints: PAGE_SCRIPTS.map(name => join(pages, 'js', `${name}.ts`)),
      outdir: join(folder, 'renderer', 'js'),
      format: 'iife',
      target: 'chrome120',
      // Exported pictures bring the font with them, and a page that was opened from a file may not read files.
      loader: { '.woff2': 'dataurl' },
    }),
  ]);
  cpSync(pages, join(folder, 'renderer'), { recursive: true, filter: path => !/\.(ts|map)$/.test(path) });
  embedLogo(join(folder, 'renderer'));
  copyFont(join(folder, 'renderer', 'fonts'));
  embedWelcomeFiles(join(folder, 'renderer'));
  cpSync(join(root, 'build'), join(folder, 'build'), { recursive: true });
  cpSync(join(app, 'src', 'main', 'keywordThemes', 'models'), join(folder, 'models'), { recursive: true });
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

/** The welcome window's page is one file: the window would wait for each of the others while the browser is busy starting. */
function embedWelcomeFiles(folder) {
  const page = join(folder, 'startup.html');
  const hashes = { script: [], style: [] };
  const embed = (tag, text) => {
    hashes[tag].push(`'sha256-${createHash('sha256').update(text).digest('base64')}'`);
    return `<${tag}>${text}</${tag}>`;
  };
  const readStyles = path => readFileSync(join(folder, path), 'utf8')
    .replace(/url\('\.\.\/([^']+\.woff2)'\)/g, (_, font) => `url(data:font/woff2;base64,${readFileSync(join(folder, font), 'base64')})`);
  const html = readFileSync(page, 'utf8')
    .replace(/<script src="([^"]+)"><\/script>/g, (_, path) => embed('script', readFileSync(join(folder, path), 'utf8')))
    .replace(/<link rel="stylesheet" href="([^"]+)">/g, (_, path) => embed('style', readStyles(path)))
    .replace(/(?<=<img [^>]*src=")[^"]+/, path => `data:image/png;base64,${readFileSync(join(folder, path), 'base64')}`)
    .replace("script-src 'self'", () => `script-src ${hashes.script.join(' ')}`)
    .replace("style-src 'self'", () => `font-src data:; style-src ${hashes.style.join(' ')}`);
  writeFileSync(page, html);
}

/** The part with the Latin letters, which the interface's languages need. Its licence goes with it. */
function copyFont(folder) {
  const font = join(root, 'node_modules', '@fontsource-variable', 'inter');
  cpSync(join(font, 'files', 'inter-latin-wght-normal.woff2'), join(folder, 'inter.woff2'));
  cpSync(join(font, 'LICENSE'), join(folder, 'inter-license.txt'));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build();
