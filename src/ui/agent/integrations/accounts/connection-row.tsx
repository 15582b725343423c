import { type ReactNode, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { integrationPresentation } from '#ui/conversation/integrations/presentation.ts'
import type { AppConnection } from '#ui/state/api/records.ts'
import { AppLogo, ExpandableAppRow } from './account-row.tsx'
import { tryAskingPrompts } from './prompts.ts'
import { accessExplanation, connectionDetail, verifiedAccountLabel } from './texts.ts'

export interface ConnectionRowProps {
  connection: AppConnection
  agentName: string
  isPrivateAgent: boolean
  isBusy: boolean
  canManage: boolean
  /** The person has just used its switch, which may have moved the row to another list. */
  isFollowed: boolean
  onToggle: (isOn: boolean) => void
  /** Without it, the examples can only be read. */
  onTry: ((prompt: string) => void) | undefined
  /** The way to the account's own settings. */
  manageAccount: ReactNode
}

/** An account that works, with the switch that gives it to the agent. */
export function ConnectionRow(props: ConnectionRowProps) {
  const { connection, agentName, isPrivateAgent, isBusy, canManage, isFollowed, onToggle, onTry, manageAccount } = props
  const { access, enabled = false, can_enable: canEnable, toolkit, name } = connection
  const hasSwitch = access !== 'paused' && access !== 'not_allowed' && !connection.slack_as_you
  const label = verifiedAccountLabel(connection)
  const control = useRef<HTMLElement>(null)
  const follow = useEffectEvent(() => {
    if (isFollowed && document.activeElement === document.body) control.current?.focus()
  })
  useLayoutEffect(() => follow(), [])
  return (
    <ExpandableAppRow
      logo={<AppLogo toolkit={toolkit} />}
      name={name}
      detail={connectionDetail(connection, isPrivateAgent)}
      control={
        hasSwitch && (
          <Switch
            ref={control}
            tone="neutral"
            aria-label={`Let ${agentName} use ${name}`}
            aria-busy={isBusy || undefined}
            checked={enabled}
            disabled={isBusy || !canManage || (!enabled && !canEnable)}
            onCheckedChange={onToggle}
          />
        )
      }
    >
      <Text as="p" className="text-ui-compact text-pretty wrap-anywhere">
        {accessExplanation(connection, agentName)}
      </Text>
      <ToolkitDetails toolkit={toolkit} onTry={enabled ? onTry : undefined} />
      {(label || manageAccount) && (
        <Text as="p" tone="muted" className="flex flex-wrap items-center gap-x-2 text-ui-compact">
          {label && <span className="wrap-anywhere">Signed in as {label}</span>}
          {manageAccount}
        </Text>
      )}
    </ExpandableAppRow>
  )
}

const promptLook = 'rounded-full border border-line px-2.5 py-0.5 text-start text-ui-compact text-pretty'

function ToolkitDetails({ toolkit, onTry }: { toolkit: string; onTry: ((prompt: string) => void) | undefined }) {
  const prompts = tryAskingPrompts(toolkit)
  const title = onTry ? 'Try asking' : 'You could ask'
  const description = integrationPresentation(toolkit)?.description
  return (
    <>
      {description && (
        <Text as="p" tone="muted" className="text-ui-compact">
          {description}
        </Text>
      )}
      {prompts.length > 0 && (
        <div className="flex flex-col gap-1.5">
          <Text as="p" size="sm" tone="subtle" aria-hidden>
            {title}
          </Text>
          <ul aria-label={title} className="flex flex-col items-start gap-1.5">
            {prompts.map((prompt) => (
              <li key={prompt} className="max-w-full">
                {onTry ? (
                  <Button
                    variant="outline"
                    size="compact"
                    multiline
                    className={mergeClassNames(promptLook, 'font-normal')}
                    onClick={onFirstClick(() => onTry(prompt))}
                  >
                    {prompt}
                  </Button>
                ) : (
                  <Text as="p" tone="subtle" className={promptLook}>
                    {prompt}
                  </Text>
                )}
              </li>
            ))}
          </ul>
        </div>
      )}
    </>
  )
}
