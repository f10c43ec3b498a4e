import { welcomeWindow } from './src/main/windows/welcomeWindow.ts';
import { beginLaunch } from './src/platform/launch.ts';

const launch = beginLaunch(welcomeWindow);
// The rest of the program loads while the browser starts. The build makes a file of its own from `program.ts`: `program.js`.
if (launch) void import('./program.js').then(({ runProgram }) => runProgram(launch));
