/** A workflow's path without the folder and the ending that all of them have. */
export const workflowDisplayName = (path: string): string => path.replace(/^workflows\//, '').replace(/\.quorrel$/, '')

const abbreviation = /^(ai|api|ci|pr|qa|ui|url)(s?)$/i

/** "open_prs" reads "Open PRs". */
export function humanizeStepId(id: string): string {
  return id
    .split(/[-_]+/)
    .filter(Boolean)
    .map((word, index) => {
      const [, letters, plural] = abbreviation.exec(word) ?? []
      if (letters) return letters.toUpperCase() + plural!.toLowerCase()
      return index === 0 ? word.charAt(0).toUpperCase() + word.slice(1) : word
    })
    .join(' ')
}

/** A name that only repeats the file's is made readable. */
export function proposalTitle({ path, name }: { path: string; name?: string | null }): string {
  const fileName = workflowDisplayName(path)
  return name && name !== fileName ? name : humanizeStepId(fileName)
}
