import { BrandMark } from '#ui/base/kit/brand-mark.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Network } from '#ui/base/kit/icons/registry.ts'
import anthropic from './logos/anthropic.svg'
import deepseek from './logos/deepseek.svg'
import minimax from './logos/minimax.svg'
import moonshotDark from './logos/moonshotai-dark.svg'
import moonshot from './logos/moonshotai.svg'
import openai from './logos/openai.svg'
import xai from './logos/xai.svg'
import zaiDark from './logos/z-ai-dark.svg'
import zai from './logos/z-ai.svg'
import type { ModelSource } from './providers.ts'

interface Logo {
  readonly url: string
  /** Another picture for the dark scheme. */
  readonly darkUrl?: string
  /** The picture is black, and white in the dark scheme. */
  readonly isInk?: boolean
}

const logos: Readonly<Record<string, Logo>> = {
  anthropic: { url: anthropic },
  openai: { url: openai, isInk: true },
  xai: { url: xai, isInk: true },
  minimax: { url: minimax },
  moonshotai: { url: moonshot, darkUrl: moonshotDark },
  'z-ai': { url: zai, darkUrl: zaiDark },
  deepseek: { url: deepseek },
}

const sizes = { 14: 'size-3.5', 16: 'size-4', 18: 'size-4.5', 28: 'size-7', 32: 'size-8' }
export type LogoSize = keyof typeof sizes

/** The logo of whoever made a model; for others, an empty place of its size. */
export function ModelMakerLogo({ maker, size }: { maker: string; size: LogoSize }) {
  const box = mergeClassNames('shrink-0 object-contain', sizes[size])
  if (maker === 'openrouter') return <Icon icon={Network} tone="muted" className={box} />
  const logo = Object.hasOwn(logos, maker) ? logos[maker] : undefined
  if (!logo) return <span className={box} />
  const { url, darkUrl, isInk } = logo
  if (!darkUrl) {
    return <img src={url} alt="" className={mergeClassNames(box, isInk && 'dark:invert')} />
  }
  return (
    <>
      <img src={url} alt="" className={mergeClassNames(box, 'dark:hidden')} />
      <img src={darkUrl} alt="" className={mergeClassNames(box, 'not-dark:hidden')} />
    </>
  )
}

export function ModelSourceIcon({ source, size }: { source: ModelSource; size: LogoSize }) {
  if (source === 'quillmar') return <BrandMark className={mergeClassNames('shrink-0', sizes[size])} />
  return <ModelMakerLogo maker={source} size={size} />
}
