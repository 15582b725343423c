import { ModelMakerLogo, type LogoSize } from './maker-logo.tsx'

/** The mark of a coding agent. Its name stands beside it. */
export function HarnessIcon({ provider, size = 18 }: { provider: string; size?: LogoSize }) {
  return <ModelMakerLogo maker={provider === 'claude' ? 'anthropic' : 'openai'} size={size} />
}
