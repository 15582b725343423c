import { type ReactNode, type Ref, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import type { FollowEnd } from './follow-end.ts'

export interface MessageScrollerProps {
  label: string
  followEnd: FollowEnd
  /** Fades what passes under the header of the screen. */
  topFade: boolean
  viewportRef: Ref<HTMLDivElement>
  className?: string
  children: ReactNode
}

/** The scrolling column of a conversation. */
export function MessageScroller({ label, followEnd, topFade, viewportRef, className, children }: MessageScrollerProps) {
  const column = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const content = column.current
    const container = content?.closest<HTMLElement>('[data-slot=scroll-area-viewport]')
    return content && container ? followEnd.attach(container, content) : undefined
  }, [followEnd])
  return (
    <ScrollArea
      autoHide
      timing="standard"
      // Each report of hidden content makes React search all rows for who reads it. Of that below, nobody does.
      overflowEdgeThreshold={{ yEnd: Infinity }}
      data-top-fade={topFade || undefined}
      className="agent-transcript-scroller peer/scroller size-full"
      viewportProps={{
        ref: viewportRef,
        role: 'region',
        'aria-label': label,
        tabIndex: 0,
        // What the keyboard reaches comes to stand clear of the fades and the working line.
        style: { scrollPaddingBlock: `${topFade ? '5rem' : '1rem'} 4rem` },
      }}
      // Nothing that is too wide can move the view aside.
      contentClassName="min-h-full flex flex-col overflow-clip"
    >
      <div ref={column} className={mergeClassNames('flex grow flex-col justify-end will-change-transform', className)}>
        {children}
      </div>
    </ScrollArea>
  )
}

export function ScrollToEndButton({ followEnd, className }: { followEnd: FollowEnd; className?: string }) {
  const isFollowing = useSyncExternalStore(followEnd.subscribe, followEnd.getSnapshot)
  return (
    <IconButton
      icon={iconRegistry.ArrowDown}
      label="Scroll to end"
      variant="floating"
      shape="circle"
      inert={isFollowing}
      className={mergeClassNames(
        'absolute inset-x-0 mx-auto bg-raised shadow-menu transition-[opacity,scale] duration-move ease-ui-out motion-reduce:transition-none',
        isFollowing && 'scale-90 opacity-0',
        className,
      )}
      onClick={() => followEnd.follow()}
    />
  )
}

/** Tells the element around a footer how high the footer is, so that the column can end above it. */
export function observeFooterHeight(footer: HTMLElement | null): (() => void) | undefined {
  const parent = footer?.parentElement
  if (!footer || !parent) return undefined
  const property = '--agents-transcript-footer-height'
  const publish = () => parent.style.setProperty(property, `${footer.offsetHeight}px`)
  const observer = new ResizeObserver(publish)
  publish()
  observer.observe(footer)
  return () => {
    observer.disconnect()
    parent.style.removeProperty(property)
  }
}
