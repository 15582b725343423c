import type { ReactNode } from 'react'
import type { OpenClawServer } from '#shared/local-agents/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { Tools } from './use-tools.ts'

export const ConfigurationPath = ({ configuration }: Pick<Tools, 'configuration'>) =>
  configuration && (
    <Text as="p" size="sm" tone="subtle" truncate title={configuration.path} className="font-mono">
      {configuration.path}
    </Text>
  )

/** What is done with the file, and the errors of that. */
export function ConfigurationActions({ tools, disabled = false }: { tools: Tools; disabled?: boolean }) {
  const { configuration, isChecking, isChangingFile, refresh, changeFile } = tools
  const isBlocked = disabled || isChecking || isChangingFile
  return (
    <div className="flex flex-wrap items-center gap-1">
      {pageBridge.editLocalMcpConfiguration && (
        <Button
          variant="outline"
          size="compact"
          disabled={isBlocked}
          focusableWhenDisabled
          onClick={() => void changeFile('choose')}
        >
          {configuration ? 'Change MCP file' : 'Choose MCP file'}
        </Button>
      )}
      {configuration && (
        <Button
          variant="ghost"
          size="compact"
          disabled={isBlocked}
          focusableWhenDisabled
          onClick={() => void changeFile('remove')}
        >
          Remove MCP file
        </Button>
      )}
      <Button variant="ghost" size="compact" disabled={isBlocked} focusableWhenDisabled onClick={() => void refresh()}>
        Refresh
      </Button>
    </div>
  )
}

export function ToolsState({ tools, signInError }: { tools: Tools; signInError?: string | null }) {
  const { fileError, isChecking, reportError, report } = tools
  return (
    <>
      <FailureText>{signInError}</FailureText>
      <FailureText>{fileError}</FailureText>
      {isChecking && (
        <Text as="p" role="status" size="sm" tone="muted">
          Checking tools…
        </Text>
      )}
      <FailureText>{reportError}</FailureText>
      <FailureText>{report?.mcpIssue}</FailureText>
    </>
  )
}

/** Before the servers have answered, their names are known at least. */
export const serversOf = ({ report, configuration }: Tools): readonly OpenClawServer[] =>
  report?.servers ?? configuration?.servers.map((name) => ({ name, tools: [] })) ?? []

const stateOf = ({ unavailable, tools }: OpenClawServer): string => {
  if (unavailable) return 'OpenClaw could not connect to this server.'
  return tools.join(', ') || 'Configured. Tools appear after OpenClaw discovers them during a turn.'
}

export interface ServerRowProps {
  server: OpenClawServer
  /** In place of its tools. */
  status?: ReactNode
  children?: ReactNode
}

export const ServerRow = ({ server, status, children }: ServerRowProps) => (
  <li className="flex items-start gap-3 border-b border-line py-2.5 last:border-b-0">
    <div className="flex min-w-0 flex-1 flex-col gap-0.5">
      <Text weight="medium" breakWords>
        {server.name}
      </Text>
      {status || (
        <Text size="sm" tone="muted" breakWords>
          {stateOf(server)}
        </Text>
      )}
    </div>
    {children}
  </li>
)
