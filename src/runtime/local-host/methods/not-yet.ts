import { Refusal } from '../refusal.ts'
import type { MethodHandlers } from './method.ts'

const refuse = (sentence: string) => () => {
  throw new Refusal(sentence)
}

const noComputer = refuse('Computer control is unavailable in this build.')

type MissingMethod =
  | 'openClawComputer'
  | 'openClawComputerReadiness'
  | 'setOpenClawComputer'
  | 'configureMacOpenClawComputer'

/** What the Local agents cannot do here: questions are answered truthfully, wishes are refused. */
export const missingMethods: Pick<MethodHandlers, MissingMethod> = {
  openClawComputer: () => 'unsupported',
  openClawComputerReadiness: () => 'unavailable',
  setOpenClawComputer: noComputer,
  configureMacOpenClawComputer: () => null,
}
