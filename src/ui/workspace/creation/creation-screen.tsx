import { AgentCreatePanel, type LocalOffer } from '#ui/agent/creation/agent-create-panel.tsx'
import { NewLocalAgentForm } from '#ui/agent/local/settings/new-agent-form.tsx'
import { LoadFailure } from '#ui/agent/panel/load-failure.tsx'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { useLocalAgents } from '../local-agent/local-agents.ts'
import { focusCreateButton } from './create-button.ts'

export function CreationScreen() {
  const { workspace } = useWorkspace()
  const close = () => {
    workspace.closeCreation()
    focusCreateButton()
  }
  return <AgentCreatePanel local={useLocalOffer()} onClose={close} onOpened={focusComposer} />
}

/** Until the code of the Local agents has come. The choice must not change while somebody reads it. */
const notYet = { store: null, agents: [], isReady: false, error: null, retry() {}, open() {} }

function useLocalOffer(): LocalOffer | undefined {
  const { workspace } = useWorkspace()
  const isOffered = useShell((snapshot) => snapshot.localAgentsEnabled) && pageBridge.browseLocalAgentFolder
  const local = useLocalAgents() ?? (isOffered ? notYet : null)
  const isSelected = useShell((snapshot) => snapshot.localCreation)
  if (!local) return undefined
  const { store, agents, isReady, error, retry, open } = local
  return {
    isSelected,
    hasAgents: agents.length > 0,
    select: workspace.setLocalCreation,
    renderForm: (parts) => (
      <NewLocalAgentForm
        {...parts}
        store={isReady ? store : null}
        status={
          error === null ? (
            <Text as="p" role="status" tone="muted">
              Opening Local agents…
            </Text>
          ) : (
            <LoadFailure error={error} onRetry={retry} />
          )
        }
        onCreated={open}
      />
    ),
  }
}
