import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext'
import {
  $getSelection,
  BEFORE_INPUT_COMMAND,
  BLUR_COMMAND,
  COMMAND_PRIORITY_CRITICAL,
  COMMAND_PRIORITY_LOW,
  COMMAND_PRIORITY_NORMAL,
  KEY_ARROW_DOWN_COMMAND,
  KEY_ARROW_UP_COMMAND,
  KEY_BACKSPACE_COMMAND,
  KEY_DOWN_COMMAND,
  KEY_ENTER_COMMAND,
  KEY_ESCAPE_COMMAND,
  KEY_TAB_COMMAND,
  type LexicalCommand,
  mergeRegister,
  SKIP_SELECTION_FOCUS_TAG,
} from 'lexical'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { $findTrigger, $insertSuggestion } from './insert-suggestion.ts'
import type { SuggestionLine } from './suggestion-cache.ts'
import type { MentionTrigger, TriggerPrefix, TriggerRules } from './trigger.ts'

const menuKeys = [
  KEY_ARROW_DOWN_COMMAND,
  KEY_ARROW_UP_COMMAND,
  KEY_BACKSPACE_COMMAND,
  KEY_ENTER_COMMAND,
  KEY_ESCAPE_COMMAND,
  KEY_TAB_COMMAND,
] as LexicalCommand<KeyboardEvent | null>[]

/** How long an early Enter waits for the suggestions. After that, as with a second press, the text is meant as it stands. */
const longestEnterWait = 1000

const writingKeys = new Set(['AltGraph', 'Backspace', 'CapsLock', 'Compose', 'Dead', 'Enter', 'Shift'])

/** Other keys leave the place where the person writes, change the text around it, or belong to an input method. */
const isWriting = ({ key, shiftKey }: KeyboardEvent) =>
  key.length === 1 || (writingKeys.has(key) && !(key === 'Enter' && shiftKey))

type OpenTrigger = Pick<MentionTrigger, 'prefix' | 'query' | 'start'>

const isSame = (a: OpenTrigger | null, b: OpenTrigger | null) =>
  a?.prefix === b?.prefix && a?.query === b?.query && a?.start === b?.start

/** The last letter before an early Enter may not be part of the query yet. */
const isSamePlace = (a: OpenTrigger | null, b: OpenTrigger | null) =>
  a !== null && a.prefix === b?.prefix && a.start === b.start

/** The trigger at the caret, while its menu is to be shown. */
export function useOpenTrigger({ prefixes, ...rules }: TriggerRules & { prefixes: readonly TriggerPrefix[] }) {
  const [editor] = useLexicalComposerContext()
  const [open, setOpen] = useState<OpenTrigger | null>(null)
  /** Where the trigger stands whose menu the person has closed. */
  const closedAt = useRef<number | null>(null)

  const follow = useEffectEvent(() => {
    if (editor.isComposing()) return
    const found = editor.isEditable() ? editor.read('latest', () => $findTrigger(rules)?.trigger) : undefined
    const trigger = found && prefixes.includes(found.prefix) ? found : null
    if (closedAt.current !== trigger?.start) closedAt.current = null
    const next = closedAt.current === null ? trigger : null
    setOpen((current) => (isSame(current, next) ? current : next))
  })

  useEffect(
    () =>
      mergeRegister(
        editor.registerUpdateListener(() => follow()),
        editor.registerEditableListener(() => follow()),
        editor.registerCommand(
          BLUR_COMMAND,
          () => {
            setOpen(null)
            return false
          },
          COMMAND_PRIORITY_LOW,
        ),
      ),
    [editor],
  )

  const close = () => {
    closedAt.current = open?.start ?? null
    setOpen(null)
  }
  return { open, close }
}

/** The keys of an open menu. With Shift they belong to the text. */
export function useMenuKeys({
  open,
  close,
  suggestions,
  search,
  rules,
}: {
  open: OpenTrigger | null
  close: () => void
  suggestions: readonly ComposerSuggestion[]
  /** While it is loading, more suggestions may come. */
  search: SuggestionLine['status']
  rules: TriggerRules
}) {
  const [editor] = useLexicalComposerContext()
  const [marked, setMarked] = useState({ of: open, index: 0 })
  const enteredAhead = useRef<OpenTrigger | null>(null)
  /** Letters that came after that Enter. They wait with it. */
  const writtenAhead = useRef('')
  const enterTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const last = suggestions.length - 1
  const activeIndex = marked.of === open ? Math.min(marked.index, last) : Math.min(0, last)

  const choose = (suggestion: ComposerSuggestion) => {
    if (open) editor.update(() => $insertSuggestion(suggestion, open.prefix, rules))
  }

  /** Puts what was written since behind the suggestion, or behind the text as it stands. */
  const $writeOn = (suggestion: ComposerSuggestion | undefined) => {
    const written = writtenAhead.current.replace(/^ /, '')
    writtenAhead.current = ''
    if (suggestion && open) $insertSuggestion(suggestion, open.prefix, rules)
    $getSelection()?.insertRawText(suggestion ? written : ` ${written}`)
  }

  // Whoever types fast has pressed Enter before the list was there. Now it is clear what that means.
  const enterAgain = useEffectEvent(() => {
    clearTimeout(enterTimer.current)
    const isMeant = isSamePlace(enteredAhead.current, open)
    if (writtenAhead.current) {
      const writeOn = () => $writeOn(isMeant ? suggestions[activeIndex] : undefined)
      editor.update(writeOn, { discrete: true, tag: SKIP_SELECTION_FOCUS_TAG })
    } else if (isMeant) {
      const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })
      editor.getRootElement()?.dispatchEvent(enter)
    }
    enteredAhead.current = null
  })

  const holdBack = useEffectEvent((event: InputEvent): boolean => {
    if (!isSamePlace(enteredAhead.current, open) || event.inputType !== 'insertText' || !event.data) return false
    writtenAhead.current += event.data
    event.preventDefault()
    return true
  })

  /** Whatever comes next finds in the text what was written before. */
  const stopWaiting = useEffectEvent((event: KeyboardEvent): boolean => {
    if (enteredAhead.current === null || isWriting(event)) return false
    // An input method is about to write, and not the name.
    if (writtenAhead.current || event.key === 'Process') $writeOn(undefined)
    enteredAhead.current = null
    return false
  })

  const onKey = useEffectEvent((event: KeyboardEvent | null): boolean => {
    if (!event || event.shiftKey || !open) return false
    const active = suggestions[activeIndex]
    if (event.key === 'Backspace') {
      if (!writtenAhead.current) {
        // The name is written anew.
        enteredAhead.current = null
        return false
      }
      writtenAhead.current = writtenAhead.current.replace(/.$/su, '')
    } else if (event.key === 'Escape') close()
    else if (!active && search === 'loading' && event.key === 'Enter' && !isSamePlace(enteredAhead.current, open)) {
      enteredAhead.current = open
      clearTimeout(enterTimer.current)
      enterTimer.current = setTimeout(() => enterAgain(), longestEnterWait)
    } else if (!active) {
      if (!writtenAhead.current) return false
      // It sends nothing while they wait, but the words before and behind it are two.
      writtenAhead.current += ' '
    } else if (event.key === 'ArrowDown') setMarked({ of: open, index: activeIndex === last ? 0 : activeIndex + 1 })
    else if (event.key === 'ArrowUp') setMarked({ of: open, index: activeIndex === 0 ? last : activeIndex - 1 })
    else choose(active)
    event.preventDefault()
    event.stopPropagation()
    return true
  })

  useEffect(() => {
    if (search !== 'loading') enterAgain()
  }, [search])
  useEffect(() => {
    if (!isSamePlace(enteredAhead.current, open)) enterAgain()
  }, [open])
  useEffect(() => () => clearTimeout(enterTimer.current), [])

  const isOpen = open !== null
  useEffect(() => {
    if (!isOpen) return
    return mergeRegister(
      editor.registerCommand(KEY_DOWN_COMMAND, (event) => stopWaiting(event), COMMAND_PRIORITY_CRITICAL),
      editor.registerCommand(BEFORE_INPUT_COMMAND, (event) => holdBack(event), COMMAND_PRIORITY_CRITICAL),
      ...menuKeys.map((command) => editor.registerCommand(command, (event) => onKey(event), COMMAND_PRIORITY_NORMAL)),
    )
  }, [editor, isOpen])

  return { activeIndex, choose, mark: (index: number) => setMarked({ of: open, index }) }
}
