import { build } from './build.mjs';
import { runProgram } from './runProgram.mjs';
import { requireBrowser, useDisplay } from './system.ts';

requireBrowser();
const displayEnvironment = await useDisplay();
await build();

const options = ['--enable-source-maps', 'dist/main.cjs', ...process.argv.slice(2)];
process.exit(await runProgram(process.execPath, options, { ...process.env, ...displayEnvironment }));
