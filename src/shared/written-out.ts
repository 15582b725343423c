/**
 * The plain space and line breaks of the layout stay; every other character that nobody sees is a way to lie. The last
 * three count as symbols and letters, but are drawn as nothing.
 */
const hidden = /[^\P{C}\n]|[^\P{Z} ]|\p{Default_Ignorable_Code_Point}|\u2800|\u{1d159}|\u{16fe4}/gu

const escaped = (character: string) =>
  Array.from(
    { length: character.length },
    (_, place) => `\\u${character.charCodeAt(place).toString(16).padStart(4, '0')}`,
  ).join('')

/** Writes out what cannot be seen, or would reorder or hide what stands around it. */
export const writeOutHidden = (text: string): string => text.replace(hidden, escaped)

/** For names, which have one line to themselves and may not begin another. */
export const escapeForPrompt = (text = ''): string => writeOutHidden(text).replaceAll('\n', escaped)
