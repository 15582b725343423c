/** The plain space and line breaks of the layout stay; every other character that nobody sees is a way to lie. */
const hidden = /[^\P{C}\n]|[^\P{Z} ]|\p{Default_Ignorable_Code_Point}/gu

const escaped = (character: string) =>
  Array.from(
    { length: character.length },
    (_, place) => `\\u${character.charCodeAt(place).toString(16).padStart(4, '0')}`,
  ).join('')

/** Writes out what cannot be seen, or would reorder or hide what stands around it. */
export const writeOutHidden = (text: string): string => text.replace(hidden, escaped)

/** For names, which have no layout of their own. */
export const escapeForPrompt = (text = ''): string => writeOutHidden(text).replaceAll('\n', '\\u000a')
