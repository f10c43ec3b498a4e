import { findElement } from '../elements.ts';
import type { PageName } from '../shell/fragments.ts';
import { t } from '../shell/translations.ts';
import { definePart } from './definePage.ts';

interface DialogDefinition<Details, Query> {
  page: PageName;
  /** The ids of the dialog, of the line that stands in place of its content, and of the content. */
  dialog: string;
  status: string;
  body: string;
  /** The keys of what the line says. */
  loading: string;
  failure: string;
  /** Null when there is nothing (any more) that the question means. */
  load(query: Query): Promise<Details | null>;
  draw(details: Details): void;
}

interface DetailsDialog<Details, Query> {
  /** Whoever opens it has written into its head what is known already. */
  open(query: Query): void;
  /** What the open dialog shows; null while it waits. */
  getDetails(): Details | null;
}

/** A dialog that reads what it shows when it is opened. Of what the user has left meanwhile, nothing is shown. */
export function defineDialog<Details, Query>(
  definition: DialogDefinition<Details, Query>,
): DetailsDialog<Details, Query> {
  let opened: Query | null = null;
  let isBound = false;

  const part = definePart<{ query: Query; details: Details }, Query>({
    name: definition.page,
    area: definition.dialog,
    readQuery: () => opened,
    async load(query) {
      const details = await definition.load(query);
      if (!details) throw new Error(`Nothing is stored of ${JSON.stringify(query)}.`);
      return { query, details };
    },
    draw() {
      const details = getDetails();
      if (!details) return;
      showStatus('');
      definition.draw(details);
    },
    showFailure: () => showStatus(definition.failure),
  });

  function getDetails(): Details | null {
    const answer = part.getData();
    return answer && answer.query === opened ? answer.details : null;
  }

  /** A text in place of the content; without one the content shows. */
  function showStatus(key: string): void {
    findElement(definition.status).textContent = key && t(key);
    findElement(definition.body).hidden = key !== '';
  }

  function open(query: Query): void {
    const dialog = findElement<HTMLDialogElement>(definition.dialog);
    if (!isBound) dialog.addEventListener('close', () => {
      // This event comes late, when the dialog may be open again.
      if (!dialog.open) opened = null;
    });
    isBound = true;
    opened = query;
    showStatus(definition.loading);
    dialog.showModal();
    void part.refresh();
  }

  return { open, getDetails };
}
