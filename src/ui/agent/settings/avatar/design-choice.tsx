import { Radio } from '@base-ui/react/radio'
import { RadioGroup } from '@base-ui/react/radio-group'
import type { ReactNode } from 'react'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { pixelAvatarPalettes } from '#ui/base/avatars/catalogue.ts'
import type { PixelChoice } from '#ui/base/avatars/generate.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { disabledState, focusOutline } from '#ui/base/kit/core/states.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { type DesignPart, designParts, withPart } from './design.ts'

export interface DesignChoiceProps {
  agentId: string
  part: DesignPart
  design: PixelChoice
  disabled: boolean
  onChange: (design: PixelChoice) => void
}

const auto = 'auto'

/** One part of a character: every option shows what the character would become. */
export function DesignChoice({ agentId, part, design, disabled, onChange }: DesignChoiceProps) {
  const { label, options } = designParts[part]
  const pictured = (choice: string | null) => (
    <AgentAvatar agent={{ id: agentId, avatar: withPart(design, part, choice) }} className="size-8" />
  )
  return (
    <section className="flex flex-col gap-1.5">
      <Text as="h3" size="sm" tone="muted" aria-hidden>
        {label}
      </Text>
      <RadioGroup
        aria-label={label}
        value={design[part] ?? auto}
        disabled={disabled}
        onValueChange={(choice) => onChange(withPart(design, part, choice === auto ? null : choice))}
        className="-mx-1 grid grid-cols-[repeat(auto-fill,minmax(4rem,1fr))] gap-1"
      >
        <Option value={auto} label="Auto">
          {pictured(null)}
        </Option>
        {options.map(({ id, label: name }) => (
          <Option key={id} value={id} label={name}>
            {part === 'palette' ? <Swatch palette={id} /> : pictured(id)}
          </Option>
        ))}
      </RadioGroup>
    </section>
  )
}

function Option({ value, label, children }: { value: string; label: string; children: ReactNode }) {
  return (
    <Radio.Root
      value={value}
      className={mergeClassNames(
        'flex min-w-0 cursor-pointer flex-col items-center gap-1 rounded-lg pt-2 pb-1.5 text-center text-ui-sm leading-tight text-fg-muted transition-colors duration-hover hovered:bg-surface-hover data-checked:bg-selected data-checked:text-fg data-checked:inset-ring data-checked:inset-ring-line-strong motion-reduce:transition-none',
        focusOutline,
        disabledState,
      )}
    >
      {children}
      {label}
    </Radio.Root>
  )
}

function Swatch({ palette }: { palette: string }) {
  const [, , dark, , light] = pixelAvatarPalettes.find(({ id }) => id === palette)?.colours ?? []
  return (
    <span
      aria-hidden
      className="m-1 size-6 rounded-full"
      style={{ background: `linear-gradient(135deg, ${light} 50%, ${dark} 50%)` }}
    />
  )
}
