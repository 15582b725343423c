import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { shortcutLetter } from '#shared/page-stream/keys.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { ComputerConnection } from '#ui/state/api/agent-computer-records.ts'
import { connectScreen, type ScreenConnection, type ScreenStatus } from './screen-connection.ts'

export interface DesktopScreenProps {
  /** The one that this screen was made for. */
  connection: ComputerConnection
  resizeSession: boolean
  status: ScreenStatus
  label: string
  hintId: string
  onStatus: (status: ScreenStatus) => void
  /** The keyboard is to leave the computer. */
  onLeave: () => void
}

/** The screen of the agent's computer. It takes the mouse and the keyboard while it is connected. */
export function DesktopScreen({ connection, resizeSession, status, onStatus, onLeave, ...props }: DesktopScreenProps) {
  const container = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const screen = useRef<ScreenConnection>(null)
  const mayResize = useRef(resizeSession)
  const hasShift = useRef(false)
  const [hasRefused, setHasRefused] = useState(false)
  const { connected, error } = status

  useEffect(() => {
    mayResize.current = resizeSession
    screen.current?.fit()
  }, [resizeSession])

  useEffect(() => {
    const { url = '', credentials, platform } = connection
    const opened = connectScreen({
      ...{ url, credentials, onStatus, container: container.current! },
      platform: platform === 'macos' ? 'macos' : 'linux',
      mayResize: () => mayResize.current,
    })
    screen.current = opened
    return opened.close
  }, [connection, onStatus])

  function endPaste() {
    hasShift.current = false
    if (field.current) field.current.value = ''
    screen.current?.focus()
  }

  function takeKeys(event: KeyboardEvent) {
    const { ctrlKey, metaKey, altKey, shiftKey, code } = event
    if (ctrlKey && shiftKey && code === 'Space') {
      event.preventDefault()
      event.stopPropagation()
      screen.current?.keyboard?.releaseFocus()
      onLeave()
    } else if (connected && (ctrlKey || metaKey) && !altKey && shortcutLetter(event) === 'V') {
      // The platform pastes into the field, which hands the text on.
      event.stopPropagation()
      hasShift.current = shiftKey
      field.current?.focus()
    }
  }

  return (
    <div className="flex min-h-0 flex-1 flex-col px-2">
      <div
        role="application"
        aria-label={props.label}
        aria-describedby={props.hintId}
        onKeyDownCapture={takeKeys}
        onKeyUpCapture={(event) => event.target === field.current && endPaste()}
        onPasteCapture={(event) => {
          event.preventDefault()
          event.stopPropagation()
          const text = event.clipboardData.getData('text/plain')
          setHasRefused(screen.current?.keyboard?.pasteText(text, hasShift.current) === 'unsupported')
          endPaste()
        }}
        onBlurCapture={(event) => {
          const isInside = event.currentTarget.contains(event.relatedTarget)
          if (!isInside) screen.current?.keyboard?.releaseFocus()
        }}
        className={mergeClassNames(
          'relative min-h-0 flex-1 overflow-hidden rounded-md bg-surface-sunken ring-1 ring-line-soft',
          connected && 'ring-2 ring-tone-warning',
        )}
      >
        <div ref={container} className="absolute inset-0" />
        <textarea
          ref={field}
          tabIndex={-1}
          aria-label="Paste into computer"
          className="absolute start-0 top-0 size-px resize-none border-0 p-0 opacity-0"
        />
        {!connected && (
          <Text as="p" tone="muted" className="absolute inset-0 grid place-items-center bg-bg/80">
            {error ? 'Connection unavailable' : 'Connecting to the computer…'}
          </Text>
        )}
      </div>
      {hasRefused && (
        <FailureText className="px-2 pt-2">This computer can’t paste some of those characters.</FailureText>
      )}
    </div>
  )
}
