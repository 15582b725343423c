import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { isObject } from '#shared/checks.ts'
import { lazily } from '#shared/lazily.ts'
import { mixColor } from '../appearance/colour.ts'
import { mergeClassNames } from '../kit/core/merge-class-names.ts'
import { avatarViewSize, startPixelAvatarAnimation } from './animate.ts'
import { listenForAttention, whenNearView } from './attention.ts'
import { useStoredAvatar } from './avatar-images.ts'
import { pixelAvatarPalettes } from './catalogue.ts'
import { characterOf, drawnPictureOf, pictureOf } from './drawing.ts'
import { avatarGridSize, type PixelChoice } from './generate.ts'
import type { AvatarMotion } from './pose.ts'

/** What an avatar needs of an agent's record. Local agents have no more than an id. */
export interface AvatarAgent {
  readonly id: string
  readonly status?: string | null | undefined
  readonly avatar?: unknown
  readonly persona?: unknown
}

export interface AgentAvatarProps {
  /** Without an agent the place stays empty. */
  agent: AvatarAgent | null | undefined
  /** Sets the size; 32 px by default. */
  className?: string | undefined
  /** What the agent is doing. Without it there is a picture. */
  motion?: AvatarMotion | undefined
  /** Breathes, blinks, and plays a trick when the mouse enters the row or button around it. */
  playful?: boolean | undefined
  /** Grey, as for an agent that has no computer yet or is switched off. By default the agent's status decides. */
  unlit?: boolean | undefined
}

const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)

function readLook({ id, avatar, persona }: AvatarAgent) {
  const value = isObject(avatar) ? avatar : {}
  const choice = { shape: textOf(value.shape), palette: textOf(value.palette), topping: textOf(value.topping) }
  const digest = textOf(value.digest) ?? null
  const personaColour = isObject(persona) ? textOf(persona.colour) : undefined
  return { seed: textOf(value.seed) ?? id, choice, digest, personaColour }
}

/** The colour that tints what a person says to the agent, from the light end of its character: six hex digits. */
export function agentColour(agent: AvatarAgent): string {
  const { seed, choice, personaColour } = readLook(agent)
  if (personaColour && /^#[\da-f]{6}$/i.test(personaColour)) return personaColour
  const named = pixelAvatarPalettes.find(({ id }) => id === personaColour)
  const palette = named ?? pixelAvatarPalettes[characterOf(seed, choice).palette] ?? pixelAvatarPalettes[0]
  const [, , , , light, lightest] = palette.colours
  return mixColor(light, lightest, 0.5)
}

/** The one picture of an agent, wherever it appears. Its name always stands beside it, so it is decoration. */
export function AgentAvatar({ agent, className, motion, playful = false, unlit }: AgentAvatarProps) {
  const isGrey = unlit ?? (agent?.status != null && agent.status !== 'active')
  return (
    <span
      aria-hidden
      className={mergeClassNames(
        // A press changes the element in here, and a click needs the one that it began on.
        'pointer-events-none relative inline-block size-8 shrink-0 align-middle select-none',
        isGrey && 'opacity-60 grayscale',
        className,
      )}
    >
      {agent && <Character agent={agent} motion={motion} playful={playful && !isGrey} />}
    </span>
  )
}

function Character({
  agent,
  motion,
  playful,
}: {
  agent: AvatarAgent
  motion: AvatarMotion | undefined
  playful: boolean
}) {
  const { seed, choice, digest } = readLook(agent)
  const stored = useStoredAvatar(agent.id, digest)
  if (stored) return <img {...pictureProps} src={stored} />
  const look = { seed, ...choice }
  if (motion) return <MovingCharacter {...look} motion={motion} />
  return playful ? <PlayfulCharacter {...look} /> : <StillCharacter {...look} />
}

const pictureProps = { alt: '', draggable: false, className: 'size-full object-contain' }

type Look = PixelChoice & { readonly seed: string }

function StillCharacter({ seed, shape, palette, topping }: Look) {
  const pictureRef = useRef<HTMLImageElement>(null)
  useLayoutEffect(() => {
    const picture = pictureRef.current
    if (!picture) return
    const character = characterOf(seed, { shape, palette, topping })
    const drawn = drawnPictureOf(character)
    if (drawn === undefined) return whenNearView(picture, () => (picture.src = pictureOf(character)))
    // Each place that is watched costs something in every frame, and a long conversation has thousands.
    picture.src = drawn
    return undefined
  }, [seed, shape, palette, topping])
  return <img ref={pictureRef} {...pictureProps} />
}

/** All wake together, once the page that has just opened has time for it. */
const firstLeisure = lazily(
  () => new Promise<void>((resolve) => void requestIdleCallback(() => resolve(), { timeout: 3000 })),
)

/** A picture until it can be seen and the page has nothing better to do, or somebody turns to it. */
function PlayfulCharacter(look: Look) {
  const placeRef = useRef<HTMLSpanElement>(null)
  const [wokenBy, setWokenBy] = useState<'attention' | 'leisure' | null>(null)
  useEffect(() => {
    const place = placeRef.current
    if (!place || wokenBy) return
    const wake = () => setWokenBy('attention')
    let isGone = false
    const endWatch = whenNearView(place, () => {
      void firstLeisure().then(() => {
        if (!isGone) setWokenBy('leisure')
      })
    })
    const endListening = listenForAttention(place, { onEnter: wake, onFocus: wake, onPress: wake })
    return () => {
      isGone = true
      endWatch()
      endListening()
    }
  }, [wokenBy])
  if (wokenBy) return <MovingCharacter {...look} isGreeting={wokenBy === 'attention'} />
  return (
    <span ref={placeRef}>
      <StillCharacter {...look} />
    </span>
  )
}

/** The view leaves room around the character to move in, so it stands out over the avatar's own box. */
const overhang = `${((avatarViewSize / (avatarGridSize * 1.1) - 1) / 2) * -100}%`

function MovingCharacter({
  seed,
  shape,
  palette,
  topping,
  motion,
  isGreeting = false,
}: Look & { motion?: AvatarMotion; isGreeting?: boolean }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  useLayoutEffect(() => {
    const canvas = canvasRef.current
    if (!canvas) return
    // At least twice the view, more where the avatar is large.
    const unit = Math.max(2, Math.ceil((canvas.clientWidth * devicePixelRatio) / avatarViewSize))
    canvas.width = canvas.height = avatarViewSize * unit
    const animation = startPixelAvatarAnimation(canvas, {
      seed,
      choice: { shape, palette, topping },
      motion: motion ?? 'idle',
      hoverAnimation: !motion,
    })
    if (isGreeting) animation.playHoverJump()
    return () => animation.destroy()
  }, [seed, shape, palette, topping, motion, isGreeting])
  return (
    <span className="absolute" style={{ inset: overhang }}>
      <canvas ref={canvasRef} className="block size-full" />
    </span>
  )
}
