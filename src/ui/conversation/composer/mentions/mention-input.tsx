import { PlainTextExtension } from '@lexical/plain-text'
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext'
import { ContentEditable } from '@lexical/react/LexicalContentEditable'
import { LexicalExtensionComposer } from '@lexical/react/LexicalExtensionComposer'
import { HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin'
import {
  $getPreviousSelection,
  $getRoot,
  $getSelection,
  $setSelection,
  COMMAND_PRIORITY_LOW,
  defineExtension,
  FOCUS_COMMAND,
} from 'lexical'
import { useEffect, useEffectEvent, useId, useLayoutEffect, useState } from 'react'
import { localAgentSlug } from '#shared/local-agents/mentions.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { type ComposerFieldProps, fieldClasses, type TextRange } from '../composer-field.ts'
import { MentionAvatars, type MentionRecord, type RenderAgentAvatar } from './mention-mark.tsx'
import { MentionNode } from './mention-node.tsx'
import { createEchoGuard } from './mention-text.ts'
import type { LoadSuggestions, SuggestionKind } from './suggestion-cache.ts'
import { $selectText, $setText, registerSyncRules, replaceText } from './sync-rules.ts'
import { commandSuggestions, type LocalMentionAgent, mentionSuggestions } from './trigger.ts'
import { optionId, TypeaheadMenu } from './typeahead-menu.tsx'
import { type KnownMentionsStore, useSuggestions } from './use-suggestions.ts'
import { useMenuKeys, useOpenTrigger } from './use-typeahead.ts'

export interface ComposerMentionInputProps {
  textarea: ComposerFieldProps
  loadCommands: LoadSuggestions
  /** Gets the whole text after each edit. */
  onInsert: (text: string) => void
  /** What the suggestions belong to. They are asked for anew when it changes. */
  commandScope?: string | undefined
  renderAgentAvatar?: RenderAgentAvatar | undefined
  localCommands?: readonly ComposerSuggestion[] | undefined
  /** Mentions mean agents of this computer. */
  localAgents?: readonly LocalMentionAgent[] | undefined
  allowAgentMentions?: boolean
  commandPrefixes?: readonly ('/' | '$')[]
  /** Commands may have names such as `/review:all`. */
  allowSlashNamespaces?: boolean
  codex?: boolean
  /** Tells once where the person was writing in the field that stood here before, if anywhere. */
  takeOver?: () => TextRange | null
}

const rightToLeft = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u

const allCommandPrefixes = ['/', '$'] as const

const recordsOf = (agents: readonly LocalMentionAgent[]): [string, MentionRecord][] =>
  agents.map(({ id, name }) => [localAgentSlug(id), { id, name, slug: localAgentSlug(id) }])

function createEditorExtension({ value, disabled }: ComposerFieldProps) {
  return defineExtension({
    name: 'quillmar/composer',
    namespace: 'QuillmarComposer',
    dependencies: [PlainTextExtension],
    nodes: [MentionNode],
    editable: !disabled,
    $initialEditorState() {
      $setText(value)
      // A selection would bring the focus along.
      $setSelection(null)
    },
    register: (editor) =>
      editor.registerCommand(
        FOCUS_COMMAND,
        () => {
          // The browser would begin before the text, also where the person has clicked on some other text meanwhile.
          // At once, since whoever gives the focus may select something next.
          editor.update(
            () => {
              const selection = $getSelection()
              // A text that just came from outside has taken the caret away.
              if ($getPreviousSelection() === null || selection === null) $getRoot().selectEnd()
              else $setSelection(selection.clone())
            },
            { discrete: true },
          )
          return false
        },
        COMMAND_PRIORITY_LOW,
      ),
    onError(error) {
      throw error
    },
  })
}

/** A text field that shows agents as chips, and suggests agents, commands and skills. */
export function ComposerMentionInput({ renderAgentAvatar, ...props }: ComposerMentionInputProps) {
  const [extension] = useState(() => createEditorExtension(props.textarea))
  const [known] = useState<KnownMentionsStore>(() => createSnapshotStore(new Map(recordsOf(props.localAgents ?? []))))
  const field = (
    <LexicalExtensionComposer extension={extension} contentEditable={null}>
      <MentionField {...props} known={known} />
      <HistoryPlugin />
    </LexicalExtensionComposer>
  )
  return renderAgentAvatar ? <MentionAvatars value={renderAgentAvatar}>{field}</MentionAvatars> : field
}

type MentionFieldProps = Omit<ComposerMentionInputProps, 'renderAgentAvatar'> & { known: KnownMentionsStore }

/** Keeps the editor and the owner's text in step. */
function useTextSync({ textarea, onInsert, localAgents, known }: MentionFieldProps) {
  const [editor] = useLexicalComposerContext()
  const { value, disabled } = textarea
  const [guard] = useState(() => createEchoGuard(value))
  const onText = useEffectEvent(onInsert)
  const onPaste = useEffectEvent(textarea.onPaste)
  const isLocal = localAgents !== undefined

  useEffect(
    () =>
      registerSyncRules(editor, {
        known,
        isLocal,
        guard,
        onText: (text) => onText(text),
        onPaste: (event) => onPaste(event),
      }),
    [editor, known, isLocal, guard],
  )
  useEffect(() => {
    if (guard.received(value)) replaceText(editor, value)
  }, [editor, guard, value])
  useEffect(() => editor.setEditable(!disabled), [editor, disabled])
  useEffect(() => {
    if (localAgents) known.set(new Map([...known.getSnapshot(), ...recordsOf(localAgents)]))
  }, [known, localAgents])
}

/** Goes on where the person was. Before the next key is heard, so that no letter is lost. */
function useTakenOver(takeOver: (() => TextRange | null) | undefined) {
  const [editor] = useLexicalComposerContext()
  useLayoutEffect(() => {
    const range = takeOver?.()
    if (!range) return
    editor.getRootElement()?.focus()
    editor.update(() => $selectText(range), { discrete: true })
  }, [editor, takeOver])
}

function MentionField(props: MentionFieldProps) {
  const { textarea, loadCommands, commandScope, localCommands, localAgents, known } = props
  const { allowAgentMentions = true, commandPrefixes = allCommandPrefixes, codex = false } = props
  const { value, disabled, onKeyDown, onPaste: _, placeholder, ...labels } = textarea
  const rules = { allowSlashNamespaces: props.allowSlashNamespaces ?? false, codex }
  const menuId = useId()

  useTextSync(props)
  useTakenOver(props.takeOver)
  const { cache, restorer, lines } = useSuggestions({ commandScope, codex, known })
  const { open, close, earlyRef } = useOpenTrigger({
    ...rules,
    prefixes: allowAgentMentions ? ['@', ...commandPrefixes] : commandPrefixes,
  })

  const isMention = open?.prefix === '@'
  const kind: SuggestionKind = isMention ? 'agents' : 'commands'
  const asksService = open !== null && (!isMention || !localAgents || codex)
  const serviceQuery = isMention && !codex ? open.query : ''
  useEffect(() => {
    if (asksService) cache.ask(loadCommands, kind, serviceQuery)
  }, [cache, loadCommands, asksService, kind, serviceQuery])

  const canRestore = allowAgentMentions && !localAgents && !codex
  useEffect(() => {
    // At the end of the text a mention may still be growing.
    if (canRestore) restorer.restore(loadCommands, value, value.length)
  }, [restorer, loadCommands, canRestore, value])

  const line = asksService ? lines[kind] : undefined
  const loaded = line?.suggestions ?? []
  const suggestions = !open
    ? []
    : isMention
      ? mentionSuggestions(loaded, open.query, { codex, localAgents })
      : commandSuggestions(loaded, open, localCommands)
  const status = line?.status ?? (asksService ? 'loading' : 'ready')
  // A command can be sent as it was typed; half a name would mention nobody.
  const search = isMention ? status : 'ready'
  const { activeIndex, choose, mark } = useMenuKeys({ open, close, earlyRef, suggestions, search, rules })
  const mentionHeading = localAgents && !codex ? 'Local agents' : 'Mention'
  const headings = { '@': mentionHeading, $: 'Skills', '/': 'Commands' }

  return (
    <div className="relative">
      <ContentEditable
        {...labels}
        dir="auto"
        // Each line follows the direction of its own text. The browser needs several times as long to lay that out, which
        // a long text without any such letters is spared.
        className={mergeClassNames(fieldClasses, rightToLeft.test(value) && '*:[unicode-bidi:plaintext]')}
        aria-multiline
        aria-disabled={disabled || undefined}
        aria-autocomplete="list"
        aria-controls={open ? menuId : undefined}
        aria-activedescendant={open && activeIndex >= 0 ? optionId(menuId, activeIndex) : undefined}
        aria-placeholder={placeholder}
        placeholder={
          <span className="pointer-events-none absolute inset-x-3.5 top-2 truncate text-ui-body text-fg-subtle select-none">
            {placeholder}
          </span>
        }
        onFocus={() => {
          if (canRestore) restorer.restore(loadCommands, value)
        }}
        onKeyDown={(event) => {
          if (!event.shiftKey && !event.nativeEvent.isComposing) onKeyDown(event)
        }}
      />
      {open && (
        <TypeaheadMenu
          id={menuId}
          heading={headings[open.prefix]}
          prefix={open.prefix}
          suggestions={suggestions}
          status={status}
          activeIndex={activeIndex}
          onMark={mark}
          onChoose={choose}
          onRetry={() => cache.retry(loadCommands, kind)}
        />
      )}
    </div>
  )
}
