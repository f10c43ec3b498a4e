import { spawn } from 'node:child_process';
import { build } from './build.mjs';
import { requireBrowser, useDisplay } from './system.ts';

requireBrowser();
const displayEnvironment = await useDisplay();
await build();

const application = spawn(process.execPath, ['--enable-source-maps', 'dist/main.cjs', ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: { ...process.env, ...displayEnvironment },
});
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill(signal));
application.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
