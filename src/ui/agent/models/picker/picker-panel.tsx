import { useState } from 'react'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { useMountEffect } from '#ui/base/kit/core/use-mount-effect.ts'
import { RefreshCw, Zap } from '#ui/base/kit/icons/registry.ts'
import { Spinner } from '#ui/base/kit/spinner.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { SubscriptionProfile } from '#ui/state/api/records.ts'
import type { ModelSelection, Speed } from '#ui/state/delivery/types.ts'
import { accountName } from '../plans/account-row.tsx'
import { PersonalPlanPrivacyNotice } from '../plans/privacy-notice.tsx'
import { PlanSetup } from '../plans/plan-setup.tsx'
import type { PlanControl } from '../plans/use-plan-control.ts'
import {
  isPlanProvider,
  isSigningIn,
  type ModelSource,
  planNames,
  type PlanProvider,
  sourceNames,
} from '../providers.ts'
import { choiceKey, modelRows, type ModelRow } from '../rows.ts'
import { activeModel, type ModelState, selectionOfChoice } from '../selection.ts'
import { nextSpeed, offersSpeed, speedButtonTitle } from '../speeds.ts'
import { EffortControl } from './effort-control.tsx'
import { ModelList } from './model-list.tsx'
import { panelContent } from './panel-content.ts'
import { PlanEffort } from './plan-effort.tsx'
import { SourceList } from './source-list.tsx'
import { ModelSwitchPending } from './switch-pending.tsx'

export interface PickerPanelProps extends ModelState {
  speed: Speed
  disabled: boolean
  plans: PlanControl
  onChange: (selection: ModelSelection) => void
  onSpeedChange: (speed: Speed) => void
  onClose: () => void
}

/** Chooses the model and who pays for it. Made anew each time that the picker opens. */
export function PickerPanel(props: PickerPanelProps) {
  const { plans, choices, defaultModel } = props
  const active = activeModel(props)
  const activeSource: ModelSource = active.plan ?? 'quillmar'
  const isInSignIn = plans.data !== null && isSigningIn(plans.data)
  const [source, setSource] = useState<ModelSource>(() =>
    isInSignIn && isPlanProvider(plans.signInProvider) ? plans.signInProvider : activeSource,
  )
  const [isSetupAsked, setIsSetupAsked] = useState(false)
  /** The model that the agent is being switched to. */
  const [switching, setSwitching] = useState<ModelRow | null>(null)
  /** A change that was begun before the picker opened. */
  const [isEarlierPending, setIsEarlierPending] = useState(plans.pending)
  if (isEarlierPending && !plans.pending) setIsEarlierPending(false)
  const [hasFailed, setHasFailed] = useState(false)
  const [isRefreshing, setIsRefreshing] = useState(false)
  const isBusy = plans.pending || switching !== null
  // A change would end the refresh.
  const disabled = props.disabled || (isRefreshing && source !== 'quillmar')
  const content = panelContent(source, plans.data, isSetupAsked)
  useMountEffect(() => {
    if (!plans.pending) void plans.controller.load()
  })

  async function pick(row: ModelRow) {
    if (disabled || isBusy) return
    setHasFailed(false)
    if (source !== 'quillmar') {
      if (source === active.plan && row.key === defaultModel?.model) return props.onClose()
      return change(row, () => plans.controller.select(source, row.key))
    }
    const choice = choices.find((one) => one.available && choiceKey(one) === row.key)
    if (!choice) return
    const apply = () => {
      props.onChange(selectionOfChoice(choice))
      const keepsSpeed = choice.provider === active.selection?.provider && offersSpeed(choice, props.speed)
      if (!keepsSpeed && props.speed !== 'regular') props.onSpeedChange('regular')
      return Promise.resolve(true)
    }
    if (!active.plan) {
      void apply()
      return props.onClose()
    }
    // What the person picked counts only once the plan is out of the way.
    await change(row, async () => (await plans.controller.switchToQuillmar()) && apply())
  }

  async function change(row: ModelRow, run: () => Promise<boolean>) {
    setSwitching(row)
    const isDone = await run()
    setSwitching(null)
    if (isDone) props.onClose()
    else setHasFailed(true)
  }

  async function refreshModels(provider: PlanProvider) {
    setIsRefreshing(true)
    const isDone = await plans.controller.refreshModels(provider)
    setIsRefreshing(false)
    return isDone
  }

  const show = (next: ModelSource) => {
    setSource(next)
    setIsSetupAsked(false)
    setHasFailed(false)
  }

  const rows = modelRows(source, choices, plans.data)
  const selectedKey = () => {
    if (source !== activeSource) return null
    return source === 'quillmar' ? (active.choice ? choiceKey(active.choice) : null) : (defaultModel?.model ?? null)
  }

  return (
    <div ref={keepFocusInside} className="flex h-[min(26rem,var(--available-height))] min-h-0">
      <SourceList
        shown={source}
        active={activeSource}
        plans={plans}
        // Only a plan shows the sign-in, so the way to one has to stay open.
        locked={isBusy || (isInSignIn && source !== 'quillmar')}
        onShow={show}
      />
      <div className="flex min-w-0 flex-1 flex-col">
        {content === 'private' && <PersonalPlanPrivacyNotice provider={source as PlanProvider} plans={plans} />}
        {content === 'loading' && <PlanLoading provider={source as PlanProvider} plans={plans} />}
        {content === 'setup' && (
          <PlanSetup
            key={source}
            provider={source as PlanProvider}
            plans={plans}
            onDone={isSetupAsked ? () => setIsSetupAsked(false) : undefined}
          />
        )}
        {content === 'models' && (
          <>
            {source !== 'quillmar' && (
              <PlanHeader
                provider={source}
                plans={plans}
                disabled={isBusy}
                isRefreshing={isRefreshing}
                onRefresh={() => refreshModels(source)}
                onManage={() => setIsSetupAsked(true)}
              />
            )}
            <ModelList
              key={source}
              rows={rows}
              selectedKey={selectedKey()}
              pendingKey={switching?.key ?? null}
              disabled={disabled || isBusy}
              onPick={(row) => void pick(row)}
            />
            <div className="flex flex-col gap-2 border-t border-line p-2.5">
              {(hasFailed || (plans.data && plans.error)) && (
                <Callout tone="danger" description={plans.error ?? 'Couldn’t change the plan. Try again.'} />
              )}
              {switching || isEarlierPending ? (
                <ModelSwitchPending model={switching?.label ?? null} onCheck={() => void plans.controller.load()} />
              ) : (
                <Footer {...props} disabled={disabled} source={source} isActive={source === activeSource} />
              )}
            </div>
          </>
        )}
      </div>
    </div>
  )
}

function Footer({ source, isActive, ...props }: PickerPanelProps & { source: ModelSource; isActive: boolean }) {
  const { choice, levels, effort } = activeModel(props)
  if (!isActive) {
    return (
      <Text as="p" size="sm" tone="muted" align="center">
        {source === 'quillmar'
          ? 'Choose a model to switch to Quillmar usage.'
          : `Choose a model to switch to your ${sourceNames[source]} plan.`}
      </Text>
    )
  }
  if (source !== 'quillmar') return <PlanEffort provider={source} plans={props.plans} disabled={props.disabled} />
  if (!choice) return null

  const { speed, disabled, onChange, onSpeedChange } = props
  const setEffort = (reasoning: string) => onChange({ provider: choice.provider, model: choice.model, reasoning })
  const toggleSpeed = () => {
    // The speed belongs to a model, so the model has to be chosen, and not only the default.
    if (speed === 'regular') onChange({ ...selectionOfChoice(choice), ...(effort && { reasoning: effort }) })
    onSpeedChange(nextSpeed(choice, speed))
  }
  return (
    <div className="flex items-end gap-2">
      <div className="min-w-0 flex-1">
        {levels.length > 0 && (
          <EffortControl
            levels={levels}
            effort={effort}
            defaultEffort={choice.default_reasoning ?? null}
            disabled={disabled}
            onChange={setEffort}
          />
        )}
      </div>
      <IconButton
        icon={Zap}
        size="compact"
        label={speed === 'ultrafast' ? 'Ultrafast mode' : 'Fast mode'}
        title={speedButtonTitle(choice, speed)}
        pressed={speed !== 'regular'}
        disabled={disabled || (speed === 'regular' && !offersSpeed(choice, 'fast'))}
        onClick={toggleSpeed}
      />
    </div>
  )
}

function PlanLoading({ provider, plans }: { provider: PlanProvider; plans: PlanControl }) {
  return (
    <div className="m-auto flex flex-col items-center gap-3 p-4 text-center">
      <Text as="h3" size="lg" weight="medium">
        {planNames[provider]}
      </Text>
      <Text as="p" role="status" tone="muted">
        {plans.error ? 'Couldn’t load your plans.' : 'Loading your plans…'}
      </Text>
      {plans.error && (
        <>
          <Text as="p" size="sm" tone="muted" breakWords>
            {plans.error}
          </Text>
          <Button variant="outline" size="compact" onClick={() => void plans.controller.load()}>
            Try again
          </Button>
        </>
      )}
    </div>
  )
}

interface PlanHeaderProps {
  provider: PlanProvider
  plans: PlanControl
  disabled: boolean
  isRefreshing: boolean
  /** False after a failure. */
  onRefresh: () => Promise<boolean>
  onManage: () => void
}

const refreshTexts = {
  running: 'Refreshing models…',
  done: 'Models refreshed.',
  failed: 'Couldn’t refresh models. Try again.',
}

function PlanHeader({ provider, plans: { data }, disabled, isRefreshing, onRefresh, onManage }: PlanHeaderProps) {
  const [outcome, setOutcome] = useState<'done' | 'failed' | null>(null)
  const refresh = isRefreshing ? 'running' : outcome
  const selected: SubscriptionProfile | undefined = data?.profiles?.find(
    (profile) => profile.provider === provider && profile.id === data.selection?.profile_id,
  )
  const label = selected ? (selected.email ?? accountName(selected)) : 'Manage accounts'
  return (
    <div className="flex flex-col border-b border-line px-1.5 py-1">
      <div className="flex items-center gap-1">
        <Button
          variant="ghost"
          size="compact"
          aria-label={`${label} · Manage ${planNames[provider]} accounts`}
          onClick={onManage}
          className="min-w-0"
        >
          <span className="truncate">{label}</span>
        </Button>
        <span className="flex-1" />
        <IconButton
          icon={isRefreshing ? <Spinner size="sm" label={null} /> : RefreshCw}
          size="compact"
          label="Refresh models"
          disabled={disabled || isRefreshing}
          onClick={() => void onRefresh().then((isDone) => setOutcome(isDone ? 'done' : 'failed'))}
        />
      </div>
      {refresh && (
        <Text as="p" role="status" size="sm" tone={refresh === 'failed' ? 'danger' : 'muted'} className="px-2.5 pb-1">
          {refreshTexts[refresh]}
        </Text>
      )}
    </div>
  )
}
