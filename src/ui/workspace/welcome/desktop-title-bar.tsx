import type { Ref } from 'react'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { brandLogoUrl } from '#ui/base/kit/assets.ts'

export interface DesktopTitleBarProps {
  /** Gets the place for the buttons of the navigation. */
  slotRef: Ref<HTMLDivElement>
}

/** Windows leaves the bar to the application and only draws its own three buttons at the end. */
export function DesktopTitleBar({ slotRef }: DesktopTitleBarProps) {
  const { appInfo } = pageBridge
  if (appInfo?.platform !== 'win32') return null
  return (
    <header
      aria-label="Application title bar"
      className="desktop-drag relative z-31 flex h-[max(var(--spacing-titlebar),env(titlebar-area-height,0px))] w-[env(titlebar-area-width,calc(100%-140px))] shrink-0 items-center gap-2 ps-4 text-rail-fg"
    >
      <span
        role="img"
        aria-label={appInfo.name}
        className="size-4.5 shrink-0 bg-current"
        style={{ mask: `url("${brandLogoUrl}") center / contain no-repeat` }}
      />
      <span aria-hidden className="truncate text-ui-compact font-medium">
        {appInfo.name}
      </span>
      <div ref={slotRef} className="ms-2 flex items-center" />
    </header>
  )
}
