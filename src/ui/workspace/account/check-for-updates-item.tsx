import { useState } from 'react'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { MenuItem, MenuText } from '#ui/base/kit/menu.tsx'
import { updateStatusText } from './update-status-text.ts'

/** In line with the label above. */
const besideIcon = 'ps-[calc(var(--menu-row-px)+var(--spacing-icon-md)+var(--menu-row-gap))] pt-0'

const failure = 'Could not check for updates. Try again.'

export function CheckForUpdatesItem() {
  const [isChecking, setIsChecking] = useState(false)
  const [result, setResult] = useState('')

  async function check() {
    setIsChecking(true)
    setResult('')
    try {
      const status = await pageBridge.appUpdateCheck?.()
      setResult(status ? updateStatusText(status) : failure)
    } catch {
      setResult(failure)
    }
    setIsChecking(false)
  }

  return (
    <>
      <MenuItem
        closeOnClick={false}
        disabled={isChecking}
        icon={
          <Icon
            icon={iconRegistry.RefreshCw}
            className={mergeClassNames(isChecking && 'motion-safe:animate-ui-spin')}
          />
        }
        onClick={() => void check()}
      >
        {isChecking ? 'Checking for updates…' : 'Check for updates'}
      </MenuItem>
      <div role="status">{result && <MenuText className={besideIcon}>{result}</MenuText>}</div>
    </>
  )
}
