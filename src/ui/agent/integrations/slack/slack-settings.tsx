import { useCallback, useEffect, useState } from 'react'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { type SlackSettings, slackSettings } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { AppLogo } from '../accounts/account-row.tsx'
import { ChannelFrame } from '../channel-frame.tsx'
import { AsYouPanel } from './as-you-panel.tsx'
import { BotSetup } from './bot/bot-setup.tsx'
import { ModeChooser } from './mode-chooser.tsx'
import { chosenWay, slackState, type SlackWay } from './summary.ts'
import { useAsYou } from './use-as-you.ts'
import { NotifyProvider } from './use-slack-change.ts'

/** How people reach the agent in Slack. */
export const SlackSettingsView = () => (
  <ChannelFrame title="Slack" failure="Could not load Slack." member="slack" read={slackSettings}>
    {(settings) => <SlackWithNotice settings={settings} />}
  </ChannelFrame>
)

/** Long enough to be read. */
const pinnedMs = 5000

/** Tells of a success until the Slack app is another one. */
function SlackWithNotice({ settings }: { settings: SlackSettings }) {
  const { version, connected } = settings.app
  const place = `${version} ${connected}`
  const [notice, setNotice] = useState<{ readonly message: string; readonly place: string } | null>(null)
  const notify = useCallback((message: string | null) => setNotice(message ? { message, place } : null), [place])
  const [passed, setPassed] = useState<typeof notice>(null)
  useEffect(() => {
    const timer = setTimeout(() => setPassed(notice), pinnedMs)
    return () => clearTimeout(timer)
  }, [notice])
  return (
    <NotifyProvider value={notify}>
      {notice?.place === place && (
        // At first, whoever pressed a button further down sees it too.
        <div className={notice === passed ? undefined : 'sticky top-0 z-10 rounded-lg bg-bg'}>
          <Callout role="status" tone="success" description={notice.message} />
        </div>
      )}
      <AgentSlack settings={settings} />
    </NotifyProvider>
  )
}

function AgentSlack({ settings }: { settings: SlackSettings }) {
  const { agent, data } = usePanelAgent()
  const { integrations } = data.inspector(agent.id)
  useEffect(() => {
    // Much of the set-up is done in the browser, from which the person comes back.
    const read = () => void integrations.utils.refetch()
    addEventListener('focus', read)
    return () => removeEventListener('focus', read)
  }, [integrations])
  const [chosenHere, setChosenHere] = useState<SlackWay | null>(null)
  const asYou = useAsYou()
  const { way, isStored } = chosenWay(settings, chosenHere)
  const { version } = settings.app
  return (
    <div className="flex flex-col gap-5">
      <div className="flex items-center gap-3">
        <AppLogo toolkit="slack" />
        <div className="min-w-0 flex-1">
          <Text as="h3" weight="medium">
            Slack
          </Text>
          <Text as="p" size="sm" tone="muted" breakWords>
            {slackState(settings, agent.name)}
          </Text>
        </div>
      </div>
      {settings.as_you && (
        <ModeChooser
          asYou={settings.as_you}
          way={way}
          isDisabled={isStored && asYou.pending}
          onChoose={(next) => {
            if (!isStored) setChosenHere(next)
            else if (next !== way) asYou.change({ mode: next })
          }}
        />
      )}
      {way === 'bot' && <BotSetup key={`${version} ${settings.can_publish}`} settings={settings} />}
      {way === 'you' && settings.as_you && <AsYouPanel settings={settings} asYou={settings.as_you} control={asYou} />}
      {way !== 'you' && asYou.error && <Callout tone="danger" description={asYou.error} />}
    </div>
  )
}
