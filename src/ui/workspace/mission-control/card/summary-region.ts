/** Marks a text that scrolls and can be selected. Keys, wheel and drags inside belong to it. */
export const summaryRegion = '[data-summary-region]'
