import { useEffect, useRef, useState } from 'react'
import type { LocalConversationRecord, OpenClawServer } from '#shared/local-agents/records.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { signInMcpServer } from './mcp-sign-in.ts'
import { ConfigurationActions, ConfigurationPath, ServerRow, serversOf, ToolsState } from './tool-parts.tsx'
import { OpenClawToolsDialog } from './tools-dialog.tsx'
import { useTools } from './use-tools.ts'

export interface LocalIntegrationsProps {
  client: LocalAgentClient
  conversation: LocalConversationRecord | null
}

/** What a conversation can reach beyond its model. */
export const LocalIntegrations = ({ client, conversation }: LocalIntegrationsProps) =>
  conversation?.runtime.kind === 'openclaw' ? (
    <OpenClawIntegrations key={conversation.id} client={client} threadId={conversation.id} />
  ) : (
    <Text as="p" size="sm" tone="muted">
      Start a Local OpenClaw conversation to configure MCP integrations here.
    </Text>
  )

interface OpenClawIntegrationsProps {
  client: LocalAgentClient
  threadId: string
}

function OpenClawIntegrations({ client, threadId }: OpenClawIntegrationsProps) {
  // Only the list begins anew after a change in the dialog, which would close itself otherwise.
  const [generation, setGeneration] = useState(0)
  return (
    <div className="flex flex-col gap-3">
      <ServerList key={generation} client={client} threadId={threadId} />
      <OpenClawToolsDialog
        client={client}
        threadId={threadId}
        onConfigurationChange={() => setGeneration((before) => before + 1)}
      />
    </div>
  )
}

/** One sign-in at a time. It ends with the panel. */
function useServerSignIn(threadId: string, refresh: () => Promise<void>) {
  const [server, setServer] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const current = useRef<AbortController | null>(null)
  useEffect(
    () => () => {
      current.current?.abort()
      current.current = null
    },
    [],
  )

  async function connect(name: string) {
    const signIns = pageBridge.localMcpOAuth
    if (!signIns || current.current) return
    const attempt = (current.current = new AbortController())
    setError(null)
    setServer(name)
    const state = await signInMcpServer(signIns, threadId, name, attempt.signal).catch(() => 'failed')
    if (current.current !== attempt) return
    current.current = null
    setServer(null)
    if (state === 'refused') setError(`${name} led you to the sign-in of another server, so you are not signed in.`)
    else if (state !== 'connected') setError('MCP sign-in did not finish. Try connecting again.')
    await refresh()
  }

  function cancel() {
    current.current?.abort()
    current.current = null
    setServer(null)
    void refresh()
  }
  return { server, error, connect, cancel }
}

function ServerList({ client, threadId }: OpenClawIntegrationsProps) {
  const tools = useTools(client, threadId)
  const signIn = useServerSignIn(threadId, tools.refresh)
  const isBlocked = signIn.server !== null || tools.isChecking || tools.isChangingFile
  const servers = serversOf(tools)

  function stateOf({ name }: OpenClawServer) {
    const state = tools.report?.mcpOAuth?.[name]
    if (signIn.server === name) {
      return (
        // Connect stood here a moment ago.
        <Button variant="ghost" size="compact" onClick={onFirstClick(signIn.cancel)}>
          Cancel
        </Button>
      )
    }
    if (state === 'connect' && pageBridge.localMcpOAuth) {
      return (
        <Button
          variant="outline"
          size="compact"
          disabled={isBlocked}
          focusableWhenDisabled
          aria-label={`Connect ${name}`}
          onClick={onFirstClick(() => signIn.connect(name))}
        >
          Connect
        </Button>
      )
    }
    if (state === 'connected') {
      return (
        <Text size="sm" tone="success">
          Connected
        </Text>
      )
    }
    return (
      state === 'unavailable' && (
        <Text size="sm" tone="muted">
          Connection status unavailable
        </Text>
      )
    )
  }

  return (
    <>
      <Text as="p" size="sm" tone="muted">
        Choose an MCP configuration file for Local OpenClaw agents on this computer.
      </Text>
      <ConfigurationPath configuration={tools.configuration} />
      <ConfigurationActions tools={tools} disabled={signIn.server !== null} />
      <ToolsState tools={tools} signInError={signIn.error} />
      {servers.length > 0 && (
        <ul aria-label="MCP servers" className="m-0 list-none border-t border-line p-0">
          {servers.map((server) => (
            <ServerRow
              key={server.name}
              server={server}
              status={
                signIn.server === server.name && (
                  <Text role="status" size="sm" tone="warning">
                    Complete sign-in in your browser
                  </Text>
                )
              }
            >
              {stateOf(server)}
            </ServerRow>
          ))}
        </ul>
      )}
    </>
  )
}
