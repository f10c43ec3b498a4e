import { explain } from '../../controls/tips.ts';
import { createElement } from '../../elements.ts';
import { openSection } from '../openSection.ts';
import { tr } from './texts.ts';

type HelpSection = 'portfolio-health' | 'diversification' | 'renewal' | 'decay';

/** A title with a question mark at its last word. */
export function writeWithHelp(getTitle: () => string, textKey: string, section: HelpSection): (Node | string)[] {
  const title = getTitle();
  const lastWord = title.lastIndexOf(' ') + 1;
  return [title.slice(0, lastWord), createElement('span', { className: 'has-help' },
    title.slice(lastWord), ' ', createHelpButton(getTitle, textKey, section))];
}

/** It says in short what the title means, and leads to the rest. */
export function createHelpButton(getTitle: () => string, textKey: string, section: HelpSection): HTMLElement {
  const button = createElement('button', {
    type: 'button', className: 'help', ariaLabel: tr('explainScore', { score: getTitle() }),
  }, '?');
  explain(button, () => ({ title: getTitle(), lines: [tr(textKey)] }));
  button.addEventListener('click', () => openAnalysisHelp(section));
  return button;
}

export function openAnalysisHelp(name: HelpSection): void {
  openSection('help-support', `help-model-${name}`, 'center');
}
