import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { Samples } from '../sample.tsx'

export function IconSamples() {
  return (
    <>
      <Samples name="Sizes">
        {(['xs', 'sm', 'md', 'lg'] as const).map((size) => (
          <Icon key={size} icon={iconRegistry.Bell} size={size} />
        ))}
      </Samples>
      <div className="grid grid-cols-[repeat(auto-fill,minmax(150px,1fr))] gap-x-4 gap-y-3">
        {Object.entries(iconRegistry).map(([name, icon]) => (
          <span key={name} className="flex min-w-0 items-center gap-2">
            <Icon icon={icon} />
            <Text size="xs" tone="muted" truncate>
              {name}
            </Text>
          </span>
        ))}
      </div>
    </>
  )
}
