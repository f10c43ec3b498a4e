import { moveFocus } from './rovingKeys.ts';

/**
 * Every menu-anchor in the window: its button opens the menu below it, a choice, a click elsewhere or Escape closes it.
 * Pages listen to the menu's buttons and do nothing for the rest.
 */
export function installMenus(): void {
  for (const opener of document.querySelectorAll('.menu-anchor > button')) opener.ariaExpanded = 'false';
  document.addEventListener('click', ({ target, detail }) => {
    const opener = findOpener(target);
    const open = findOpenMenu();
    if (open) closeMenu(open);
    if (!opener || opener === open?.previousElementSibling) return;
    const menu = opener.nextElementSibling as HTMLElement;
    menu.hidden = false;
    opener.ariaExpanded = 'true';
    menu.scrollIntoView({ block: 'nearest' });
    // A click without a pointer came from the keyboard.
    if (detail === 0) findEntries(menu)[0]?.focus();
  });
  document.addEventListener('keydown', event => {
    const open = findOpenMenu();
    const opener = findOpener(event.target);
    if (open && event.key === 'Escape') {
      // Escape closes the menu alone: a dialog around it stays open.
      event.preventDefault();
      closeMenu(open);
    } else if (open && event.key === 'Tab') {
      closeMenu(open);
    } else if (open?.parentElement!.contains(event.target as Node)) {
      moveFocus(event, findEntries(open));
    } else if (opener && event.key === 'ArrowDown') {
      event.preventDefault();
      opener.click();
    }
  });
}

function closeMenu(menu: HTMLElement): void {
  const opener = menu.previousElementSibling as HTMLElement;
  // An entry that its own work has disabled has lost the keyboard already.
  const { activeElement } = document;
  if (activeElement === document.body || menu.contains(activeElement)) opener.focus();
  menu.hidden = true;
  opener.ariaExpanded = 'false';
}

function findOpener(target: EventTarget | null): HTMLElement | null {
  return (target as Element).closest<HTMLElement>('.menu-anchor > button');
}

function findOpenMenu(): HTMLElement | null {
  return document.querySelector<HTMLElement>('.menu-anchor > .menu:not([hidden])');
}

function findEntries(menu: HTMLElement): NodeListOf<HTMLButtonElement> {
  return menu.querySelectorAll('button');
}
