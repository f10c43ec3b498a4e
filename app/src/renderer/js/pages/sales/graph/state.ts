export type GraphMode = 'overview' | 'compare' | 'table';
export type ChartStyle = 'line' | 'bar' | 'stacked-bar' | 'stacked-lines';

/** What the user has chosen on the graph and no control of a form holds. */
export const graphState = {
  mode: 'overview' as GraphMode,
  showAverage: false,
  /** Agencies that are switched off in the legend, whatever the filters are; not saved. */
  hiddenAgencies: new Set<string>(),
};
