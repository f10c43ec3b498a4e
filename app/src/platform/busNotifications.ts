import { type BusObject, type SessionBus, connectToSessionBus } from './dbus.ts';
import type { NotificationOptions } from './types.ts';

const SERVER: BusObject = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};
const NAME = 'Brindlemark';
/** The agreed name of what a click on the notification itself does. */
const CLICK = 'default';

let icon = '';
let connecting: Promise<SessionBus> | null = null;
const clickListeners = new Map<number, () => void>();

export function setNotificationIcon(file: string): void {
  icon = file;
}

/** Shows the notification under the application's own name. False where the desktop has no server for them. */
export async function showOverBus({ title, body, onClick }: NotificationOptions): Promise<boolean> {
  const server = await findServer();
  if (!server) return false;
  const text = server.capabilities.includes('body-markup') ? escapeMarkup(body) : body;
  // Some desktops draw a button for the click.
  const actions = onClick ? [CLICK, NAME] : [];
  const values = [NAME, 0, icon, title, text, actions, [], -1];
  const [id] = await server.bus.call(SERVER, 'Notify', 'susssasa{sv}i', values);
  if (onClick) clickListeners.set(id, onClick);
  return true;
}

async function findServer(): Promise<{ bus: SessionBus; capabilities: string[] } | null> {
  try {
    const bus = await getBus();
    const [capabilities] = await bus.call(SERVER, 'GetCapabilities');
    return { bus, capabilities };
  } catch {
    return null;
  }
}

async function getBus(): Promise<SessionBus> {
  if (connecting && (await connecting.catch(() => null))?.isClosed === false) return connecting;
  connecting = connectToSessionBus();
  const bus = await connecting;
  await bus.listen(SERVER, (member, [id]) => {
    // The click itself comes after it.
    if (member === 'ActivationToken') return;
    if (member === 'ActionInvoked') clickListeners.get(id)?.();
    clickListeners.delete(id);
  });
  return bus;
}

/** Some desktops know characters only by these names, and show a number as it stands. */
function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
