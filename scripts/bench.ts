// Runs the benchmarks: all of them, or those named, for example `npm run bench -- store --scale=0.1`.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { build } from './build.mjs';
import { runProgram } from './runProgram.mjs';
import { requireBrowser, requireVirtualDisplay, startVirtualDisplay } from './system.ts';

const options = process.argv.slice(2).filter(argument => argument.startsWith('--'));
const names = process.argv.slice(2).filter(argument => !argument.startsWith('--'));
const available = readdirSync('bench').filter(file => file.endsWith('.bench.ts')).map(file => file.replace('.bench.ts', ''));

requireBrowser();
await build();
const env = { ...process.env };
if (process.platform === 'linux') {
  requireVirtualDisplay();
  env.DISPLAY = (await startVirtualDisplay()).name;
}
for (const name of names.length > 0 ? names : available) {
  const status = await runProgram(process.execPath, [join('bench', `${name}.bench.ts`), ...options], env);
  if (status !== 0) process.exit(status);
}
process.exit(0);
