import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { findBrowser } from '../../app/src/platform/browserPath.ts';

/** For windows that nobody looks at. Their pages are laid out as ever, but not painted, and fewer processes show them. */
export const UNSEEN = [
  // Tests click as with a mouse. The browser takes only one list of such settings.
  '--blink-settings=acceleratedCompositingEnabled=false'
    + ',primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
  // What it does by itself on a computer with little memory.
  '--renderer-process-limit=1', '--enable-features=NetworkServiceInProcess2',
];

/** The windows that this process opens from now on are there for their pages only. */
export function useUnseenBrowser(): void {
  if (process.platform === 'win32') return;
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-unseen-browser-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const program = join(folder, 'browser');
  writeFileSync(program, `#!/bin/sh\nexec '${findBrowser()}' ${UNSEEN.join(' ')} "$@"\n`, { mode: 0o755 });
  process.env.BRINDLEMARK_BROWSER = program;
}
