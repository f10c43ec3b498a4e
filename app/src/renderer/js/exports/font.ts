import address from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2';

/**
 * A picture sees none of the page's fonts, so it brings the interface's own. Signs that it adapts to their neighbours would
 * be lost when text is copied from a PDF.
 */
export const FONT_STYLES = `@font-face{font-family:Inter;font-weight:100 900;src:url(${address}) format('woff2')}`
  + "svg{font-feature-settings:'calt' 0}";
