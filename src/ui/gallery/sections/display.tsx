import { Avatar } from '#ui/base/kit/avatar.tsx'
import { Badge, StatusDot } from '#ui/base/kit/badge.tsx'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { PlatformMark } from '#ui/base/kit/icons/platform-mark.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Keycaps } from '#ui/base/kit/keycaps.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Spinner } from '#ui/base/kit/spinner.tsx'
import { Column, Samples, useTexts } from '../sample.tsx'

const { Bot, Check, CircleAlert, Info, Mail, X } = iconRegistry
const tones = ['neutral', 'strong', 'accent', 'success', 'warning', 'danger', 'info'] as const
const calloutTones = ['neutral', 'warning', 'danger'] as const

export function DisplaySamples() {
  const texts = useTexts()
  return (
    <>
      <Samples name="Avatars">
        {(['xs', 'sm', 'md', 'lg'] as const).map((size) => (
          <Avatar key={size} name="Ada Hill" size={size} />
        ))}
        <Avatar name="Ada Hill" shape="rounded" />
        <Avatar fallbackIcon={Bot} />
        <Avatar fallbackIcon={Bot} iconScale="fill" shape="rounded" appearance="bare" />
        <span className="relative">
          <Avatar name="Live" />
          <StatusDot placement="corner" />
        </span>
      </Samples>
      <Samples name="Badges: soft, outline, tag">
        {tones.map((tone) => (
          <Badge key={tone} tone={tone} dot>
            {tone}
          </Badge>
        ))}
        {tones.map((tone) => (
          <Badge key={tone} tone={tone} variant="outline" size="sm" icon={Check}>
            {tone}
          </Badge>
        ))}
        <Badge variant="tag">tag</Badge>
        <StatusDot />
        <StatusDot tone="danger" />
        <StatusDot tone="info" />
      </Samples>
      <Samples name="Callouts: tint, card, bare" stacked>
        {(['tint', 'card', 'bare'] as const).flatMap((fill) =>
          calloutTones.map((tone) => (
            <Callout
              key={`${fill}-${tone}`}
              fill={fill}
              tone={tone}
              role="note"
              icon={tone === 'neutral' ? Info : CircleAlert}
              title={texts.title}
              description={texts.sentence}
              action={fill === 'tint' && <IconButton icon={X} label="Close" size="sm" />}
            />
          )),
        )}
      </Samples>
      <Samples name="Empty states" align="start">
        {(['sm', 'md', 'lg'] as const).map((size) => (
          <Column key={size} width={280}>
            <EmptyState
              size={size}
              bordered={size !== 'lg'}
              icon={Mail}
              title={texts.title}
              description={texts.sentence}
              actions={<Button variant={size === 'lg' ? 'primary' : 'outline'}>Start</Button>}
            />
          </Column>
        ))}
      </Samples>
      <Samples name="Waiting" align="start">
        {(['xs', 'sm', 'md', 'lg'] as const).map((size) => (
          <Spinner key={size} size={size} />
        ))}
        <Column width={240}>
          <Skeleton />
          <Skeleton width={160} />
          <Skeleton shape="circle" height={32} />
          <Skeleton shape="block" height={48} />
        </Column>
      </Samples>
      <Samples name="Keys">
        <Keycaps keys={['Ctrl', 'K']} />
      </Samples>
      <Samples name="Platforms">
        <PlatformMark platform="macos" />
        <PlatformMark platform="windows" />
        <PlatformMark platform="linux" />
      </Samples>
    </>
  )
}
