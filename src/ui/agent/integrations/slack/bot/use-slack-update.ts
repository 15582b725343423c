import { useRef, useState } from 'react'
import type { FieldErrors } from '#shared/api-error.ts'
import { checked, slackAnswer, type SlackSettings } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../../panel/use-panel-agent.ts'
import { useSlackChange } from '../use-slack-change.ts'

export const botMention = ({ app }: SlackSettings): string => `@${app.bot_name ?? 'Quillmar'}`

export type SlackUpdate =
  | { readonly action: 'reply_places'; readonly reply_places: readonly string[] }
  | {
      readonly action: 'connect'
      readonly channel: string
      readonly handle: string
      readonly icon_emoji: string
      readonly allow_slack_connect: boolean
    }
  | { readonly action: 'disconnect'; readonly channel: string }
  | { readonly action: 'slack_connect'; readonly channel: string; readonly allow_slack_connect: boolean }

/** What every form of the bot works with. */
export interface SlackFormProps {
  settings: SlackSettings
  isSaving: boolean
  fieldErrors: FieldErrors
  update: (change: SlackUpdate) => Promise<boolean>
}

/** Sends changes so that one whose answer was lost counts once when it is sent again. */
export function useSlackUpdate() {
  const { api, call } = usePanelAgent()
  const { run, ...state } = useSlackChange('Unable to update Slack. Try again.')
  const [updateCount, setUpdateCount] = useState(0)
  const countUpdate = () => setUpdateCount((count) => count + 1)
  const unconfirmed = useRef<{ readonly fingerprint: string; readonly key: string } | null>(null)
  return {
    ...state,
    /** How many changes the service has taken. */
    updateCount,
    update: (body: SlackUpdate) =>
      run(async () => {
        const fingerprint = JSON.stringify(body)
        if (unconfirmed.current?.fingerprint !== fingerprint)
          unconfirmed.current = { fingerprint, key: crypto.randomUUID() }
        const { key } = unconfirmed.current
        const { message } = checked(
          slackAnswer,
          await api.integrations.updateSlack({ ...call, key, body: { ...body } }),
        )
        unconfirmed.current = null
        return message
      }, countUpdate),
  }
}
