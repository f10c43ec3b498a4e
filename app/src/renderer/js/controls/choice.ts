import { setDisabled } from '../elements.ts';
import { moveFocus } from './rovingKeys.ts';

/**
 * A row of buttons with values of which one is chosen: segments, tabs, measures. The Tab key reaches the chosen one, the
 * arrow keys choose its neighbours.
 */
export function bindChoice<Value extends string>(row: HTMLElement, onChoose: (value: Value) => void): void {
  row.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>('button[value]');
    if (!button || isChosen(button)) return;
    setChoice(row, button.value);
    onChoose(button.value as Value);
  });
  row.addEventListener('keydown', event => {
    if ((event.target as Element).matches('button[value]')) moveFocus(event, findButtons(row))?.click();
  });
  setChoice(row, getChoice(row));
}

export function getChoice<Value extends string>(row: HTMLElement): Value {
  return findButtons(row).find(isChosen)?.value as Value;
}

/** Shows a value as chosen and tells nobody. A page that draws the buttons anew calls it after that. */
export function setChoice(row: HTMLElement, value: string): void {
  const buttons = findButtons(row);
  for (const button of buttons) {
    const chosen = button.value === value;
    button.classList.toggle('active', chosen);
    button.setAttribute(getStateName(button), String(chosen));
    button.tabIndex = chosen ? 0 : -1;
  }
  // Without a choice the keyboard still needs a way in.
  if (buttons[0] && !buttons.some(isChosen)) buttons[0].tabIndex = 0;
}

/**
 * For the styles of a chart: values that make no sum, such as averages, can't be stacked. The stacked styles are then
 * disabled, and the first style takes the place of a chosen one.
 */
export function allowStacking(row: HTMLElement, isAllowed: boolean): void {
  const buttons = findButtons(row);
  for (const button of buttons) if (isStacked(button)) setDisabled(button, !isAllowed);
  if (!isAllowed && buttons.some(button => isStacked(button) && isChosen(button))) setChoice(row, buttons[0]!.value);
}

function isStacked({ value }: HTMLButtonElement): boolean {
  return value.startsWith('stacked');
}

function findButtons(row: HTMLElement): HTMLButtonElement[] {
  return [...row.querySelectorAll<HTMLButtonElement>('button[value]')];
}

function isChosen(button: HTMLButtonElement): boolean {
  return button.classList.contains('active') || button.getAttribute(getStateName(button)) === 'true';
}

function getStateName(button: HTMLButtonElement): string {
  return button.getAttribute('role') === 'tab' ? 'aria-selected' : 'aria-pressed';
}
