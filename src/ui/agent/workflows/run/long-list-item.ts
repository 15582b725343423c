/** Of a long list of steps, the browser draws only what is near the view. */
export const longListItem = (length: number): string =>
  length > 30 ? '[contain-intrinsic-block-size:auto_66px] [content-visibility:auto]' : ''
