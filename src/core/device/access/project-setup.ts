import { isAbsolute } from 'node:path'
import { mostRules } from '#machine/device/local-permissions.ts'
import { hasAtMostBytes } from '#shared/checks.ts'
import type { TrustedAgentChoice } from './trusted-agents.ts'

export interface ProjectSetupState {
  readonly roots: readonly string[]
  readonly choosing: boolean
  readonly error: string | null
  readonly choices: readonly TrustedAgentChoice[]
  /** Grants of the chosen agents, in the order in which they were chosen. */
  readonly selectedGrants: readonly string[]
}

export interface ProjectSetupConfirmation {
  readonly roots: readonly string[]
  readonly trustedAgents: readonly TrustedAgentChoice[]
}

export interface ProjectSetupModel {
  state(): ProjectSetupState
  refuse(message: string): ProjectSetupState
  trust(grantId: string, selected: boolean): ProjectSetupState
  choose(): Promise<ProjectSetupState>
  confirm(): ProjectSetupConfirmation
}

const mostRoots = 4

/** Each trusted agent takes a remembered permission in each folder. */
export const needsFewer = ({ roots, selectedGrants }: Pick<ProjectSetupState, 'roots' | 'selectedGrants'>): boolean =>
  roots.length * selectedGrants.length > mostRules

const areFolders = (paths: readonly string[]) =>
  paths.length > 0 && paths.length <= mostRoots && paths.every((path) => isAbsolute(path) && hasAtMostBytes(path, 1024))

/** What the person has chosen so far in one setup, and what may be chosen. */
export function createProjectSetupModel(
  signal: AbortSignal,
  chooseFolders: () => Promise<readonly string[] | null>,
  choices: readonly TrustedAgentChoice[] = [],
): ProjectSetupModel {
  const offered = new Map(choices.map((choice) => [choice.grantId, structuredClone(choice)]))
  const selected = new Set<string>()
  let roots: readonly string[] = []
  let choosing = false
  let error: string | null = null

  const state = (): ProjectSetupState => ({
    roots: [...roots],
    choosing,
    error,
    choices: structuredClone([...offered.values()]),
    selectedGrants: [...selected],
  })

  return {
    state,
    refuse(message) {
      error = message
      return state()
    },
    trust(grantId, isSelected) {
      signal.throwIfAborted()
      if (choosing || !offered.has(grantId)) throw new Error('Agent permission is unavailable')
      if (isSelected) selected.add(grantId)
      else selected.delete(grantId)
      error = null
      return state()
    },
    async choose() {
      signal.throwIfAborted()
      if (choosing) return state()
      choosing = true
      error = null
      try {
        const chosen = await chooseFolders()
        signal.throwIfAborted()
        if (chosen && areFolders(chosen)) roots = [...new Set(chosen)]
        else if (chosen) error = 'Choose between one and four project folders.'
      } finally {
        choosing = false
      }
      return state()
    },
    confirm() {
      signal.throwIfAborted()
      if (choosing || error !== null || roots.length === 0) {
        throw new Error('Choose projects before allowing requests')
      }
      if (needsFewer({ roots, selectedGrants: [...selected] })) {
        throw new Error('Choose fewer trusted agents or projects')
      }
      return {
        roots: [...roots],
        trustedAgents: [...selected].map((grantId) => structuredClone(offered.get(grantId)!)),
      }
    },
  }
}
