import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import type { HeldText } from '#ui/base/common/held-text.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { LocalAgentWorkspaceStore } from '#ui/state/local-agents/agents-store.ts'
import type { LocalConversationsStore } from '#ui/state/local-agents/conversations-store.ts'
import { CloudAgentRequiredNotice } from '../../panel/cloud-agent-notice.tsx'
import { focusSetupRow, SetupSectionList, setupViewTransitions, SetupViewHeader } from '../../panel/setup-list.tsx'
import { isSetupView, type SetupView } from '../../panel/setup-views.ts'
import type { InspectorViewKey } from '../../panel/views.ts'
import { LocalAgentSettingsForm } from '../settings/agent-form.tsx'
import { ProjectSkills } from '../skills/project-skills.tsx'
import { LocalIntegrations } from '../tools/integrations.tsx'
import { LocalAutomationsView } from './automations-view.tsx'
import { LocalConversationsView } from './conversations-view.tsx'
import { LocalInstructionsView } from './instructions-view.tsx'
import { lockedSetup } from './locked-features.ts'
import { useSelectedConversation } from './selected-conversation.ts'
import { localSetupRows, localSetupTitle } from './setup-rows.ts'

export interface LocalPanelViewProps {
  store: LocalAgentWorkspaceStore
  agent: LocalAgentRecord
  conversations: LocalConversationsStore
  /** What the person writes as instructions, which outlives this view. */
  instructions: HeldText
  view: InspectorViewKey
  /** The view that was open before. */
  cameFrom: InspectorViewKey | null
  onShow: (view: InspectorViewKey) => void
  /** The person goes on in a conversation. */
  onOpened: () => void
  onDeleted: () => void
}

/** One view of the side panel of an agent on this computer. */
export function LocalPanelView(props: LocalPanelViewProps) {
  const { agent, view, cameFrom, onShow } = props
  if (view === 'threads') return <LocalConversationsView {...props} client={props.store.client} />
  if (view === 'automations') return <LocalAutomationsView {...props} />
  const rows = localSetupRows(agent)
  if (!isSetupView(view) || !rows[view]) {
    return (
      <SetupSectionList
        id={agent.id}
        rows={rows}
        returned={cameFrom !== null && isSetupView(cameFrom)}
        onOpen={onShow}
      />
    )
  }
  const back = () => {
    onShow('setup')
    focusSetupRow(agent.id, view)
  }
  return (
    <div key={view} className={mergeClassNames('flex flex-col gap-4 px-2', setupViewTransitions.forward)}>
      <SetupViewHeader title={localSetupTitle(view)} takesFocus={cameFrom !== null} onBack={back} />
      <SetupContent {...props} view={view} onClose={back} />
    </div>
  )
}

type SetupContentProps = Omit<LocalPanelViewProps, 'view'> & { view: SetupView; onClose: () => void }

function SetupContent(props: SetupContentProps) {
  const { store, agent, instructions, view, onClose, onDeleted } = props
  const conversation = useSelectedConversation(props.conversations)
  const lock = lockedSetup[view]
  if (lock !== undefined) return <CloudAgentRequiredNotice>{lock}</CloudAgentRequiredNotice>
  if (view === 'instructions') return <LocalInstructionsView saved={agent.instructions} held={instructions} />
  if (view === 'skills') return <ProjectSkills client={store.client} conversation={conversation} />
  if (view === 'apps') return <LocalIntegrations client={store.client} conversation={conversation} />
  return <LocalAgentSettingsForm {...{ store, agent, onClose, onDeleted }} modelOnly={view === 'model'} />
}
