import { useState } from 'react'
import { checked, slackAnswer } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { useOpenAuthorization } from '../connect/use-connect-flow.ts'
import { useSlackChange } from './use-slack-change.ts'

export interface AsYouControl {
  readonly pending: boolean
  readonly error: string | null
  /** The person was sent to Slack, and may be there still. */
  readonly isSignInOpen: boolean
  connect(): void
  checkAgain(): void
  disconnect(): void
  change(body: AsYouChange): void
}

export type AsYouChange =
  | { readonly mode: 'bot' | 'you' }
  | { readonly confirm_before_sending: boolean }
  | { readonly show_sent_using: boolean }

/** What a person decides about an agent that posts with their own Slack account. */
export function useAsYou(): AsYouControl {
  const { api, call } = usePanelAgent()
  const openAuthorization = useOpenAuthorization()
  const { pending, error, run } = useSlackChange('Could not update Slack.')
  const [isSignInOpen, setIsSignInOpen] = useState(false)
  const send = (body: object) => api.integrations.updateSlackAsYou({ ...call, body: { ...body } })
  const change = (body: object, saved?: () => void) =>
    void run(async () => {
      await send(body)
      return undefined
    }, saved)
  return {
    pending,
    error,
    isSignInOpen,
    connect: () =>
      void run(async () => {
        let address: string | null = null
        setIsSignInOpen(false)
        await openAuthorization(async () => {
          const answer = checked(slackAnswer, await send({ action: 'connect', callback: 'app' }))
          return (address = answer.redirect_url ?? null)
        })
        setIsSignInOpen(address !== null)
        return undefined
      }),
    checkAgain: () =>
      void run(
        async () => undefined,
        () => setIsSignInOpen(false),
      ),
    disconnect: () => change({ action: 'disconnect' }, () => setIsSignInOpen(false)),
    change,
  }
}
