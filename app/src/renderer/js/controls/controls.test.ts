/*
 * Drives the controls as a user does, by pointer and keyboard, and checks what they answer and how
 * the page then looks. A test hands `openControls` its markup and a script that binds the
 * controls; their callbacks `note` what they get, and `takeSeen` fetches it for comparison. Notes
 * pile up in one list on the window, so the order of presses is the order of the expected texts.
 * The controls' code runs in the page and the assertions in Node, so only plain values pass
 * between them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agencyState, importIntoPage, openShell } from '../../../../../tests/support/page.ts';
import { getAgencies } from '../../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../../main/common/translations.ts';

/**
 * The scripts call functions of these modules by their bare names, so a module has to be listed
 * here before a test can use what it exports.
 */
const MODULES = [
  'agencyLists.ts', 'choice.ts', 'dialogs.ts', 'exportMenus.ts', 'filters.ts', 'pager.ts', 'picture.ts', 'searchField.ts', 'table.ts',
  'tips.ts',
];

/** The shell with these controls on its page. What the script binds can call `note`; `takeSeen` answers what was noted. */
async function openControls(markup: string, script: string) {
  const { page } = await openShell({
    answers: {
      // Only a name with `/dashboard/` gets the markup and all others an empty text, so an id in
      // it stands once in the document.
      loadPage: (name: string) => (name.includes('/dashboard/') ? markup : ''),
      // The texts are those of the real English locale file. Tests look for them, such as `Goals`
      // for `nav.goals`, and fail when the wording changes.
      getAppState: () => ({
        productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(),
        runtimeState: { adobe: agencyState(), getty: agencyState() },
      }),
    },
  });
  // The modules come first, because the script calls their functions as soon as it runs.
  await importIntoPage(page, import.meta.url, ...MODULES);
  // `note` turns each value into text and joins them with spaces: a missing day becomes `custom
  // null`. What a test calls later, such as `ask` or `show`, the script has to put on `window`.
  await page.evaluate(`
    window.seen = [];
    const note = (...values) => seen.push(values.map(String).join(' '));
    const $ = id => document.getElementById(id);
    ${script}`);
  // `splice(0)` empties the list as it answers, so each call gives only what was noted since the
  // one before.
  return { page, takeSeen: () => page.evaluate(() => (window as any).seen.splice(0)) };
}

test('a row of buttons is one stop for the keyboard, and its arrow keys choose', async () => {
  // `getChoice` is noted beside the value to show that the row is already up to date when the
  // callback runs.
  const { page, takeSeen } = await openControls(`
    <div class="tabs" id="tabs" role="tablist">
      <button role="tab" value="a" class="active">A</button><button role="tab" value="b" disabled>B</button>
      <button role="tab" value="c">C</button><button role="tab" value="d" hidden>D</button>
    </div><button>next</button>`, `bindChoice($('tabs'), value => note(value, getChoice($('tabs'))));`);
  await page.getByRole('tab', { name: 'A' }).focus();
  // From A the first arrow skips the disabled B and reaches C, the second skips the hidden D and
  // comes round to A. End gives C, Home gives A. Enter presses A, which is chosen already, so five
  // keys make four notes.
  for (const key of ['ArrowRight', 'ArrowRight', 'End', 'Home', 'Enter']) await page.keyboard.press(key);
  assert.deepEqual(await takeSeen(), ['c c', 'a a', 'c c', 'a a']);
  // Only the chosen button has a `tabIndex` of 0, so one Tab leaves the whole row.
  await page.keyboard.press('Tab');
  assert.equal(await page.evaluate(() => document.activeElement!.textContent), 'next');
  await page.getByRole('tab', { name: 'C' }).click();
  assert.deepEqual(await page.getByRole('tab', { selected: true }).allInnerTexts(), ['C']);
});

test('a menu is walked through by keyboard, and Escape closes it without its dialog', async () => {
  const { page, takeSeen } = await openControls(`
    <dialog class="dialog" id="dialog"><p class="dialog-body">text</p><div class="menu-anchor">
      <button type="button">Export</button>
      <div class="menu" hidden><button type="button">CSV</button><button type="button">PDF</button></div>
    </div></dialog>`, `
    document.querySelector('.menu').addEventListener('click', event => note(event.target.textContent));
    $('dialog').showModal();`);
  const opener = page.getByRole('button', { name: 'Export' });
  const readState = async () => [await opener.getAttribute('aria-expanded'), await page.locator('.menu').isVisible()];
  // The markup has no `aria-expanded`: that it reads `false` shows that the menu was bound to its
  // button.
  assert.deepEqual(await readState(), ['false', false]);
  await opener.click();
  assert.deepEqual(await readState(), ['true', true]);
  // This press is beside the menu but within the dialog, so it may close only the menu.
  await page.getByText('text').click();
  assert.deepEqual(await readState(), ['false', false]);

  await opener.focus();
  // The first ArrowDown opens the menu at CSV, the second goes on to PDF, and Enter chooses it.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  assert.deepEqual([await takeSeen(), await readState()], [['PDF'], ['false', false]]);
  // The choice has put the keyboard back on the button, so Enter opens the menu again without a
  // new `focus()`.
  for (const key of ['Enter', 'Escape']) await page.keyboard.press(key);
  assert.deepEqual(await readState(), ['false', false]);
  // This also tells that the dialog is still open, since a button in a closed one can't hold the
  // focus. The next Escape is the dialog's own.
  assert.ok(await opener.evaluate(button => button === document.activeElement), 'the keyboard is back on the button');
  await page.keyboard.press('Escape');
  await page.locator('#dialog').waitFor({ state: 'hidden' });
});

test('one export runs at a time, and a failed one leaves the menu usable', async () => {
  // The export stays unfinished until the test calls `fail`, which gives it time to look at the
  // menu meanwhile.
  const { page, takeSeen } = await openControls(`
    <div class="menu-anchor"><button type="button">Export</button>
      <div class="menu" id="menu" hidden><button type="button" value="csv">CSV</button></div></div>`, `
    bindExports($('menu'), format => {
      note(format);
      return new Promise((resolve, reject) => { window.fail = () => reject(new Error('disk full')); });
    }, error => note(error.message));`);
  await page.getByRole('button', { name: 'Export' }).click();
  await page.getByRole('button', { name: 'CSV' }).press('Enter');
  // The keyboard is back on the menu's button.
  await page.keyboard.press('Enter');
  assert.ok(await page.getByRole('button', { name: 'CSV' }).isDisabled());
  await page.evaluate(() => (window as any).fail());
  // No wait is needed before this: `click` itself waits until the button is enabled again, which
  // happens after the failure was noted.
  await page.getByRole('button', { name: 'CSV' }).click();
  assert.deepEqual(await takeSeen(), ['csv', 'disk full', 'csv']);
});

test('a dialog closes by a press beside it, not by a text marked up to there or a double click that opens it', async () => {
  const { page } = await openControls(`
    <button id="open">Open</button>
    <dialog class="dialog" id="dialog"><input autofocus><button data-close>Cancel</button></dialog>`,
  `$('open').addEventListener('click', () => $('dialog').showModal());`);
  const dialog = page.locator('#dialog');
  // The first click opens the dialog, so the second press lands beside it. `ignoreStray` drops
  // that press, because its place differs from that of the first; otherwise the dialog would close
  // at once or its field lose the focus.
  const open = () => page.locator('#open').dblclick();
  await open();
  assert.ok(await dialog.getByRole('textbox').evaluate(field => field === document.activeElement));
  await dialog.getByRole('textbox').hover();
  // Pressed in the field and released in the corner, the mouse yields a click whose target is the
  // dialog and whose point is beside it. Only the remembered place of the press keeps the dialog
  // open.
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  assert.ok(await dialog.isVisible());
  await page.mouse.click(5, 5);
  assert.ok(await dialog.isHidden());
  await open();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  assert.ok(await dialog.isHidden());
});

test('a question is answered by its button alone', async () => {
  // `void` makes `ask` return nothing. If it returned the promise, `evaluate` would wait for an
  // answer that the test gives only afterwards.
  const { page, takeSeen } = await openControls('', `
    window.ask = () => void askToConfirm('Delete it?', 'Delete').then(answer => note(answer));`);
  // Enter answers no because Cancel has the `autofocus`. Escape leaves the new dialog's
  // `returnValue` without the `yes` that only the other button sets.
  for (const [answer, act] of [
    [true, () => page.getByRole('button', { name: 'Delete' }).click()],
    [false, () => page.keyboard.press('Enter')],
    [false, () => page.keyboard.press('Escape')],
  ] as const) {
    await page.evaluate(() => (window as any).ask());
    await act();
    // The dialog is removed in the same step that resolves the answer, so once it is gone the note
    // can be fetched.
    await page.locator('[role="alertdialog"]').waitFor({ state: 'detached' });
    assert.deepEqual(await takeSeen(), [String(answer)]);
  }
});

test('filters tell of complete choices, not of a year that is being typed', async () => {
  const { page, takeSeen } = await openControls(`
    <div class="filters" id="bar"><div class="filter-group">
      <label class="filter">Period<select id="period"><option value="all">All time</option><option value="custom">Custom</option></select></label>
      <span class="filter" id="days"><span class="filter-dates"><input type="date" id="from"></span></span>
      <label class="filter">Agency<select id="agency" data-agencies><option value="all">All agencies</option></select></label>
    </div><input type="search" id="search"></div>`,
  `bindFilters($('bar'), () => note($('period').value, readDay($('from'))));`);
  assert.ok(await page.locator('#days').isHidden());
  await page.selectOption('#period', 'custom');
  await page.locator('#from').focus();
  // Month, day and year are typed in one go. While the year grows, it gives days such as
  // 0202-06-01, which are impossible and not told; only 2025 makes a note.
  await page.keyboard.type('06012025');
  assert.deepEqual(await takeSeen(), ['custom null', 'custom 2025-06-01']);
  await page.locator('#from').focus();
  await page.keyboard.type('06011889');
  // Filling the search field takes the focus from the date, and only then is the day of 1889
  // judged and told as null. The Tab after it makes the search field report a change, which
  // `bindFilters` ignores, so one note remains.
  await page.fill('#search', 'fog');
  await page.keyboard.press('Tab');
  assert.deepEqual(await takeSeen(), ['custom null']);
  assert.equal(await page.locator('#from').getAttribute('aria-invalid'), 'true');
  assert.ok(await page.getByText('Choose a day from 1990 on').isVisible());

  const readColour = () => page.locator('#agency').evaluate(list => getComputedStyle(list).color);
  // The elements of the array are evaluated in order, so `plain` is the colour from before the
  // choice.
  const [plain] = [await readColour(), await page.selectOption('#agency', 'getty')];
  assert.notEqual(await readColour(), plain, 'a list that leaves something out stands out');
});

test('lists offer the agencies that can be read, and keep the choice when a page offers its own', async () => {
  // The script can choose `getty` only because the list has been filled by the time it runs.
  const { page } = await openControls(
    '<select id="list" data-agencies><option value="all">All agencies</option></select>',
    `$('list').value = 'getty'; window.offer = list => offerAgencies($('list'), list);`);
  // The chosen value comes first, then the texts of the options that can be chosen; disabled ones
  // are left out.
  const readList = () => page.locator('#list').evaluate((list: HTMLSelectElement) =>
    [list.value, ...[...list.options].filter(option => !option.disabled).map(option => option.text)]);
  assert.deepEqual(await readList(), ['getty', 'All agencies', 'Adobe Stock', 'Getty / iStock']);
  // Pond5 has no runtime state in `openControls`, so it can't be chosen although the page offers
  // it. The names are now those the page gave.
  await page.evaluate(() => (window as any).offer([{ id: 'getty', name: 'Getty' }, { id: 'pond5', name: 'Pond5' }]));
  assert.deepEqual(await readList(), ['getty', 'All agencies', 'Getty']);
  // Getty is no longer offered, so the list falls back to `all` instead of standing without a
  // choice.
  await page.evaluate(() => (window as any).offer([{ id: 'adobe', name: 'Adobe' }]));
  assert.deepEqual(await readList(), ['all', 'All agencies', 'Adobe']);
});

test('a search field searches once for each text', async () => {
  const { page, takeSeen } = await openControls('<input type="search" id="slow"><input type="search" id="quick">', `
    bindSearch($('slow'), () => note('slow', getSearch($('slow'))));
    bindSearch($('quick'), () => note('quick', getSearch($('quick'))), { typingPauseMs: 50 });`);
  await page.locator('#slow').pressSequentially(' fog ');
  // Without `typingPauseMs` typing alone starts no search; Enter does, and the spaces around the
  // word are cut off.
  assert.deepEqual(await takeSeen(), []);
  await page.keyboard.press('Enter');
  // At once: on a busy computer keys can come further apart than the pause.
  await page.locator('#quick').evaluate(field => {
    for (const text of ['s', 'se', 'sea']) {
      (field as HTMLInputElement).value = text;
      field.dispatchEvent(new Event('input'));
    }
  });
  await page.locator('#quick').focus();
  // The note of the slow field has not been fetched yet, so the quick one's is the second. The Tab
  // after it must not search for `sea` again.
  await page.waitForFunction(() => (window as any).seen.length > 1);
  await page.keyboard.press('Tab');
  assert.deepEqual(await takeSeen(), ['slow fog', 'quick sea']);

  await page.fill('#slow', '');
  await page.keyboard.press('Tab');
  assert.deepEqual(await takeSeen(), ['slow '], 'leaving the emptied field searches for everything again');
});

test('a pager goes on from the last press and stays within the pages', async () => {
  const { page, takeSeen } = await openControls(`
    <nav class="pagination" id="pager"><button name="previous">‹</button><output></output><input type="number"><button name="next">›</button></nav>`, `
    bindPager($('pager'), page => note(page));
    window.show = page => showPager($('pager'), { page, pages: 4, label: 'Page ' + page });
    show(1);`);
  const next = page.getByRole('button', { name: '›' });
  assert.ok(await page.getByRole('button', { name: '‹' }).isDisabled());
  // Nothing is redrawn between the two presses, so the second must count from page 2, just asked
  // for, and not from page 1, still shown.
  await next.click();
  await next.click();
  await page.evaluate(() => (window as any).show(3));
  // There are four pages, so 99 becomes 4.
  await page.fill('#pager input', '99');
  await page.keyboard.press('Enter');
  await page.evaluate(() => (window as any).show(4));
  assert.deepEqual([await takeSeen(), await next.isDisabled()], [['2', '3', '4'], true]);
});

test('a table is sorted by its headings, which keep the keyboard, and its rows open', async () => {
  const { page, takeSeen } = await openControls('<div class="data-table-frame" id="frame"></div>', `
    window.draw = sorting => drawTable($('frame'), {
      columns: [
        { name: 'word', heading: 'Word', createContent: row => row[0] },
        { name: 'sold', heading: 'Sold', isNumber: true, createContent: row => String(row[1]) },
      ],
      rows: [['fog', 2], ['<b>sea</b>', 1]],
      sorting,
      onSort: sorting => { note(sorting.column, sorting.direction); draw(sorting); },
      onOpen: row => note(row[0]),
    });
    draw({ column: 'word', direction: 'asc' });`);
  await page.getByRole('button', { name: 'Sold' }).focus();
  // A column of numbers starts with the highest, one of words with the first letter. Each Enter
  // draws the table anew, and the next key works only if the focus has stayed on the same heading.
  for (const key of ['Enter', 'Enter', 'Shift+Tab', 'Enter']) await page.keyboard.press(key);
  assert.deepEqual(await takeSeen(), ['sold desc', 'sold asc', 'word asc']);
  assert.deepEqual(await page.locator('th[aria-sort="ascending"]').allTextContents(), ['Word↑']);
  // This point is in the corner of the cell, not in the middle where a click goes by default.
  await page.getByRole('columnheader', { name: 'Sold' }).click({ position: { x: 2, y: 2 } });
  assert.deepEqual(await takeSeen(), ['sold desc'], 'all of a heading sorts');
  // The row is found by its tags as text, so a cell's string is not read as markup.
  await page.getByRole('row', { name: '<b>sea</b> 1' }).press('Enter');
  await page.getByRole('rowheader', { name: 'fog' }).click();
  assert.deepEqual(await takeSeen(), ['<b>sea</b>', 'fog']);
});

test('a long table gets its further rows as one scrolls', async () => {
  const { page } = await openControls('<div class="data-table-frame" id="frame"></div>', `
    $('frame').style.height = '300px';
    const rows = Array.from({ length: 450 }, (_, index) => String(index));
    drawTable($('frame'), { columns: [{ name: 'row', heading: 'Row', createContent: row => row }], rows });`);
  assert.equal(await page.locator('tbody tr').count(), 200);
  // Each of these is the last row of its batch: reaching 199 brings the rows up to 399, and
  // reaching that brings the remaining 50. Scrolling to a row waits until it exists.
  for (const last of ['199', '399', '449']) {
    await page.getByRole('rowheader', { name: last, exact: true }).scrollIntoViewIfNeeded();
  }
  assert.equal(await page.locator('tbody tr').count(), 450);
});

test('what has an explanation shows it to the pointer and to the keyboard', async () => {
  const { page } = await openControls(`
    <p><span class="help" tabindex="0" role="img" data-i18n-tip="nav.goals">?</span></p>
    <div id="room"></div><button type="button" id="bar">Nov</button><b id="files" tabindex="0" data-tip="At all agencies">3</b>`, `
    $('room').style.height = '3000px';
    explain($('bar'), () => ({ title: 'November', lines: [{ label: 'Earnings', value: 'US$12' }] }));
    installTips();`);
  const tips = page.getByRole('tooltip');
  await page.getByRole('img', { name: 'Goals' }).hover();
  assert.deepEqual(await tips.first().allInnerTexts(), ['Goals']);
  await page.mouse.move(0, 0);
  assert.equal(await tips.count(), 0);
  await page.keyboard.press('Tab');
  // The tall `room` puts this button far below, so focusing it scrolls the page, and its tip has
  // to outlast that. The tip of the question mark has to be gone, as the list holds just one.
  await page.getByRole('button', { name: 'Nov' }).focus();
  assert.deepEqual(await tips.allInnerTexts(), ['November\nEarnings\nUS$12']);
  // The same explanation as one line for screen readers: the title, then each label with its
  // value, divided by semicolons.
  assert.equal(await page.locator('#bar').getAttribute('aria-description'), 'November; Earnings US$12');
  await page.keyboard.press('Tab');
  assert.equal(await page.locator('#files').getAttribute('aria-description'), 'At all agencies');
  await page.keyboard.press('Escape');
  assert.equal(await tips.count(), 0);
});

test('a picture that an agency refuses leaves a text', async () => {
  const { page } = await openControls('<div id="box"></div>', `
    $('box').append(createPicture('data:image/png;base64,broken', 'No preview'), createPicture(null, 'None'));`);
  // The browser reports the broken picture only after trying to load it, so its text has to be
  // waited for.
  await page.getByText('No preview').waitFor();
  assert.deepEqual(await page.locator('#box .picture-missing').allInnerTexts(), ['No preview', 'None']);
});
