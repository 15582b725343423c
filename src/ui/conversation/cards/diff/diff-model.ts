import {
  type ChangedFile,
  type DiffHunk,
  diffLines,
  type DiffLine,
  type DiffSpec,
  type ReviewComment,
} from '#shared/records/cards/diff.ts'
import { withFullStop } from '../format/words.ts'

export interface CommentedLine extends DiffLine {
  comments: readonly ReviewComment[]
}

/** The lines of each hunk. A comment stands below the first line that has its number on its side. */
export function linesWithComments(hunks: readonly DiffHunk[], comments: readonly ReviewComment[]): CommentedLine[][] {
  const open = new Set(comments)
  return hunks.map((hunk) =>
    diffLines(hunk).map((line) => {
      const placed = [...open].filter(({ side, line: number }) => line[side] === number)
      for (const comment of placed) open.delete(comment)
      return { ...line, comments: placed }
    }),
  )
}

export interface DiffTotals {
  additions: number
  deletions: number
  unread: number
}

export function totalsOf({ files }: Pick<DiffSpec, 'files'>): DiffTotals {
  return {
    additions: files.reduce((sum, { additions }) => sum + additions, 0),
    deletions: files.reduce((sum, { deletions }) => sum + deletions, 0),
    unread: files.filter(({ unread_reason }) => unread_reason !== undefined).length,
  }
}

/** Why a file has no lines to show. Files that were not read say so themselves. */
export function noteWithoutLines({ status, additions, deletions }: ChangedFile): string {
  if (status === 'renamed' && additions === 0 && deletions === 0) return 'Renamed with no changes to its lines.'
  if (status === 'binary') return 'A binary file; there are no lines to show.'
  return 'No lines were sent for this file.'
}

export function unreadNote(reason: string): string {
  return `${withFullStop(reason)} Nothing here says it is fine.`
}

export function unreadFootnote(unread: number): string | undefined {
  if (unread === 0) return undefined
  return unread === 1
    ? 'One file was not read, so this does not cover it.'
    : `${unread} files were not read, so this does not cover them.`
}
