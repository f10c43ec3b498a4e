/*
 * Defines habits that set the earnings tables of Shutterstock against each other, or make them
 * hard to read. Months and days come as JSON from separate paths, so a habit can change one and
 * leave the other. Most go through changeRows, which parses a month's table, changes its rows and
 * writes it out again. Adjustments are put into the account as sales with negative amounts. Days
 * are written "2026-02-18" in paths and entries but "2/18/2026" in the rows, and toRowDate has to
 * be used between the two.
 */
import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { toDay, toMoneyText } from '../records/values.ts';
import { json } from '../site.ts';
import { between, type Habit, type HabitDay, rewrite } from './habit.ts';

const MONTHS = '/earnings/months/:month';
const DAYS = '/earnings/days/:day';
/** Columns of a month's table. */
const TOTAL = 2;
/**
 * The columns of products begin here. Before them come the date in column 0, the number of
 * downloads in column 1 and the total.
 */
const SUBSCRIPTIONS = 3;

/** What Shutterstock does with its tables, of which each is counted by itself. */
export const SHUTTERSTOCK_HABITS: Record<string, Habit> = {
  'months ahead of their days': {
    does: 'counts a download more in the table of a month than each of its days shows',
    sites: {
      shutterstock: {
        // A dash marks a day without downloads and has to stay, as it would turn into NaN. A row
        // with "4" shows "5".
        pages: () => ({ [MONTHS]: changeRows(row => (row[1] === '-' ? row : row.with(1, String(Number(row[1]) + 1)))) }),
      },
    },
  },
  'a tab that no month has': {
    does: 'shows for each day a product that the table of its month leaves out, on the first three days',
    sites: {
      shutterstock: {
        on: between(1, 3),
        // The product is added to the day alone, so the month has no column that would explain it.
        pages: () => ({
          [DAYS]: rewrite(text => JSON.stringify([...JSON.parse(text) as object[], { key: 'data', label: 'Data', downloads: 1 }])),
        }),
      },
    },
  },
  'a video among photos': {
    does: 'lists a video on each page of the photos',
    sites: {
      shutterstock: {
        // The pattern is a plain text, so just the first photo of a page becomes a video. Pages
        // without photos stay as they are.
        pages: () => ({
          '/portfolio/published/:kind': rewrite(text => text.replace('"mediaType":"photo"', '"mediaType":"video"')),
        }),
      },
    },
  },
  'a month that lags': {
    does: 'counts a sale less in the table of the month than today has',
    sites: {
      shutterstock: {
        pages: ({ now }) => ({
          [MONTHS]: changeRows(row => {
            // Changes today's row only, and from two downloads up: 3 becomes 2, but 1 stays, so
            // the row never falls to 0. A dash reads as NaN, which is not above 1, and is kept
            // too.
            return row[0] === toRowDate(toDay(now)) && Number(row[1]) > 1 ? row.with(1, String(Number(row[1]) - 1)) : row;
          }),
        }),
        hides: (entry, { now }) => entry.startsWith(`sale ${toDay(now)}`),
      },
    },
  },
  'two cents more': {
    does: 'has two cents more in the table of a month than in those of some of its days',
    sites: {
      shutterstock: { pages: () => ({ [MONTHS]: addCents(2, date => Number(date.split('/')[1]) % 3 === 0) }) },
    },
  },
  'empty months': {
    does: 'shows months without earnings on the second day',
    sites: {
      shutterstock: {
        on: between(2, 2),
        // An empty table is a proper answer and no failure, so a reader can't tell from the status
        // that anything is amiss.
        pages: () => ({ [MONTHS]: () => () => json([]) }),
        hides: entry => entry.startsWith('sale'),
        hasTwoUpdates: true,
      },
    },
  },
  'decimal commas': {
    does: 'writes "$1,23" in place of "$1.23" on the second day',
    sites: {
      shutterstock: {
        on: between(2, 2),
        // Replaces the first point of a cell, so "$1.23" becomes "$1,23". Dates have slashes and
        // are not touched.
        pages: () => ({ [MONTHS]: changeRows(row => row.map(cell => cell.replace('.', ','))) }),
        silence: 'all',
        report: /column/,
      },
    },
  },
  'another column': {
    does: 'has another column before those of its products on the third day, so that nobody can tell which they are',
    sites: {
      shutterstock: {
        on: between(3, 3),
        // Everything from the first product on moves one column to the right, while date,
        // downloads and total keep their places.
        pages: () => ({ [MONTHS]: changeRows(row => row.toSpliced(SUBSCRIPTIONS, 0, 'Worldwide')) }),
        silence: 'all',
        report: /column/,
      },
    },
  },
  'the latest adjustments only': {
    does: 'lists only the latest three adjustments from the third day on',
    sites: {
      shutterstock: {
        books: ({ account, startedAt }) => {
          // These four serve as patterns for the adjustments, which take over their files. The
          // sales themselves stay in the list.
          const sales = account.sales.slice(-4);
          // One of them was made on another day.
          const adjustments = sales.map((sale, index) => {
            // The first is dated 5 days before the start, the others 20 days before it, a second
            // apart so that their order is certain. The amounts run from -0.1 to about -0.4.
            return { ...sale, time: startedAt - (index === 0 ? 5 : 20) * DAY_MS - index * 1000, amount: -0.1 * (index + 1) };
          });
          // Sorted again with the latest first, since the adjustments are older than many sales
          // and can't just go at one end.
          account.sales = [...account.sales, ...adjustments].sort((a, b) => b.time - a.time);
        },
        // The account keeps all four on every day. From the third day on, the page is cut to the
        // first three it would show.
        pages: ({ number }) => ({
          '/earnings/adjustments': rewrite(text => (number > 2 ? JSON.stringify(JSON.parse(text).slice(0, 3)) : text)),
        }),
      },
    },
  },
  'changing adjustments': {
    does: 'corrects an adjustment of last month on the second day, and takes another back on the third',
    sites: {
      shutterstock: {
        // On the first day the two adjustments are -0.3 and -0.1. On the second the older one
        // becomes -0.25, and on the third the -0.1 is gone. The account needs at least one sale to
        // copy from.
        books: ({ account, startedAt, number }) => {
          const sale = account.sales.at(-1)!;
          const adjustments = [
            { ...sale, time: startedAt - 40 * DAY_MS, amount: number < 2 ? -0.3 : -0.25 },
            ...(number < 3 ? [{ ...sale, time: startedAt - 5 * DAY_MS, amount: -0.1 }] : []),
          ];
          account.sales = [...account.sales, ...adjustments].sort((a, b) => b.time - a.time);
        },
      },
    },
  },
  'a day that stays closed': {
    does: 'never shows what was sold on one day',
    sites: {
      shutterstock: {
        // Matches the start of the path, so anything that follows the day hangs as well. The table
        // of the month still answers and shows that something was sold.
        trouble: ({ path }, day) => (path.startsWith(`/earnings/days/${getOddDay(day)}`) ? { kind: 'hang' } : null),
        // The month's table has the payments of each day.
        hides: (entry, day) => entry.startsWith(`sale ${getOddDay(day)}`) && !entry.endsWith('__'),
      },
    },
  },
  'a new product': {
    does: 'sells in a way that has no column yet',
    sites: {
      shutterstock: {
        // Month and day must tell of the same extra sale. The month gets one download and 0.50
        // more in its total, but no column of a product grows, so the products no longer add up to
        // the total. The day gets an entry for the product that the month can't name.
        pages: day => ({
          [MONTHS]: changeRows(row => (row[0] === toRowDate(getOddDay(day)) && row[1] !== '-'
            ? addMoney(row.with(1, String(Number(row[1]) + 1)), TOTAL, 0.5)
            : row)),
          [DAYS]: rewrite((text, { params }) => (params.day === getOddDay(day)
            ? JSON.stringify([...JSON.parse(text) as object[], { key: 'data', label: 'Data', downloads: 1 }])
            : text)),
        }),
      },
    },
  },
};

/** On some days, "2/18/2026", the table of a month has so many cents more than the items of the day bring. */
export function addCents(cents: number, isOff: (date: string) => boolean) {
  // The total and the subscriptions rise by the same cents, so the row still adds up and differs
  // from its day alone. Rows with a dash for subscriptions are passed over, as there is no number
  // to add to.
  return changeRows(row => (isOff(row[0]!) && row[SUBSCRIPTIONS] !== '-'
    ? addMoney(addMoney(row, TOTAL, cents / 100), SUBSCRIPTIONS, cents / 100)
    : row));
}

/**
 * Counted from the start and not from now, so it is the same day however far the test has come.
 */
function getOddDay({ startedAt }: HabitDay): string {
  return toDay(startedAt - 3 * DAY_MS);
}

/**
 * Reading the parts as numbers drops the leading zeros: "2026-02-08" becomes "2/8/2026". The rows
 * are compared as texts, so this matters.
 */
function toRowDate(day: string): string {
  const [year, month, date] = day.split('-').map(Number);
  return `${month}/${date}/${year}`;
}

/**
 * Dollar signs and commas are removed before adding, so "$1,234.50" is read as 1234.5. A dash
 * would give NaN, so callers must rule it out first. The row passed in is not changed.
 */
function addMoney(row: string[], column: number, amount: number): string[] {
  return row.with(column, toMoneyText(Number(row[column]!.replace(/[$,]/g, '')) + amount));
}

/**
 * The text must be a JSON list of rows, or parsing throws. Rows go through change one by one, so
 * it can't compare a row with its neighbours.
 */
function changeRows(change: (row: string[]) => string[]) {
  return rewrite(text => JSON.stringify((JSON.parse(text) as string[][]).map(change)));
}
