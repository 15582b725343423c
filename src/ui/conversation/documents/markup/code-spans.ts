/* Where code stands in a text. No other sign means anything there. */

export const codeBlock = /(?<![^\n])[ \t]*(?<fence>`{3,})[^`\n]*(?![^\n])[^]*?(?:\n[ \t]*\k<fence>`*[ \t]*(?![^\n])|$)/

export const isCodeBlock = (text: string): boolean => /^\s*(`{3,})[^`\n]*\n(?:[^]*\n)?[ \t]*\1`*\s*$/.test(text)

/** A line that is a block of its own, or that ends with the sign for a line break. */
export const ownLine = /[^\S\n]*(?:\n|$|#{1,6}\s|>|\||[-*+]\s|\d+\.\s|\[[\sxX]?\]\s|`{3}|[^\n]*(?: {2}|\\)\n)/
export const codeInLine = new RegExp(
  `(?<!(?<!\\\\)\`)(?<ticks>\`+)(?!\`)(?:[^\\n]|\\n(?!${ownLine.source}))*?(?<!\`)\\k<ticks>(?!\`)`,
)
