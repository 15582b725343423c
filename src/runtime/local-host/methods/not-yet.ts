import { isObject } from '#shared/checks.ts'
import { Refusal } from '../refusal.ts'
import type { MethodHandlers } from './method.ts'

const refuse = (sentence: string) => () => {
  throw new Refusal(sentence)
}

const noCodex = refuse('This version of the Local agents keeps no Codex conversations of cloud agents')
const noRoutines = refuse('This version of the Local agents has no routines')
const noServers = refuse('This version of the Local agents connects no MCP servers')
const noComputer = refuse('Computer control is unavailable in this build.')

type MissingMethod =
  | 'hostedCodex'
  | 'mcpConfiguration'
  | 'saveMcpConfiguration'
  | 'startMcpOAuth'
  | 'readMcpOAuth'
  | 'closeMcpOAuth'
  | 'openClawComputer'
  | 'openClawComputerReadiness'
  | 'setOpenClawComputer'
  | 'configureMacOpenClawComputer'
  | 'routines'
  | 'saveRoutine'
  | 'updateRoutine'
  | 'deleteRoutine'
  | 'wakeRoutine'

/** What the Local agents cannot do here: questions are answered truthfully, wishes are refused. */
export const missingMethods: Pick<MethodHandlers, MissingMethod> = {
  hostedCodex: noCodex,
  mcpConfiguration: () => null,
  saveMcpConfiguration: (input) => (isObject(input) && input.path === null ? null : noServers()),
  startMcpOAuth: noServers,
  readMcpOAuth: () => ({ state: 'failed' }),
  closeMcpOAuth: () => null,
  openClawComputer: () => 'unsupported',
  openClawComputerReadiness: () => 'unavailable',
  setOpenClawComputer: noComputer,
  configureMacOpenClawComputer: () => null,
  routines: () => [],
  saveRoutine: noRoutines,
  updateRoutine: noRoutines,
  deleteRoutine: () => ({ deleted: false }),
  wakeRoutine: noRoutines,
}
