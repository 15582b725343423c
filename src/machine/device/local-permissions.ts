import type { Stats } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { hasAtMostBytes, isBoundedList, isObject, isOneOf, jsonBytes } from '#shared/checks.ts'
import { type DeviceBinding, hasExactly, isGeneration, isUserId, validateDeviceBinding } from './binding.ts'
import type { TrustedAgentChoice } from './control-protocol.ts'

/** One folder, recognised also when another one has taken its name. */
export interface LocalRoot {
  readonly path: string
  readonly device: string
  readonly inode: string
}

/** A yes that the person wanted to be remembered. */
export interface RememberedRule {
  readonly root: string
  readonly principal: string
  readonly agent: string
  readonly grant: string
  readonly revision: number
  /** Without it the yes holds for every command. */
  readonly command?: string
}

export const accessModes = ['projects', 'machine'] as const
export type LocalAccessMode = (typeof accessModes)[number]

/** What the person lets agents do on this computer. */
export interface LocalPermissions {
  readonly version: 1
  readonly binding: DeviceBinding
  /** Empty while local tasks are off. With the whole machine, the first one stands for it. */
  readonly roots: readonly LocalRoot[]
  readonly access: LocalAccessMode
  /** False while the person has paused computer control. */
  readonly computerEnabled?: boolean
  readonly rules: readonly RememberedRule[]
}

export const mostRules = 50
const mostRoots = 4

const isId = (value: unknown, start: string): value is string =>
  typeof value === 'string' && new RegExp(`^${start}_[\\w-]{1,160}$`).test(value)

const isRoot = (value: unknown): value is LocalRoot =>
  isObject(value) &&
  typeof value.path === 'string' &&
  isAbsolute(value.path) &&
  [value.device, value.inode].every((id) => typeof id === 'string' && /^\d+$/.test(id))

export const isRule = (value: unknown): value is RememberedRule =>
  isObject(value) &&
  typeof value.root === 'string' &&
  isUserId(value.principal) &&
  isId(value.agent, 'agent') &&
  isId(value.grant, 'device_grant') &&
  isGeneration(value.revision) &&
  (value.command === undefined || typeof value.command === 'string')

export function readLocalPermissions(value: unknown): LocalPermissions {
  const record = isObject(value) ? value : {}
  validateDeviceBinding(record.binding)
  const { binding, version, computerEnabled, access = 'projects', roots, rules } = record
  const isValid =
    version === 1 &&
    (computerEnabled === undefined || typeof computerEnabled === 'boolean') &&
    isOneOf(accessModes, access) &&
    isBoundedList(roots, mostRoots, isRoot) &&
    isBoundedList(rules, mostRules, isRule)
  if (!isValid) throw new Error('Invalid saved local permissions')
  return { version: 1, binding, roots, access, ...(computerEnabled !== undefined && { computerEnabled }), rules }
}

const trustedMembers = ['principalId', 'agentId', 'grantId', 'revision']

export function checkTrustedAgents(value: unknown): asserts value is readonly TrustedAgentChoice[] {
  const isTrusted = (agent: unknown): agent is TrustedAgentChoice =>
    isObject(agent) &&
    hasExactly(agent, trustedMembers) &&
    isUserId(agent.principalId) &&
    isId(agent.agentId, 'agent') &&
    isId(agent.grantId, 'device_grant') &&
    isGeneration(agent.revision)
  if (!isBoundedList(value, mostRules, isTrusted) || jsonBytes(value) > 8192) {
    throw new Error('Choose valid named agents for local trust')
  }
}

export function checkFolders(value: unknown): asserts value is readonly string[] {
  const isFolder = (path: unknown): path is string =>
    typeof path === 'string' && isAbsolute(path) && hasAtMostBytes(path, 1024)
  if (!isBoundedList(value, mostRoots, isFolder)) {
    throw new Error('Choose up to four project folders on this computer')
  }
}

export const identityOf = ({ dev, ino }: Pick<Stats, 'dev' | 'ino'> | { dev: bigint; ino: bigint }) => ({
  device: String(dev),
  inode: String(ino),
})

/** The folder that a path leads to now; null for anything else. */
export async function findRoot(path: string): Promise<LocalRoot | null> {
  const found = await stat(path, { bigint: true })
  return found.isDirectory() ? { path: await realpath(path), ...identityOf(found) } : null
}

export async function resolveRoots(folders: readonly string[]): Promise<readonly LocalRoot[]> {
  const roots: LocalRoot[] = []
  for (const folder of folders) {
    const root = await findRoot(folder).catch(() => null)
    if (!root) throw new Error('Choose a project folder')
    if (!roots.some(({ path }) => path === root.path)) roots.push(root)
  }
  return roots
}

export const isSameRoot = (first: LocalRoot, second: LocalRoot): boolean =>
  first.path === second.path && first.device === second.device && first.inode === second.inode

/** Some file systems get another number at each start of the machine, with the same folders in them. */
const isSameAfterStart = (saved: LocalRoot, now: LocalRoot): boolean =>
  isSameRoot({ ...saved, device: now.device }, now)

export async function renumbered(root: LocalRoot): Promise<LocalRoot> {
  const now = await findRoot(root.path).catch(() => null)
  return now && isSameAfterStart(root, now) ? now : root
}

const ruleMembers = ['root', 'principal', 'agent', 'grant', 'revision', 'command'] as const
export const isSameRule = (first: RememberedRule, second: RememberedRule): boolean =>
  ruleMembers.every((member) => first[member] === second[member])

/** Old yeses hold only for folders that are still the same, and the trusted agents get one for each folder. */
export function mergeRules(
  kept: { readonly roots: readonly LocalRoot[]; readonly rules: readonly RememberedRule[] } | null,
  roots: readonly LocalRoot[],
  trusted: readonly TrustedAgentChoice[],
): readonly RememberedRule[] {
  const unchanged = roots.filter((root) => kept?.roots.some((old) => isSameAfterStart(old, root)))
  /** It matches nothing any more, and would take the place of a new one. */
  const isOutdated = ({ grant, revision }: RememberedRule) =>
    trusted.some((agent) => agent.grantId === grant && agent.revision > revision)
  const rules = (kept?.rules ?? []).filter(
    (rule) => !isOutdated(rule) && unchanged.some(({ path }) => path === rule.root),
  )
  for (const { path } of roots) {
    for (const { principalId, agentId, grantId, revision } of trusted) {
      const rule = { root: path, principal: principalId, agent: agentId, grant: grantId, revision }
      if (!rules.some((old) => isSameRule(old, rule))) rules.push(rule)
    }
  }
  if (rules.length > mostRules) {
    throw new Error('Too many remembered permissions; choose fewer agents or projects')
  }
  return rules
}
