import { useState } from 'react'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Link2 } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { Popover, PopoverPopup, PopoverTrigger } from '#ui/base/kit/popover.tsx'

export const completeAddress = (text: string): string => {
  const address = text.trim()
  return /^[a-z][a-z\d+.-]*:/i.test(address) ? address : `https://${address}`
}

export interface LinkControlProps {
  isLink: boolean
  disabled: boolean
  onChange: (address: string | null) => void
}

export function LinkControl({ isLink, disabled, onChange }: LinkControlProps) {
  const [isOpen, setIsOpen] = useState(false)
  const [address, setAddress] = useState('')
  if (isLink)
    return (
      <IconButton
        icon={Link2}
        label="Remove link"
        size="compact"
        pressed
        disabled={disabled}
        onClick={() => onChange(null)}
      />
    )
  const open = (next: boolean) => {
    setIsOpen(next)
    setAddress('')
  }
  return (
    <Popover open={isOpen} onOpenChange={open}>
      <PopoverTrigger render={<IconButton icon={Link2} label="Add link" size="compact" disabled={disabled} />} />
      <PopoverPopup size="md" align="start">
        <form
          className="flex gap-2"
          onSubmit={(event) => {
            event.preventDefault()
            open(false)
            onChange(completeAddress(address))
          }}
        >
          <Input
            aria-label="Link address"
            placeholder="https://"
            value={address}
            onValueChange={setAddress}
            className="flex-1"
          />
          <Button type="submit" disabled={address.trim() === ''}>
            Add
          </Button>
        </form>
      </PopoverPopup>
    </Popover>
  )
}
