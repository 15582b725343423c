import { useEffect, useId, useRef, useState } from 'react'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { Check, Copy } from '#ui/base/kit/icons/registry.ts'
import { Label } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { FailureText } from '#ui/base/kit/text.tsx'

const copiedMs = 1500

/** Copies a text, and says for a moment that it did. */
export function useCopy() {
  const [isCopied, setIsCopied] = useState(false)
  const [hasFailed, setHasFailed] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  return {
    isCopied,
    hasFailed,
    async copy(text: string) {
      try {
        await pageBridge.writeClipboard?.(text)
      } catch {
        setHasFailed(true)
        return
      }
      setHasFailed(false)
      setIsCopied(true)
      clearTimeout(timer.current)
      timer.current = setTimeout(() => setIsCopied(false), copiedMs)
    },
  }
}

/** A text that the person needs somewhere else. */
export function CopyField({ label, value }: { label: string; value: string }) {
  const id = useId()
  const { isCopied, hasFailed, copy } = useCopy()
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <div className="flex items-center gap-1">
        <Input
          id={id}
          readOnly
          value={value}
          onFocus={(event) => event.currentTarget.select()}
          className="flex-1 font-mono text-ui-compact"
        />
        <IconButton
          icon={isCopied ? Check : Copy}
          label={isCopied ? `${label} copied` : `Copy ${label}`}
          onClick={() => void copy(value)}
        />
      </div>
      {hasFailed && <FailureText>Could not copy. Select the URL and copy it yourself.</FailureText>}
    </div>
  )
}
