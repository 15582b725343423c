import { type MouseEvent, type RefObject, useState } from 'react'
import type { BrowserCommand, BrowserPage } from '#bridge/records.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { InputBase } from '#ui/base/kit/input.tsx'
import { Spinner } from '#ui/base/kit/spinner.tsx'

export interface PageToolbarProps {
  page: BrowserPage
  address: RefObject<HTMLInputElement | null>
  onGo: (address: string) => void
  onCommand: (command: BrowserCommand) => void
  onOpenExternal: (url: string) => void
  /** Hands the focus to the page. */
  onLeave: () => void
}

export function PageToolbar({ page, address, onGo, onCommand, onOpenExternal, onLeave }: PageToolbarProps) {
  /** What is typed stays until the page goes elsewhere. */
  const [typed, setTyped] = useState<{ readonly url: string; readonly text: string } | null>(null)
  if (typed && typed.url !== page.url) setTyped(null)
  const text = typed?.text ?? page.url
  const hasPage = page.url !== ''
  const order = (command: BrowserCommand) => (event: MouseEvent) => {
    onCommand(command)
    // Whoever walks through the buttons by keyboard stays among them.
    if (event.detail > 0) onLeave()
  }
  return (
    <div className="flex h-9 shrink-0 items-center gap-0.5 px-3">
      <IconButton
        icon={iconRegistry.ArrowLeft}
        label="Back"
        size="compact"
        disabled={!page.canGoBack}
        onClick={order('back')}
      />
      <IconButton
        icon={iconRegistry.ArrowRight}
        label="Forward"
        size="compact"
        disabled={!page.canGoForward}
        onClick={order('forward')}
      />
      <IconButton
        icon={page.loading ? <Spinner size="sm" label={null} /> : iconRegistry.RotateCw}
        label={page.loading ? 'Stop loading' : 'Reload page'}
        size="compact"
        disabled={!hasPage}
        onClick={order(page.loading ? 'stop' : 'reload')}
      />
      <form
        className="relative mx-1.5 min-w-0 flex-1"
        onSubmit={(event) => {
          event.preventDefault()
          onGo(text)
        }}
      >
        <InputBase
          ref={address}
          aria-label="Browser address"
          placeholder="Enter a website address"
          autoComplete="off"
          spellCheck={false}
          value={text}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => setTyped({ url: page.url, text: event.currentTarget.value })}
          onKeyDown={(event) => event.key === 'Escape' && setTyped(null)}
          className="peer h-control-md w-full truncate rounded-md bg-surface ps-3 pe-8 text-ui-compact outline-none placeholder:text-fg-subtle focus-visible:ring-2 focus-visible:ring-focus-input"
        />
        <span
          aria-hidden
          className="pointer-events-none absolute inset-y-0 end-3 hidden items-center text-ui-sm text-fg-subtle peer-focus:flex"
        >
          ↵
        </span>
      </form>
      <IconButton
        icon={iconRegistry.Code}
        label="Developer tools"
        size="compact"
        disabled={!hasPage}
        onClick={order('devtools')}
      />
      {hasPage && (
        <IconButton
          icon={iconRegistry.ExternalLink}
          label="Open in external browser"
          size="compact"
          onClick={() => onOpenExternal(page.url)}
        />
      )}
    </div>
  )
}
