import { homeShortPath } from '#ui/base/common/home-path.ts'

const isRoot = (path: string) => /^(?:[a-z]:)?[\\/]*$/i.test(path)

/** A path of any computer without the separators at its end, unless it is a root. */
export const withoutTrailingSeparators = (path: string): string => (isRoot(path) ? path : path.replace(/[\\/]+$/, ''))

/** What a folder or a repository is called. */
export const lastSegment = (path: string): string =>
  path
    .replace(/[\\/]+$/, '')
    .split(/[\\/]/)
    .at(-1) || path

/** The typed folder as it is sent: a root keeps its separator. */
export function typedFolder(text: string): string {
  const path = text.trim()
  return path.length > 1 && !/^[a-z]:[\\/]$/i.test(path) ? path.replace(/[\\/]$/, '') : path
}

const separatorOf = (path: string) => (/^[a-z]:/i.test(path) ? '\\' : '/')

/** The folder that is being typed, and the beginning of a name in it. Null for what is no full path. */
export function splitTypedPath(text: string): { readonly folder: string; readonly prefix: string } | null {
  if (text === '~' || text === '/') return { folder: text, prefix: '' }
  if (!/^(?:~|\/|[a-z]:[\\/])/i.test(text)) return null
  const end = Math.max(text.lastIndexOf('/'), text.lastIndexOf('\\'))
  if (end < 0) return null
  const head = text.slice(0, end)
  const folder = head === '' ? '/' : /^[a-z]:$/i.test(head) ? `${head}\\` : head
  return { folder, prefix: text.slice(end + 1) }
}

export function joinPath(folder: string, name: string): string {
  const separator = separatorOf(folder)
  return `${/[\\/]$/.test(folder) ? folder : folder + separator}${name}${separator}`
}

/** So that typing goes on inside the folder. */
export const withSeparator = (path: string): string =>
  /[\\/]$/.test(path) ? path : path + (path.includes('\\') ? '\\' : '/')

export function matchesTyped(path: string, typed: string): boolean {
  const wanted = typed
    .trim()
    .replace(/^~[\\/]?/, '')
    .toLowerCase()
  return path.toLowerCase().includes(wanted)
}

export { homeShortPath }
