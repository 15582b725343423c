import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext'
import {
  $getSelection,
  BLUR_COMMAND,
  COMMAND_PRIORITY_CRITICAL,
  COMMAND_PRIORITY_LOW,
  COMMAND_PRIORITY_NORMAL,
  COMPOSITION_END_COMMAND,
  KEY_ARROW_DOWN_COMMAND,
  KEY_ARROW_UP_COMMAND,
  KEY_DOWN_COMMAND,
  KEY_ENTER_COMMAND,
  KEY_ESCAPE_COMMAND,
  KEY_TAB_COMMAND,
  type LexicalCommand,
  mergeRegister,
  PASTE_COMMAND,
  SKIP_SELECTION_FOCUS_TAG,
} from 'lexical'
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { $completeName, $findTrigger, $insertSuggestion } from './insert-suggestion.ts'
import type { SuggestionLine } from './suggestion-cache.ts'
import { $caretPlace } from './sync-rules.ts'
import type { MentionTrigger, TriggerPrefix, TriggerRules } from './trigger.ts'

const menuKeys = [
  KEY_ARROW_DOWN_COMMAND,
  KEY_ARROW_UP_COMMAND,
  KEY_ENTER_COMMAND,
  KEY_ESCAPE_COMMAND,
  KEY_TAB_COMMAND,
] as LexicalCommand<KeyboardEvent | null>[]

/** How long an early Enter holds back a message that nobody writes on. */
const longestEnterWait = 1000

/** Whether the key writes something, if only through an input method. */
const isWriting = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  /^(?:\S|Dead|Process)$/u.test(key) && !ctrlKey && !metaKey

type OpenTrigger = Pick<MentionTrigger, 'prefix' | 'query' | 'start'>

/** An Enter that came before the suggestions. They are still searched while the person writes on behind the name. */
interface EarlyEnter {
  readonly name: MentionTrigger
  /** Where it was pressed last. */
  readonly caret: number | null
  /** The first one chooses the agent, and the next one sends the message. */
  readonly sends: boolean
}

const isSame = (a: OpenTrigger | null, b: OpenTrigger | null) =>
  a?.prefix === b?.prefix && a?.query === b?.query && a?.start === b?.start

/** The trigger at the caret, while its menu is to be shown. */
export function useOpenTrigger({ prefixes, ...rules }: TriggerRules & { prefixes: readonly TriggerPrefix[] }) {
  const [editor] = useLexicalComposerContext()
  const [open, setOpen] = useState<OpenTrigger | null>(null)
  /** Where the trigger stands whose menu the person has closed. */
  const closedAt = useRef<number | null>(null)
  const earlyRef = useRef<EarlyEnter | null>(null)

  const follow = useEffectEvent(() => {
    if (editor.isComposing()) return
    const found = editor.isEditable() ? editor.read('latest', () => $findTrigger(rules)?.trigger) : undefined
    const atCaret = found && prefixes.includes(found.prefix) ? found : null
    const awaited = earlyRef.current?.name ?? null
    if (atCaret && !isSame(atCaret, awaited)) earlyRef.current = null
    const trigger = atCaret ?? awaited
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
            earlyRef.current = null
            setOpen(null)
            return false
          },
          COMMAND_PRIORITY_LOW,
        ),
      ),
    [editor],
  )

  const close = () => {
    earlyRef.current = null
    closedAt.current = open?.start ?? null
    setOpen(null)
  }
  return { open, close, earlyRef }
}

/** The keys of an open menu. With Shift they belong to the text. */
export function useMenuKeys({
  open,
  close,
  earlyRef,
  suggestions,
  search,
  rules,
}: {
  open: OpenTrigger | null
  close: () => void
  earlyRef: RefObject<EarlyEnter | null>
  suggestions: readonly ComposerSuggestion[]
  /** While it is loading, more suggestions may come. */
  search: SuggestionLine['status']
  rules: TriggerRules
}) {
  const [editor] = useLexicalComposerContext()
  const [marked, setMarked] = useState({ of: open, index: 0 })
  const enterTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const last = suggestions.length - 1
  const activeIndex = marked.of === open ? Math.min(marked.index, last) : Math.min(0, last)

  const choose = (suggestion: ComposerSuggestion) => {
    if (open) editor.update(() => $insertSuggestion(suggestion, open.prefix, rules))
  }

  /** Whether an Enter waits, and the person has done nothing since. */
  const $isWaiting = () => earlyRef.current?.caret === $caretPlace()

  // Whoever types fast has pressed Enter before the list was there. Now it is clear what that means.
  const settleEnter = useEffectEvent((isTimeUp = false) => {
    const early = earlyRef.current
    const isWaiting = editor.read('latest', $isWaiting)
    const isUnclear = isTimeUp ? !isWaiting : search === 'loading'
    // An input method would lose its place.
    if (!early || isUnclear || editor.isComposing()) return
    close()
    const suggestion = suggestions[activeIndex]
    const $take = () => {
      if (suggestion && !$insertSuggestion(suggestion, early.name.prefix, rules)) $completeName(early.name, suggestion)
    }
    editor.update($take, { discrete: true, tag: SKIP_SELECTION_FOCUS_TAG })
    if (isWaiting && (early.sends || !suggestion)) {
      const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })
      editor.getRootElement()?.dispatchEvent(enter)
    }
  })

  /** What follows an Enter that waits is another word. */
  const $partWords = useEffectEvent((): false => {
    if ($isWaiting()) $getSelection()?.insertText(' ')
    return false
  })

  const onKey = useEffectEvent((event: KeyboardEvent | null): boolean => {
    if (!event || event.shiftKey || !open) return false
    const place = $findTrigger(rules)
    const active = place && suggestions[activeIndex]
    if (event.key === 'Escape') close()
    else if (!active) {
      const name = earlyRef.current?.name ?? place?.trigger
      // The one that we press waits no more.
      if (!name || event.key !== 'Enter' || search !== 'loading' || !event.isTrusted) return false
      // A key held down is one press.
      if (!event.repeat) {
        earlyRef.current = { name, caret: $caretPlace(), sends: earlyRef.current !== null }
        clearTimeout(enterTimer.current)
        enterTimer.current = setTimeout(() => settleEnter(true), longestEnterWait)
      }
    } else if (event.key === 'ArrowDown') setMarked({ of: open, index: activeIndex === last ? 0 : activeIndex + 1 })
    else if (event.key === 'ArrowUp') setMarked({ of: open, index: activeIndex === 0 ? last : activeIndex - 1 })
    else choose(active)
    event.preventDefault()
    event.stopPropagation()
    return true
  })

  /** Whoever goes elsewhere has sent the message. A button beside the text does with it what it says. */
  const onBlur = useEffectEvent(({ relatedTarget }: FocusEvent): false => {
    const box = editor.getRootElement()?.closest('fieldset')
    if (earlyRef.current?.sends && !box?.contains(relatedTarget as Node | null)) settleEnter(true)
    return false
  })

  useEffect(() => settleEnter(), [search])
  useEffect(() => () => clearTimeout(enterTimer.current), [])

  const isOpen = open !== null
  useEffect(() => {
    if (!isOpen) return
    return mergeRegister(
      editor.registerCommand(
        COMPOSITION_END_COMMAND,
        () => {
          setTimeout(() => settleEnter())
          return false
        },
        COMMAND_PRIORITY_LOW,
      ),
      editor.registerCommand(BLUR_COMMAND, (event) => onBlur(event), COMMAND_PRIORITY_NORMAL),
      editor.registerCommand(KEY_DOWN_COMMAND, (event) => isWriting(event) && $partWords(), COMMAND_PRIORITY_CRITICAL),
      editor.registerCommand(PASTE_COMMAND, () => $partWords(), COMMAND_PRIORITY_CRITICAL),
      ...menuKeys.map((command) => editor.registerCommand(command, (event) => onKey(event), COMMAND_PRIORITY_NORMAL)),
    )
  }, [editor, isOpen])

  return { activeIndex, choose, mark: (index: number) => setMarked({ of: open, index }) }
}
