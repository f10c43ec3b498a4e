declare const BRINDLEMARK_PACKAGED: boolean | undefined;

/** Set when the packaged program is built, so that nothing outside it can turn a packaged run into a development run. */
export const isPackaged = typeof BRINDLEMARK_PACKAGED !== 'undefined' && BRINDLEMARK_PACKAGED;
