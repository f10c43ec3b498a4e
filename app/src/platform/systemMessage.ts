import { startDetached } from './opening.ts';

// The texts are arguments of their own: nothing in them is read as a command.
const MAC_SCRIPT = ['on run argv', 'display alert (item 1 of argv) message (item 2 of argv)', 'end run'];

/**
 * Shows a message with what the system itself has for it, for when there is no browser that could. Whoever started the
 * program from a menu sees no output. The message stays when this program ends.
 */
export async function showSystemMessage(title: string, text: string): Promise<void> {
  for (const [command, ...options] of listCommands(title, text)) {
    // Only the first command that is installed shows the message.
    if (await startDetached(command, options).then(() => true, () => false)) return;
  }
}

function listCommands(title: string, text: string): [command: string, ...options: string[]][] {
  if (process.platform === 'darwin') return [['osascript', ...MAC_SCRIPT.flatMap(line => ['-e', line]), title, text]];
  // Windows always has a browser that can show the message: Edge belongs to the system.
  if (process.platform === 'win32') return [];
  return [
    ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
    ['kdialog', '--title', title, '--error', text],
    ['notify-send', '--', title, text],
    ['xmessage', '-center', `${title}\n\n${text}`],
  ];
}
