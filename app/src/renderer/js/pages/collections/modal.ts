/*
 * Runs the dialog that creates or changes a collection, in two steps: choosing files in the
 * picker, then filling in a form with costs and a running total. Whether a collection is being
 * edited decides the labels, the values filled in and which request the save sends. The chosen
 * files stay with the picker and are fetched from it for the summary and for the save. The
 * listeners have to be bound once before the dialog is first opened.
 */
import {
  type CollectionDetail, type CollectionEffort, type CollectionInput, type CollectionProject, EFFORT_FIELDS,
  PROJECT_TYPES,
} from '../../../../shared/collections.ts';
import { saveDialog } from '../../controls/dialogs.ts';
import { createTextFact } from '../../controls/facts.ts';
import { findElement } from '../../elements.ts';
import { onTranslation } from '../../shell/translations.ts';
import { bindPicker, getSelectedAssets, openPicker, updateSelectionSummary } from './picker.ts';
import { money, number, tr } from './texts.ts';

/**
 * The collection being changed, or null for a new one. It is replaced only while no save is
 * running.
 */
let editing: CollectionDetail | null = null;

/** Calls back with the collection that was saved. */
export function bindModal(onSaved: (collection: CollectionProject) => void): void {
  bindPicker();
  const form = getForm();
  findElement('collection-review').addEventListener('click', reviewSelection);
  findElement('collection-back').addEventListener('click', () => showStep('picker'));
  // Input events bubble up from the fields, so one listener on the form keeps the total current.
  form.addEventListener('input', updateInvestment);
  form.addEventListener('submit', event => {
    // Without this the browser would send the form itself and leave the page.
    event.preventDefault();
    void save(onSaved);
  });
  onTranslation(() => {
    // A closed dialog can wait, because openModal writes these texts when it sets the dialog up.
    if (!findElement<HTMLDialogElement>('collection-modal').open) return;
    nameStep();
    updateSelectionSummary();
    if (!form.hidden) summarize();
  });
}

/** For a new collection, or to change one. */
export function openModal(collection: CollectionDetail | null = null): void {
  const dialog = findElement<HTMLDialogElement>('collection-modal');
  // While a save runs, which can fail, the dialog keeps what was entered.
  if (!isSaving()) {
    // Has to come first: fillForm and nameStep both read it.
    editing = collection;
    fillForm();
    showStep('picker');
    openPicker(editing?.assets ?? []);
  }
  dialog.showModal();
}

/**
 * The two steps exclude each other. The naming comes last because it tells the step from whether
 * the form is hidden.
 */
function showStep(step: 'picker' | 'form'): void {
  for (const part of ['', '-foot', '-help']) findElement(`collection-picker${part}`).hidden = step === 'form';
  getForm().hidden = step === 'picker';
  nameStep();
}

function nameStep(): void {
  const saving = tr(editing ? 'updateCollection' : 'createCollection');
  const choosing = tr(editing ? 'editCollectionAssets' : 'selectPortfolioAssets');
  findElement('collection-modal-title').textContent = getForm().hidden ? choosing : saving;
  findElement('collection-review').textContent = tr(editing ? 'reviewSave' : 'reviewCreate');
  findElement('collection-save').textContent = saving;
}

function reviewSelection(): void {
  // A message from an earlier attempt to save would otherwise still stand there when the user
  // returns to the form.
  showError('');
  showStep('form');
  summarize();
  getField('name').focus();
}

function summarize(): void {
  const assets = getSelectedAssets();
  // One entry for each file at each agency. Two files, one at agencies A and B and the other at A,
  // make 2 assets, 3 listings and, once the Set has dropped the repeated A, 2 agencies.
  const listings = assets.flatMap(({ agencies }) => agencies.map(({ id }) => id));
  findElement('collection-tiles').replaceChildren(
    createTextFact(tr('uniqueAssets'), number(assets.length)),
    createTextFact(tr('agencyListings'), number(listings.length)),
    createTextFact(tr('agenciesRepresented'), number(new Set(listings).size)));
  updateInvestment();
}

function fillForm(): void {
  // Clears what was entered for another collection. A new one keeps the form's own defaults.
  getForm().reset();
  if (!editing) return;
  const { name, projectType, shootDate, description, targetMarket, costs } = editing;
  getField('name').value = name;
  // A type that is not in the list is shown as custom, and a save then stores it as custom.
  getField('projectType').value = PROJECT_TYPES.find(known => known === projectType) ?? 'custom';
  // The first ten characters of an ISO time are its day.
  getField('shootDate').value = shootDate?.slice(0, 10) ?? '';
  getField('description').value = description;
  getField('targetMarket').value = targetMarket;
  // A cost of zero is left blank, and readEffort turns the blank into zero again, so the value
  // survives the round trip.
  for (const field of EFFORT_FIELDS) getField(field).value = costs[field] === 0 ? '' : String(costs[field]);
}

function updateInvestment(): void {
  const { shootingHours, editingHours, metadataHours, hourlyRate, fieldCosts, modelCosts, otherCosts } = readEffort();
  // The three kinds of hours share one rate: 4, 2 and 1 hours at 30 make 210, and further costs of
  // 50 and 20 bring the total to 280.
  const timeCost = (shootingHours + editingHours + metadataHours) * hourlyRate;
  findElement('collection-total').textContent = money(timeCost + fieldCosts + modelCosts + otherCosts);
}

function readEffort(): CollectionEffort {
  // An empty field has NaN as its number, which becomes 0, and a negative entry such as -5 is
  // raised to 0. The total and the saved input therefore rest on the same values.
  const values = EFFORT_FIELDS.map(field => [field, Math.max(getField(field).valueAsNumber || 0, 0)]);
  return Object.fromEntries(values) as Record<keyof CollectionEffort, number>;
}

function readInput(): CollectionInput {
  const readText = (name: string) => getField(name).value.trim();
  // In the order of the choice, and the first becomes the cover. There is at least one, since the
  // button that leads to the form is disabled while nothing is chosen.
  const assetKeys = getSelectedAssets().map(({ key }) => key);
  return {
    name: readText('name'),
    description: readText('description'),
    projectType: readText('projectType'),
    coverAssetKey: assetKeys[0]!,
    shootDate: readText('shootDate'),
    targetMarket: readText('targetMarket'),
    assetKeys,
    ...readEffort(),
  };
}

async function save(onSaved: (collection: CollectionProject) => void): Promise<void> {
  // Keeps a second submit from sending the same collection twice.
  if (isSaving()) return;
  const input = readInput();
  showError('');
  await saveDialog(findElement('collection-modal'), {
    buttons: [findElement('collection-save'), findElement('collection-back')],
    // An existing collection is updated under its id. Without one the same input creates a new
    // collection.
    save: () => (editing
      ? window.api.updateCollectionProject(editing.id, input)
      : window.api.createCollectionProject(input)),
    onSaved,
    showError: ({ message }) => showError(message),
  });
}

/**
 * The disabled save button is the only sign of a running save. Disabling it for another reason
 * would also stop openModal from setting up the dialog.
 */
function isSaving(): boolean {
  return findElement<HTMLButtonElement>('collection-save').disabled;
}

function showError(message: string): void {
  findElement('collection-error').textContent = message;
}

function getForm(): HTMLFormElement {
  return findElement<HTMLFormElement>('collection-form');
}

/**
 * Finds a control by its name in the form. The cast hides a null, so the names used here and those
 * in EFFORT_FIELDS must exist in the markup.
 */
function getField(name: string): HTMLInputElement {
  return getForm().elements.namedItem(name) as HTMLInputElement;
}
