import { findElement } from '../elements.ts';
import { appPageLoadTimer } from '../shell/appPageLoadTimer.ts';

export interface ReadingDefinition<Data, Query> {
  /** The id of what the answer fills: it is marked as busy while a read runs. */
  area: string;
  /** What the controls ask for, as plain data, and nothing else that changes; null while that can't be read yet. */
  readQuery?(): Query | null;
  /** Sends its request before it waits for anything, or the start-up does not wait for the page. */
  load(query: Query): Promise<Data>;
  draw(data: Data): void;
  /** What the page shows of a read beside its paled area: a disabled button, a text. */
  showLoading?(loading: boolean): void;
  /** What was drawn before stays on the page. */
  showFailure?(error: unknown): void;
}

export interface Reading<Data> {
  /** Reads again for the controls as they are now; asked for during a read, once more after it. Ends with the last one. */
  refresh(): Promise<void>;
  /** Ends when no read runs any more: for what needs the answer to the controls as they are. */
  settle(): Promise<void>;
  /** The answer to the controls as they are. Fails when the last read did: what the page then shows is older. */
  getAnswer(): Promise<Data>;
  /** Draws the held data again without a read. */
  redraw(): void;
  /** Makes a function that draws the held data again in one part of the page, for a choice that changes nothing else. */
  redrawPart(draw: (data: Data) => void): () => void;
  getData(): Data | null;
  isRunning(): boolean;
  /** Whether the controls ask for something else than the last read did. */
  hasNewQuery(): boolean;
  /** Whether the last read brought no answer: what `draw` then shows is older. */
  hasFailed(): boolean;
}

interface ReadingOptions {
  /** What the page-data timer keeps the reads under. */
  dataKey?: string;
  /** Whether an answer is old already when it arrives. */
  isOutdated?(): boolean;
}

/** One read at a time. An answer that the controls have overtaken is dropped and read anew. */
export function createReading<Data, Query>(
  definition: ReadingDefinition<Data, Query>, { dataKey, isOutdated = () => false }: ReadingOptions = {},
): Reading<Data> {
  let held: { data: Data } | null = null;
  let isRunning = false;
  let isAskedAgain = false;
  let hasFailed = false;
  let run = Promise.resolve();
  /** What was last asked for, as text. */
  let sent: string | undefined;

  function refresh(): Promise<void> {
    if (isRunning) isAskedAgain = true;
    else if (definition.readQuery?.() !== null) run = readAll();
    return run;
  }

  async function readAll(): Promise<void> {
    const area = findElement(definition.area);
    isRunning = true;
    try {
      area.ariaBusy = 'true';
      definition.showLoading?.(true);
      while (await readOnce());
    } finally {
      // Whatever fails in the page's own functions, its next read must be possible.
      isRunning = false;
      area.ariaBusy = null;
      definition.showLoading?.(false);
    }
  }

  /** Answers whether another read must follow at once. */
  async function readOnce(): Promise<boolean> {
    const query = definition.readQuery?.() as Query;
    if (query === null) return false;
    sent = JSON.stringify(query);
    const timer = appPageLoadTimer;
    const token = dataKey === undefined ? null : timer.startDataLoad(dataKey);
    isAskedAgain = false;
    try {
      const data = await definition.load(query);
      if (hasNewQuery()) return true;
      timer.dataReceived(token);
      held = { data };
      hasFailed = false;
      definition.draw(data);
      // A list that the answer has filled now has a choice: that is no new question.
      if (hasNewQuery()) sent = JSON.stringify(definition.readQuery?.());
      timer.dataRendered(token);
      return isAskedAgain || isOutdated();
    } catch (error) {
      timer.dataFailed(token, error);
      console.error(`[${dataKey ?? definition.area}] Could not load:`, error);
      if (isAskedAgain || hasNewQuery()) return true;
      hasFailed = true;
      definition.showFailure?.(error);
      return false;
    }
  }

  async function getAnswer(): Promise<Data> {
    await run;
    if (!held || hasFailed) throw new Error('What the controls ask for could not be read.');
    return held.data;
  }

  function hasNewQuery(): boolean {
    const query = definition.readQuery?.();
    return query !== null && JSON.stringify(query) !== sent;
  }

  const redrawPart: Reading<Data>['redrawPart'] = draw => () => { if (held) draw(held.data); };

  return {
    refresh,
    settle: () => run,
    getAnswer,
    redraw: redrawPart(data => definition.draw(data)),
    redrawPart,
    getData: () => held?.data ?? null,
    isRunning: () => isRunning,
    hasNewQuery,
    hasFailed: () => hasFailed,
  };
}
