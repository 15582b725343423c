import { isHexColor } from '#ui/base/appearance/colour.ts'

/** Tints what the viewer says, and the selection, with the hue of the agent. Without a colour nothing is tinted. */
export function agentColourProperties(colour: string | null | undefined): Record<`--agent-chat-${string}`, string> {
  if (!isHexColor(colour)) return {}
  const shade = (lightness: string, chroma: string) => `oklch(from ${colour} ${lightness} ${chroma} h)`
  return {
    '--agent-chat-user-background-light': shade('clamp(0.9, l, 0.94)', 'min(c * 0.2, 0.04)'),
    '--agent-chat-user-background-dark': shade('clamp(0.28, l, 0.34)', 'min(c * 0.15, 0.035)'),
    '--agent-chat-user-foreground-light': 'oklch(0.22 0 0)',
    '--agent-chat-user-foreground-dark': 'oklch(0.94 0 0)',
    '--agent-chat-selection-light': shade('0.84', 'min(c * 0.6, 0.11)'),
    '--agent-chat-selection-dark': shade('0.42', 'min(c * 0.5, 0.1)'),
  }
}
