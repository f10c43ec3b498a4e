import { welcomeWindow } from './src/main/windows/welcomeWindow.ts';
import { beginLaunch } from './src/platform/launch.ts';

const launch = beginLaunch(welcomeWindow);
// The rest of the program, which loads while the browser starts. It is not a part of this file: the name is the built one's.
if (launch) void import('./program.js').then(({ runProgram }) => runProgram(launch));
