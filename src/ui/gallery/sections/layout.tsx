import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Inline, Stack } from '#ui/base/kit/layout.tsx'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Surface } from '#ui/base/kit/surface.tsx'
import { Heading, Text } from '#ui/base/kit/text.tsx'
import { Column, Samples, useTexts } from '../sample.tsx'

const sizes = ['xs', 'sm', 'md', 'body', 'subheading', 'heading', 'lg', 'xl', 'title', 'xxl', 'display'] as const
const tones = ['default', 'muted', 'subtle', 'danger', 'success', 'warning', 'info', 'live'] as const
const surfaces = ['default', 'raised', 'sunken', 'muted', 'faint', 'window', 'clear', 'card', 'canvas'] as const

export function LayoutSamples() {
  const texts = useTexts()
  return (
    <>
      <Samples name="Text sizes" stacked>
        {sizes.map((size) => (
          <Text key={size} size={size} truncate>
            {size}: {texts.title}
          </Text>
        ))}
      </Samples>
      <Samples name="Tones and weights">
        {tones.map((tone) => (
          <Text key={tone} tone={tone}>
            {tone}
          </Text>
        ))}
        <Text weight="medium">medium</Text>
        <Text weight="semibold">semibold</Text>
        <Text mono>mono 0123</Text>
        <Text sheen>working on it</Text>
      </Samples>
      <Samples name="Headings" stacked>
        {([1, 2, 3, 4] as const).map((level) => (
          <Heading key={level} level={level}>
            {texts.title}
          </Heading>
        ))}
      </Samples>
      <Samples name="Surfaces">
        {surfaces.map((tone) => (
          <Surface key={tone} tone={tone} padding="lg" bordered={tone === 'clear'}>
            {tone}
          </Surface>
        ))}
        {(['edge', 'sm', 'md', 'lg'] as const).map((elevation) => (
          <Surface key={elevation} elevation={elevation} padding="lg">
            {elevation}
          </Surface>
        ))}
      </Samples>
      <Samples name="Scrolling">
        <GrowingList />
        <ScrollArea scrollbars="horizontal" fade="both" style={{ width: 240 }}>
          <Inline gap="md" style={{ width: 600, height: 60 }}>
            {texts.sentence}
          </Inline>
        </ScrollArea>
        <ScrollArea scrollbars="both" thumb="wide" style={{ width: 160, height: 160 }}>
          <div style={{ width: 400, height: 400 }}>{texts.sentence}</div>
        </ScrollArea>
      </Samples>
    </>
  )
}

function GrowingList() {
  const [count, setCount] = useState(12)
  return (
    <Column width={240}>
      <ScrollArea fade="both" followEnd scrollToEnd="Jump to the end" style={{ height: 160 }}>
        <Stack gap="sm">
          {Array.from({ length: count }, (_, index) => (
            <Text key={index}>Line {index + 1}</Text>
          ))}
        </Stack>
      </ScrollArea>
      <Button size="sm" onClick={() => setCount(count + 1)}>
        Add a line
      </Button>
    </Column>
  )
}
