import { useEffect, useEffectEvent } from 'react'
import { isObject } from '#shared/checks.ts'
import { listOf, text } from '#shared/readers.ts'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import type { RequestCardProps } from './card-props.ts'

const readPicks = listOf(text)

/**
 * What the person picks in a request. After a restart it is there again if the agent still asks the very same: otherwise
 * it might mean something else. `pick` is for what they do, `setPicks` for what follows from a change of the request.
 */
export function usePicks(
  { interaction, actions }: Pick<RequestCardProps, 'interaction' | 'actions'>,
  start: () => readonly string[],
) {
  const { payload, revision } = interaction
  const [picks, setPicks] = useKeptState(payload, 'picks', () => {
    const left = actions.kept.get('picks')
    return (isObject(left) && left.revision === revision && readPicks(left.picks)) || start()
  })
  const keep = (next: readonly string[]) => actions.kept.set('picks', { revision, picks: next })
  const pick = (next: readonly string[]) => {
    setPicks(next)
    keep(next)
  }
  const keepOn = useEffectEvent(() => {
    if (actions.kept.get('picks') !== undefined) keep(picks)
  })
  // What the person saw stand after a change of the request stands after a restart too.
  useEffect(() => keepOn(), [revision])
  return { picks, setPicks, pick }
}
