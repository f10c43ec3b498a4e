import { createButton, createElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';

/** How near to the window's edge a room is filled, in pixels. */
const REACH = 700;

/** Keeps the place of files that are out of sight. */
export interface Room {
  element: HTMLElement;
  /** Whether its files must be read before they can be made. */
  isUnread(): boolean;
  read(): Promise<void>;
  /** Makes what takes the element's place. */
  create(): HTMLElement;
}

/**
 * Fills rooms when they come near. They are read one after the other, what can be seen first, and what is far again by then
 * not at all: who scrolls through ten years at once reads only where it ends. The returned function leaves the rooms alone.
 */
export function fillRooms(rooms: readonly Room[], scrolled: Element | null): () => void {
  const roomOf = new Map<Element, Room>(rooms.map(room => [room.element, room]));
  const unread = new Set<Room>();
  let isReading = false;

  const observer = new IntersectionObserver(entries => {
    for (const { target, isIntersecting } of entries) {
      const room = roomOf.get(target)!;
      if (!isIntersecting) unread.delete(room);
      else if (room.isUnread()) unread.add(room);
      else fill(room);
    }
    void readAll();
  }, { root: scrolled, rootMargin: `${REACH}px 0px` });

  async function readAll(): Promise<void> {
    if (isReading) return;
    isReading = true;
    while (unread.size > 0) {
      const room = [...unread].sort((one, other) => getDistance(one) - getDistance(other))[0]!;
      room.element.ariaBusy = 'true';
      try {
        await room.read();
        fill(room);
      } catch (error) {
        console.error('[hot-sales] Could not load files:', error);
        showFailure(room);
      }
      room.element.ariaBusy = null;
      unread.delete(room);
    }
    isReading = false;
  }

  function fill(room: Room): void {
    observer.unobserve(room.element);
    const hasFocus = room.element.contains(document.activeElement);
    const files = room.create();
    room.element.replaceWith(files);
    if (hasFocus) files.querySelector<HTMLElement>('[tabindex]')?.focus({ preventScroll: true });
  }

  /** In the room itself. It is tried again when it comes near another time, too. */
  function showFailure(room: Room): void {
    if (room.element.hasChildNodes()) return;
    const button = createButton('button--small', () => {
      unread.add(room);
      void readAll();
    }, t('hotSales.tryAgain'));
    room.element.append(createElement('p', { role: 'status' }, t('hotSales.filesError'), button));
  }

  for (const { element } of rooms) observer.observe(element);
  return () => {
    observer.disconnect();
    unread.clear();
  };
}

/** Pixels to the window's edge, below zero for what can be seen. */
function getDistance({ element }: Room): number {
  const { top, bottom } = element.getBoundingClientRect();
  return Math.max(top - window.innerHeight, -bottom);
}
