import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { findBrowser } from '../../app/src/platform/browserPath.ts';

/** Pages are laid out as ever, but not painted: a third of the work where no graphics card does it. */
export const UNPAINTED = '--blink-settings=acceleratedCompositingEnabled=false';

/**
 * The windows that this process opens from now on are there for their pages, and nobody looks at them. A process shows all
 * pages of a session where it may, as on a computer with little memory.
 */
export function useUnseenBrowser(): void {
  if (process.platform === 'win32') return;
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-unseen-browser-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const program = join(folder, 'browser');
  writeFileSync(program, `#!/bin/sh\nexec '${findBrowser()}' ${UNPAINTED} --renderer-process-limit=1 "$@"\n`, { mode: 0o755 });
  process.env.BRINDLEMARK_BROWSER = program;
}
