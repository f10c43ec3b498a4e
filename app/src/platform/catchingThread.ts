// The script of the thread that catches the agencies' windows.
import { once } from 'node:events';
import { type MessagePort, parentPort } from 'node:worker_threads';
import { type CatchOrder, catchOpeningWindow } from './unseenWindows.ts';
import { connectToDisplay } from './x11Connection.ts';

const display = await connectToDisplay(process.env.DISPLAY!);
if (!display) throw new Error('The display cannot be reached.');
parentPort!.on('message', async ({ order, answering }: { order: CatchOrder; answering: MessagePort }) => {
  answering.postMessage(await catchOpeningWindow(display, order, once(answering, 'message')));
  answering.close();
});
parentPort!.postMessage('ready');
