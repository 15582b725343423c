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

/** Japanese names have one of their own. */
const space = /\p{Zs}/gu
/** What emoji, and letters that are joined, are written with. Between others it would make two names look the same. */
const joiner =
  /(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}])\ufe0f|(?<=[\d#*])\ufe0f(?=\u20e3)|(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}]\ufe0f?)\u200d(?=[\p{Extended_Pictographic}\p{Emoji_Modifier}])|(?<=[\p{L}\p{M}])(?<![\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}])[\u200c\u200d](?=[\p{L}\p{M}])/u
const hiddenInName = new RegExp(`(${joiner.source})|\\n|${hidden.source}`, 'gu')

/** For names, which have one line to themselves and may not begin another. */
export const escapeForPrompt = (text = ''): string =>
  text
    .replaceAll(space, ' ')
    .replace(hiddenInName, (character: string, kept: string | undefined) => kept ?? escaped(character))
