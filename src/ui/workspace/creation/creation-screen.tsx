import { AgentCreatePanel } from '#ui/agent/creation/agent-create-panel.tsx'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { focusComposer } from '../conversation/composer-focus.ts'
import { focusCreateButton } from './create-button.ts'

export function CreationScreen() {
  const { workspace } = useWorkspace()
  const close = () => {
    workspace.closeCreation()
    focusCreateButton()
  }
  return <AgentCreatePanel onClose={close} onOpened={focusComposer} />
}
