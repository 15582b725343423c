import { useCallback, useRef, useState } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import { InputGroupTextarea, type InputGroupTextareaProps } from '#ui/base/kit/input-group.tsx'
import { type ComposerFieldProps, fieldClasses, type TextRange } from './composer-field.ts'
import type { ComposerMentionInputProps } from './mentions/mention-input.tsx'
import { mentionStart } from './mentions/mention-start.ts'

const useEditor = lateCode(() => import('./mentions/mention-input.tsx'), { isOptional: true })

/** Whoever begins a mention or a command waits for the list that the editor brings. */
const trigger = new RegExp(String.raw`(?:^|\s)[/$]|${mentionStart}`, 'u')

/** At a start the page stands behind its last view for a while, whose text it takes over into the plain field. */
const isPageShown = () => !document.getElementById('root')?.inert

type PlainTextFieldProps = Omit<InputGroupTextareaProps, keyof ComposerFieldProps> & {
  textarea: ComposerFieldProps
  onInsert: (text: string) => void
}

export function PlainTextField({ textarea, onInsert, ...props }: PlainTextFieldProps) {
  return (
    <InputGroupTextarea
      {...textarea}
      {...props}
      dir="auto"
      rows={1}
      className={`${fieldClasses} placeholder:text-fg-subtle`}
      onValueChange={onInsert}
    />
  )
}

/** A plain field at first, so that the first letter waits for nothing. The editor then goes on where the person is. */
export function MessageTextField(props: Omit<ComposerMentionInputProps, 'takeOver'>) {
  const editor = useEditor(trigger.test(props.textarea.value))
  // An input method would lose the word that it is about to write.
  const [isComposing, setIsComposing] = useState(false)
  const place = useRef<TextRange | null>(null)
  const [takeOver] = useState(() => () => {
    const range = place.current
    place.current = null
    return range
  })
  const keepPlace = useCallback((field: HTMLTextAreaElement | null) => {
    if (!field) return
    // The browser would begin before the draft.
    field.setSelectionRange(field.value.length, field.value.length)
    return () => {
      place.current = document.activeElement === field ? [field.selectionStart, field.selectionEnd] : null
    }
  }, [])

  if (editor && !isComposing && isPageShown()) return <editor.ComposerMentionInput {...props} takeOver={takeOver} />
  return (
    <PlainTextField
      ref={keepPlace}
      textarea={props.textarea}
      onInsert={props.onInsert}
      onCompositionStart={() => setIsComposing(true)}
      onCompositionEnd={() => setIsComposing(false)}
    />
  )
}
