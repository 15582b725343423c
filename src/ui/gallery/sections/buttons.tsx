import { buttonSizes, buttonVariantClasses, iconButtonSizes, type ButtonVariant } from '#ui/base/kit/button-variants.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Samples, useTexts } from '../sample.tsx'

const { Bell, ChevronDown, ChevronRight, Pin, Plus, RefreshCw } = iconRegistry
const variants = Object.keys(buttonVariantClasses) as ButtonVariant[]
const sizes = Object.keys(buttonSizes) as (keyof typeof buttonSizes)[]
const iconSizes = Object.keys(iconButtonSizes) as (keyof typeof iconButtonSizes)[]

export function ButtonSamples() {
  const texts = useTexts()
  return (
    <>
      <Samples name="Variants">
        {variants.map((variant) => (
          <Button key={variant} variant={variant}>
            {variant}
          </Button>
        ))}
      </Samples>
      <Samples name="Disabled">
        {variants.map((variant) => (
          <Button key={variant} variant={variant} disabled>
            {variant}
          </Button>
        ))}
      </Samples>
      <Samples name="Sizes">
        {sizes.map((size) => (
          <Button key={size} size={size}>
            {size}
          </Button>
        ))}
      </Samples>
      <Samples name="With icons">
        {sizes.map((size) => (
          <Button key={size} size={size} icon={Plus} trailingIcon={ChevronDown} variant="outline">
            {size}
          </Button>
        ))}
      </Samples>
      <Samples name="Busy, pill, several lines, full width">
        <Button busy variant="primary">
          Saving
        </Button>
        <Button shape="pill" trailingIcon={ChevronRight} variant="floating">
          {texts.label}
        </Button>
        <Button multiline variant="outline" style={{ maxWidth: 220 }}>
          {texts.title}
        </Button>
        <Button block variant="primary">
          Full width
        </Button>
      </Samples>
      <Samples name="Icon buttons">
        {variants.map((variant) => (
          <IconButton key={variant} variant={variant} icon={Bell} label={variant} />
        ))}
      </Samples>
      <Samples name="Icon button sizes, round, pressed, disabled">
        {iconSizes.map((size) => (
          <IconButton key={size} size={size} icon={RefreshCw} label={size} variant="secondary" />
        ))}
        <IconButton icon={Plus} label="Round" shape="circle" variant="ink" />
        <IconButton icon={Pin} label="Pressed" pressed />
        <IconButton icon={Pin} label="Disabled" disabled />
      </Samples>
    </>
  )
}
