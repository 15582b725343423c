import { useRef, useState } from 'react'
import type { UpdateStatus } from '#bridge/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { updateNeedsAction } from '#ui/base/common/update-needs-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { useMountEffect } from '#ui/base/kit/core/use-mount-effect.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { describeUpdate, type UpdateOutcome, updateOutcomes } from './update-wording.ts'

export interface UpdateButtonProps {
  /** Saves what a restart would lose. */
  beforeRestart: () => Promise<unknown>
}

/** Stands there only while an update waits for the person. */
export function UpdateButton({ beforeRestart }: UpdateButtonProps) {
  const [outcome, setOutcome] = useState<UpdateOutcome | null>(null)
  const { status, takeAnswer } = useUpdateStatus(() => setOutcome(null))
  const [isBusy, setIsBusy] = useState(false)
  if (!status || !updateNeedsAction(status)) return null

  const isReady = status.state === 'ready'
  const { label, title, detail, showsDetail } = describeUpdate(status, outcome)

  async function run(action: () => Promise<UpdateOutcome | null>) {
    setIsBusy(true)
    setOutcome(null)
    setOutcome(await action())
    setIsBusy(false)
  }

  async function install(): Promise<UpdateOutcome | null> {
    if (isReady) {
      try {
        await beforeRestart()
      } catch {
        return updateOutcomes.draftNotSaved
      }
    }
    try {
      if (!pageBridge.appUpdateInstall) return updateOutcomes.notInstalled
      await takeAnswer(pageBridge.appUpdateInstall)
      return null
    } catch {
      return updateOutcomes.notInstalled
    }
  }

  async function openInstaller(): Promise<UpdateOutcome> {
    try {
      if (!pageBridge.appUpdateInstaller) return updateOutcomes.installerNotOpened
      await pageBridge.appUpdateInstaller()
      return updateOutcomes.installerOpened
    } catch {
      return updateOutcomes.installerNotOpened
    }
  }

  return (
    <div className="flex min-w-0 flex-col items-end gap-1 group-data-collapsed/navigation:order-first group-data-collapsed/navigation:w-full group-data-collapsed/navigation:items-center">
      <Button
        variant="outline"
        size="compact"
        busy={isBusy}
        title={title}
        aria-label={detail ? `${label}. ${detail}` : label}
        onClick={() => void run(install)}
        className="max-w-full border-line-strong bg-transparent group-data-collapsed/navigation:w-control-sm group-data-collapsed/navigation:px-0"
      >
        <Icon
          icon={isReady ? iconRegistry.RotateCw : iconRegistry.Download}
          size="sm"
          className={mergeClassNames(isBusy && 'motion-safe:animate-ui-spin')}
        />
        <span className="truncate group-data-collapsed/navigation:hidden">{label}</span>
      </Button>
      {showsDetail && detail && (
        <p
          aria-hidden
          title={detail}
          className="line-clamp-2 text-end text-ui-xs text-pretty text-fg-muted group-data-collapsed/navigation:hidden"
        >
          {detail}
        </p>
      )}
      {status.state === 'error' && status.installerAvailable && (
        <Button
          variant="link"
          size="compact-xs"
          disabled={isBusy}
          title="Download Windows installer"
          aria-label="Download Windows installer"
          onClick={() => void run(openInstaller)}
          className="group-data-collapsed/navigation:hidden"
        >
          Download installer
        </Button>
      )}
      <VisuallyHidden role="status">{detail}</VisuallyHidden>
    </div>
  )
}

function useUpdateStatus(onPush: () => void) {
  const [status, setStatus] = useState<UpdateStatus | null>(null)
  const pushes = useRef(0)

  /** What the core pushed meanwhile is newer than the answer. */
  async function takeAnswer(ask: () => Promise<UpdateStatus>): Promise<void> {
    const pushesBefore = pushes.current
    const answer = await ask()
    if (pushes.current === pushesBefore) setStatus(answer)
  }

  useMountEffect(() => {
    const unsubscribe = pageBridge.onAppUpdate?.((pushed) => {
      pushes.current++
      setStatus(pushed)
      onPush()
    })
    // Without an answer there is nothing to offer yet; the next push tells.
    if (pageBridge.appUpdateStatus) takeAnswer(pageBridge.appUpdateStatus).catch(() => undefined)
    return unsubscribe
  })

  return { status, takeAnswer }
}
