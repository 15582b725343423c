import { hasAtMostBytes, isBlank, isObject, isSlug } from '../checks.ts'
import { areDistinct, matching, rebuiltBy, slug, z } from '../schema.ts'
import { fitsJsonSize } from './json-size.ts'

const skillHost = 'github.com'
const maxBundleBytes = 262_144
const maxDocumentBytes = 131_072

function isRawText(value: unknown, maxBytes: number): value is string {
  return typeof value === 'string' && !value.includes('\0') && hasAtMostBytes(value, maxBytes)
}

const rawText = (maxBytes: number) => z.custom<string>((value) => isRawText(value, maxBytes))
const filledRawText = (maxBytes: number) => z.custom<string>((value) => isRawText(value, maxBytes) && !isBlank(value))

function isSafeRelativePath(path: unknown): path is string {
  return (
    typeof path === 'string' &&
    path.length <= 1024 &&
    // oxlint-disable-next-line no-control-regex
    path.split('/').every((segment) => segment !== '.' && segment !== '..' && /^[^\\\0-\x1f\x7f]+$/.test(segment))
  )
}

const skill = z.object({
  name: slug(64),
  description: filledRawText(4096),
  content: filledRawText(maxDocumentBytes),
  files: z
    .array(
      z.object({
        path: z.custom<string>((path) => isSafeRelativePath(path) && path !== 'SKILL.md'),
        content: rawText(maxDocumentBytes),
      }),
    )
    .max(127)
    .refine((files) => areDistinct(files.map(({ path }) => path))),
  selected: z.boolean(),
})
export type Skill = z.infer<typeof skill>

const source = z
  .object({
    repository: matching(/^(?=.{1,256}$)[a-zA-Z0-9_.-]+\/[a-zA-Z0-9_.-]+$/),
    revision: matching(/^[0-9a-f]{40}$/),
    url: rawText(2048),
  })
  .refine(({ repository, revision, url }) => isTreeUrl(url, `/${repository}/tree/${revision}`))

const bundleShape = z.object({
  source,
  skills: z
    .array(skill)
    .min(1)
    .max(20)
    .refine((skills) => areDistinct(skills.map(({ name }) => name))),
})

/** Skills read from a repository at one commit. */
export const skillBundle = z
  .custom<unknown>((value) => isObject(value) && fitsJsonSize(value, maxBundleBytes))
  .pipe(bundleShape)

function isTreeUrl(text: string, treePath: string): boolean {
  const url = URL.parse(text)
  if (url?.protocol !== 'https:' || url.host !== skillHost || url.username || url.password) return false
  if (/[?#]/.test(url.href)) return false
  const { pathname } = url
  return (
    pathname === treePath ||
    (pathname.startsWith(`${treePath}/`) && isSafeRelativePath(pathname.slice(treePath.length + 1)))
  )
}

export function skillNameList(value: unknown): string[] | null {
  const isNameList =
    Array.isArray(value) &&
    value.length <= 20 &&
    value.every((name) => isSlug(name) && name.length <= 64) &&
    areDistinct(value)
  return isNameList ? [...value] : null
}

const skillResults = z.array(
  z.object({ name: z.string(), status: z.enum(['installed', 'failed']), error: rawText(2048).optional() }),
)
export type SkillResult = z.infer<typeof skillResults>[number]

/** How the install of each selected skill went, or null unless there is exactly one result for each. */
export function normalizeSkillResults(value: unknown, selectedNames: readonly string[]): SkillResult[] | null {
  const results = rebuiltBy(skillResults, value)
  const names = new Set(results?.map(({ name }) => name))
  const isComplete = results?.length === selectedNames.length && selectedNames.every((name) => names.has(name))
  return isComplete ? results : null
}
