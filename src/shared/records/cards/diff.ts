import { acceptedBy, anyText, areDistinct, count, text, z } from '../../schema.ts'
import { cardHead, explainsError, hasCardContent } from './head.ts'

const hunk = z.strictObject({
  old_start: count,
  new_start: count,
  lines: z
    .array(z.tuple([z.enum([' ', '+', '-']), anyText(1000)]))
    .min(1)
    .max(200),
})
export type DiffHunk = z.infer<typeof hunk>

const changedFile = z
  .strictObject({
    path: text(500),
    old_path: text(500).optional(),
    status: z.enum(['added', 'modified', 'deleted', 'renamed', 'binary']),
    additions: count,
    deletions: count,
    language: text(40).optional(),
    hunks: z.array(hunk).max(20).optional(),
    unread_reason: text(300).optional(),
  })
  .refine(({ status, old_path }) => (status === 'renamed') === (old_path !== undefined))
  .refine(({ status, hunks, unread_reason }) => !hunks?.length || (status !== 'binary' && unread_reason === undefined))
export type ChangedFile = z.infer<typeof changedFile>

const reviewComment = z.strictObject({
  id: text(64),
  path: text(500),
  line: count,
  side: z.enum(['old', 'new']),
  body: text(2000),
  severity: z.enum(['nit', 'suggestion', 'issue', 'blocking']).optional(),
  suggestion: text(2000).optional(),
})
export type ReviewComment = z.infer<typeof reviewComment>

const diffSpec = z
  .strictObject({
    ...cardHead,
    kind: z.literal('diff'),
    files: z.array(changedFile).max(50),
    comments: z.array(reviewComment).max(30).optional(),
  })
  .refine(explainsError)
  .refine((spec) => hasCardContent(spec, spec.files.length > 0))
  .refine(({ files }) => areDistinct(files.map(({ path }) => path)))
  .refine(({ comments = [] }) => areDistinct(comments.map(({ id }) => id)))
  .refine(({ files, comments = [] }) => comments.every((comment) => landsOnLine(comment, files)))
export type DiffSpec = z.infer<typeof diffSpec>

export interface DiffLine {
  op: ' ' | '+' | '-'
  text: string
  old: number | null
  new: number | null
}

export function diffLines(hunk: DiffHunk): DiffLine[] {
  let oldLine = hunk.old_start
  let newLine = hunk.new_start
  return hunk.lines.map(([op, text]) => ({
    op,
    text,
    old: op === '+' ? null : oldLine++,
    new: op === '-' ? null : newLine++,
  }))
}

function landsOnLine({ path, side, line }: ReviewComment, files: ChangedFile[]): boolean {
  const hunks = files.find((file) => file.path === path)?.hunks ?? []
  return hunks.some((hunk) => diffLines(hunk).some((numbered) => numbered[side] === line))
}

export function validateDiffSpec(value: unknown): DiffSpec | null {
  return acceptedBy(diffSpec, value)
}
