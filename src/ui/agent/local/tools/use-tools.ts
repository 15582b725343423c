import { useEffect, useState, useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import {
  type McpConfigurationState,
  type OpenClawToolsReport,
  readMcpConfiguration,
  readOpenClawTools,
} from '#shared/local-agents/records.ts'
import { nullOr } from '#shared/readers.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { ask, type LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { createReading } from '../reading.ts'

interface FileState {
  readonly configuration: McpConfigurationState | null
  readonly readError: string | null
}

interface ReportState {
  readonly report: OpenClawToolsReport | null
  readonly isChecking: boolean
  readonly reportError: string | null
}

const readConfiguration = nullOr(readMcpConfiguration)

function createToolsReading(client: LocalAgentClient, threadId: string) {
  const file = createReading<FileState>({ configuration: null, readError: null })
  const report = createReading<ReportState>({ report: null, isChecking: true, reportError: null })
  return {
    file,
    report,
    async readFile(): Promise<void> {
      const show = file.begin()
      try {
        show({ configuration: await ask(client, 'mcpConfiguration', undefined, readConfiguration) })
      } catch (failure) {
        show({ readError: errorText(failure, 'The MCP file could not be read.') })
      }
    },
    async refresh(): Promise<void> {
      const show = report.begin()
      show({ isChecking: true, reportError: null })
      try {
        show({ isChecking: false, report: await ask(client, 'openClawTools', { threadId }, readOpenClawTools) })
      } catch (failure) {
        const reportError = errorText(failure, 'The tools could not be checked.')
        show({ isChecking: false, report: null, reportError })
      }
    },
  }
}

/** The file with the MCP servers, and what a conversation can use of them. */
export function useTools(client: LocalAgentClient, threadId: string, onConfigurationChange?: () => void) {
  const [{ file, report, readFile, refresh }] = useState(() => createToolsReading(client, threadId))
  const { configuration, readError } = useSyncExternalStore(file.subscribe, file.getSnapshot)
  const reportState = useSyncExternalStore(report.subscribe, report.getSnapshot)
  const { pending, error, run } = useAction()

  useEffect(() => {
    void readFile()
    void refresh()
    return () => {
      file.close()
      report.close()
    }
  }, [file, report, readFile, refresh])

  const changeFile = (action: 'choose' | 'remove') =>
    run(async (signal) => {
      const answer = (await pageBridge.editLocalMcpConfiguration?.(action)) ?? null
      // No choice: the person has closed the file chooser, and the old file holds.
      if ((action === 'choose' && !answer) || signal.aborted) return
      file.begin()({ configuration: answer, readError: null })
      onConfigurationChange?.()
      await refresh()
    }, 'The MCP file could not be changed.')

  return {
    ...reportState,
    configuration,
    isChangingFile: pending,
    fileError: error ?? readError,
    refresh,
    changeFile,
  }
}

export type Tools = ReturnType<typeof useTools>
