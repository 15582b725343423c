import { ScrollArea as Primitive } from '@base-ui/react/scroll-area'
import { type ComponentProps, type CSSProperties, useImperativeHandle, useRef } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { focusOutline, focusOutlineInside } from './core/states.ts'
import { followContentEnd } from './follow-content-end.ts'
import { Icon } from './icon.tsx'
import { ChevronDown } from './icons/registry.ts'

type BarLook = { autoHide?: boolean; timing?: 'default' | 'standard'; thumb?: 'thin' | 'wide' }

export type ScrollAreaProps = PartProps<typeof Primitive.Root> &
  BarLook & {
    scrollbars?: 'vertical' | 'horizontal' | 'both'
    fade?: 'none' | 'end' | 'both'
    fadeLength?: 'md' | 'lg'
    /** The label of a floating button that jumps to the end. */
    scrollToEnd?: string | undefined
    /** Stay at the end while the content grows, if the view stood there. */
    followEnd?: boolean
    viewportClassName?: string
    contentClassName?: string
    scrollbarClassName?: string
    viewportProps?: Omit<PartProps<typeof Primitive.Viewport>, 'style'> & { style?: CSSProperties }
  }

export function ScrollArea({
  scrollbars = 'vertical',
  autoHide = false,
  fade = 'none',
  fadeLength = 'lg',
  timing = 'default',
  thumb = 'thin',
  scrollToEnd,
  followEnd = false,
  viewportClassName,
  contentClassName,
  scrollbarClassName,
  viewportProps,
  className,
  children,
  ...props
}: ScrollAreaProps) {
  const viewport = useRef<HTMLDivElement>(null)
  useImperativeHandle(viewportProps?.ref, () => viewport.current as HTMLDivElement, [])
  const bar = { autoHide, timing, thumb, className: scrollbarClassName }
  return (
    <Primitive.Root
      data-slot="scroll-area"
      {...props}
      // A column, and as low as what is around it: so it also scrolls where only a maximum height is given.
      className={mergeClassNames('relative flex max-h-[inherit] min-h-0 min-w-0 flex-col overflow-hidden', className)}
    >
      <Primitive.Viewport
        data-slot="scroll-area-viewport"
        {...viewportProps}
        ref={viewport}
        style={{ maskImage: fadeMask(fade, scrollbars, fadeLength), ...viewportProps?.style }}
        className={mergeClassNames(
          'min-h-0 flex-auto overscroll-contain rounded-[inherit] [scrollbar-width:none]',
          focusOutlineInside,
          // What is focused or brought into view stands clear of the fade.
          fade !== 'none' && (fade === 'both' ? 'scroll-py-8' : 'scroll-pb-8'),
          scrollbars === 'vertical' && 'overflow-x-hidden!',
          scrollbars === 'horizontal' && 'overflow-y-hidden!',
          viewportClassName,
          viewportProps?.className,
        )}
      >
        <Primitive.Content
          ref={followEnd ? followContentEnd : undefined}
          style={scrollbars === 'vertical' ? { minWidth: 0 } : undefined}
          className={contentClassName}
        >
          {children}
        </Primitive.Content>
      </Primitive.Viewport>
      {scrollbars !== 'horizontal' && <ScrollBar orientation="vertical" {...bar} />}
      {scrollbars !== 'vertical' && <ScrollBar orientation="horizontal" {...bar} />}
      {scrollToEnd !== undefined && (
        <ScrollToEndButton label={scrollToEnd} onClick={() => scrollToEndOf(viewport.current)} />
      )}
      {scrollbars === 'both' && <Primitive.Corner aria-hidden />}
    </Primitive.Root>
  )
}

function ScrollBar({
  orientation = 'vertical',
  autoHide = false,
  timing = 'default',
  thumb = 'thin',
  className,
  ...props
}: PartProps<typeof Primitive.Scrollbar> & BarLook) {
  const vertical = orientation === 'vertical'
  const wide = thumb === 'wide'
  return (
    <Primitive.Scrollbar
      data-slot="scroll-area-scrollbar"
      {...props}
      orientation={orientation}
      className={mergeClassNames(
        'z-10 flex touch-none transition-opacity select-none motion-reduce:transition-none',
        timing === 'standard' ? 'duration-150 ease-standard' : 'duration-move ease-ui-out',
        wide ? 'p-px' : 'p-0.5',
        vertical && (wide ? 'w-2.5' : 'w-2'),
        !vertical && (wide ? 'h-2.5' : 'h-2'),
        autoHide && 'opacity-0 data-hovering:opacity-100 data-scrolling:opacity-100',
        className,
      )}
    >
      <Primitive.Thumb
        data-slot="scroll-area-thumb"
        className={mergeClassNames(
          'rounded-full',
          vertical ? 'w-full' : 'h-full',
          wide
            ? 'bg-line'
            : 'bg-line-strong transition-colors duration-hover ease-ui-out hover:bg-fg-subtle active:bg-fg-subtle motion-reduce:transition-none',
        )}
      />
    </Primitive.Scrollbar>
  )
}

/** Shows itself only while the root around it reports content beyond its lower edge. */
function ScrollToEndButton({ label, ...props }: ComponentProps<'button'> & { label: string }) {
  return (
    <button
      type="button"
      aria-label={label}
      {...props}
      className={mergeClassNames(
        'absolute inset-x-0 bottom-4 z-10 mx-auto grid size-control-md place-items-center rounded-md border border-line bg-bg text-fg shadow-lift-sm hover:bg-surface-hover',
        focusOutline,
        'pointer-events-none invisible translate-y-full scale-95 opacity-0 [[data-overflow-y-end]>&]:pointer-events-auto [[data-overflow-y-end]>&]:visible [[data-overflow-y-end]>&]:translate-y-0 [[data-overflow-y-end]>&]:scale-100 [[data-overflow-y-end]>&]:opacity-100',
        'transition-[opacity,scale,translate,visibility] duration-400 ease-ui-in motion-reduce:transition-none [[data-overflow-y-end]>&]:duration-200 [[data-overflow-y-end]>&]:ease-spring',
      )}
    >
      <Icon icon={ChevronDown} size="sm" />
    </button>
  )
}

function scrollToEndOf(viewport: HTMLElement | null) {
  const calm = matchMedia('(prefers-reduced-motion: reduce)').matches
  viewport?.scrollTo({ top: viewport.scrollHeight, behavior: calm ? 'instant' : 'smooth' })
}

/** A fade is never longer than the content hidden beyond its edge, so it is gone where the content ends. */
function fadeMask(fade: 'none' | 'end' | 'both', scrollbars: 'vertical' | 'horizontal' | 'both', length: 'md' | 'lg') {
  if (fade === 'none') return undefined
  const [axis, direction] = scrollbars === 'horizontal' ? ['x', 'to right'] : ['y', 'to bottom']
  const reach = (edge: 'start' | 'end') =>
    `min(${length === 'lg' ? 32 : 24}px, var(--scroll-area-overflow-${axis}-${edge}, 0px))`
  const start = fade === 'both' ? `transparent, black ${reach('start')}, ` : ''
  return `linear-gradient(${direction}, ${start}black calc(100% - ${reach('end')}), transparent)`
}
