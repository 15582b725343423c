import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { workspaceViewKey } from '#shared/keys.ts'
import { agentComputer } from '#ui/state/api/agent-computer-records.ts'
import type { WorkspaceApi } from '#ui/state/api/clients/workspace.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { ComputerSection, ComputerSnapshot } from '../controller/snapshot.ts'

const asAddress = (picture: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error as Error)
    reader.readAsDataURL(picture)
  })

export interface RememberedComputerOptions {
  readonly api: WorkspaceApi
  readonly data: WorkspaceCache
  readonly agentId: string
  readonly conversationId: string
  readonly section: ComputerSection
}

/** What a view of the computer showed last, and the way to keep what it shows when it is left. */
export function useRememberedComputer({ api, data, agentId, conversationId, section }: RememberedComputerOptions) {
  const [generation] = useState(() => data.viewGeneration(agentId))
  const picture = useRef<Blob>(null)
  const shown = useRef<ComputerSnapshot['computer']>(null)
  const [remembered] = useState((): Partial<ComputerSnapshot> => {
    const view = data.workspaces.get(workspaceViewKey(agentId, conversationId))?.value
    return { section, computer: agentComputer(view?.computer) ?? null, frame: view?.frame ?? null }
  })
  const rememberingApi = useMemo(
    (): WorkspaceApi => ({
      ...api,
      async frame(call) {
        return (picture.current = await api.frame(call))
      },
    }),
    [api],
  )

  const remember = useCallback((computer: ComputerSnapshot['computer']) => {
    shown.current = computer
  }, [])

  useEffect(
    () => () => {
      const [computer, last] = [shown.current, picture.current]
      if (!computer) return
      // A picture more or less: the next visit shows the present soon.
      const save = async () => {
        const frame = last && { frame: await asAddress(last) }
        await data.saveWorkspace(agentId, { section, computer, ...frame }, generation, conversationId)
      }
      save().catch(() => undefined)
    },
    [data, agentId, generation, conversationId, section],
  )
  return { api: rememberingApi, remembered, remember }
}
