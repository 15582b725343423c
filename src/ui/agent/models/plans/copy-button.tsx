import { useEffect, useState } from 'react'
import { copyText } from '#ui/conversation/markdown/copy-text.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Check, Copy } from '#ui/base/kit/icons/registry.ts'

export interface CopyButtonProps {
  text: string
  label: string
  onFailure: () => void
}

export function CopyButton({ text, label, onFailure }: CopyButtonProps) {
  const [isCopied, setIsCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setIsCopied(false), 2000)
    return () => clearTimeout(timer)
  }, [isCopied])
  const copy = () => {
    if (copyText(text)) setIsCopied(true)
    else onFailure()
  }
  return (
    <Button variant="outline" size="compact" icon={isCopied ? Check : Copy} onClick={copy}>
      {isCopied ? 'Copied' : label}
    </Button>
  )
}
