import type { AgencyId } from '../../../../shared/agencies.ts';

type Control = HTMLInputElement | HTMLButtonElement;

interface LeftControl {
  agencyId: AgencyId;
  name: string;
  selection: [start: number, end: number] | null;
}

/** Where the user was when a redraw took the control away. A busy row has none to return to until it is free again. */
let left: LeftControl | null = null;

export function findAgencyRow(agencyId: AgencyId): HTMLElement | null {
  return document.querySelector<HTMLElement>(`.agency-row[data-agency="${agencyId}"]`);
}

export function replaceRow(shown: HTMLElement, row: HTMLElement): void {
  const control = document.activeElement;
  if (shown.contains(control)) left = describeControl(shown.dataset.agency as AgencyId, control as Control);
  shown.replaceWith(row);
}

/** Puts the keyboard back where it was, or on the row's next step where that control has done its work. */
export function restoreFocus(): void {
  if (!left) return;
  if (document.activeElement !== document.body) {
    left = null;
    return;
  }
  const row = findAgencyRow(left.agencyId);
  const control = [`[name="${left.name}"]`, '[name="update"]', '[name="login"]:not([aria-busy=true])']
    .map(selector => row?.querySelector<Control>(`${selector}:enabled:not([tabindex="-1"])`))
    .find(Boolean);
  if (!control) return;
  control.focus({ preventScroll: true });
  if (left.selection && control instanceof HTMLInputElement) control.setSelectionRange(...left.selection);
  left = null;
}

function describeControl(agencyId: AgencyId, control: Control): LeftControl {
  const selection = control instanceof HTMLInputElement
    ? [control.selectionStart ?? 0, control.selectionEnd ?? 0] satisfies [number, number]
    : null;
  return { agencyId, name: control.name, selection };
}
