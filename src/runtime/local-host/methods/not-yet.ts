import { Refusal } from '../refusal.ts'
import type { MethodHandlers } from './method.ts'

const refuse = (sentence: string) => () => {
  throw new Refusal(sentence)
}

const noCodex = refuse('This version of the Local agents keeps no Codex conversations of cloud agents')
const noComputer = refuse('Computer control is unavailable in this build.')

type MissingMethod =
  | 'hostedCodex'
  | 'openClawComputer'
  | 'openClawComputerReadiness'
  | 'setOpenClawComputer'
  | 'configureMacOpenClawComputer'

/** What the Local agents cannot do here: questions are answered truthfully, wishes are refused. */
export const missingMethods: Pick<MethodHandlers, MissingMethod> = {
  hostedCodex: noCodex,
  openClawComputer: () => 'unsupported',
  openClawComputerReadiness: () => 'unavailable',
  setOpenClawComputer: noComputer,
  configureMacOpenClawComputer: () => null,
}
