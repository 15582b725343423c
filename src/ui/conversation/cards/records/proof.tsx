import { useEffect, useRef, useState } from 'react'
import type { ListedRecord } from '#shared/records/cards/records.ts'
import { type LibraryImageSource, parseAgentLibraryLink } from '#ui/state/api/library-link.ts'
import { useLazyImage } from '../../images/use-lazy-image.ts'
import { CardButton } from '../kit/footer.tsx'

type Proof = NonNullable<ListedRecord['proof']>[number]

/** Screenshots and recordings from the agent's library. */
export function RecordProof({ proof, library }: { proof: readonly Proof[]; library: LibraryImageSource | undefined }) {
  return (
    <section className="record-proof">
      <h4>
        Proof <span className="card-quiet">{proof.length}</span>
      </h4>
      <ul>
        {proof.map((item, index) => (
          <li key={index}>
            <ProofItem item={item} library={library} />
          </li>
        ))}
      </ul>
    </section>
  )
}

function ProofItem({ item, library }: { item: Proof; library: LibraryImageSource | undefined }) {
  const imageId = library && parseAgentLibraryLink(item.url, library)
  const videoId = library?.fetchVideo && item.video ? parseAgentLibraryLink(item.video, library) : null
  const recording = useRecording(library, videoId)
  if (recording.url) {
    return (
      <figure>
        {/* The recordings are of a screen and have no words to write down. */}
        <video
          ref={recording.showPlayer}
          src={recording.url}
          controls
          autoPlay
          muted
          playsInline
          onError={recording.fail}
        >
          <track kind="captions" />
        </video>
        <figcaption>{item.caption}</figcaption>
      </figure>
    )
  }
  const label = recording.state === 'failed' ? 'Recording unavailable. Try again' : 'Play recording'
  return (
    <div ref={recording.itemRef}>
      {imageId ? (
        <ProofImage key={imageId} library={library!} id={imageId} caption={item.caption} />
      ) : (
        <MissingImage caption={item.caption} />
      )}
      {videoId && (
        <CardButton
          ref={recording.showButton}
          variant="quiet"
          size="sm"
          busy={recording.state === 'loading'}
          aria-disabled={recording.state === 'loading' || undefined}
          aria-label={`${label}: ${item.caption}`}
          onClick={recording.play}
        >
          {label}
        </CardButton>
      )}
    </div>
  )
}

function MissingImage({ caption }: { caption: string }) {
  return <p className="card-muted">Screenshot not available here: {caption}</p>
}

function ProofImage({ library, id, caption }: { library: LibraryImageSource; id: string; caption: string }) {
  const { tileRef, image, hasFailed, fail } = useLazyImage<HTMLSpanElement>(
    (signal) => library.fetch(id, signal),
    caption,
    { owner: library, key: id },
  )
  if (hasFailed) return <MissingImage caption={caption} />
  return (
    <span ref={tileRef}>
      {image ? (
        <img src={image.url} alt={caption} onError={fail} />
      ) : (
        <span role="status" aria-label="Loading image" className="shimmer-fill record-proof-loading" />
      )}
    </span>
  )
}

type RecordingState = 'idle' | 'loading' | 'failed'

/** Loads a recording when it is asked for. Its address lives as long as it is shown. */
function useRecording(library: LibraryImageSource | undefined, id: string | null) {
  const [state, setState] = useState<RecordingState>('idle')
  const [url, setUrl] = useState<string | null>(null)
  const itemRef = useRef<HTMLDivElement>(null)
  const loading = useRef<AbortController | null>(null)
  /** The focus was on what the next view takes the place of. */
  const movesFocus = useRef(false)

  useEffect(() => () => loading.current?.abort(), [])
  useEffect(() => (url ? () => URL.revokeObjectURL(url) : undefined), [url])

  const noteFocus = (element: Element | null) => {
    const { activeElement } = document
    movesFocus.current = activeElement === document.body || !!element?.contains(activeElement)
  }
  const takeFocus = (element: HTMLElement | null) => {
    if (!element || !movesFocus.current) return
    movesFocus.current = false
    element.focus({ preventScroll: true })
  }

  async function play() {
    if (!library?.fetchVideo || !id || state === 'loading') return
    const current = new AbortController()
    loading.current = current
    setState('loading')
    try {
      const file = await library.fetchVideo(id, current.signal)
      if (current.signal.aborted) return
      noteFocus(itemRef.current)
      setUrl(URL.createObjectURL(file))
      setState('idle')
    } catch {
      if (!current.signal.aborted) setState('failed')
    }
  }

  return {
    state,
    url,
    itemRef,
    play: () => void play(),
    /** What arrived can't be played. */
    fail() {
      const player = document.activeElement?.closest('figure') ?? null
      movesFocus.current = player !== null
      setUrl(null)
      setState('failed')
    },
    showPlayer: takeFocus,
    showButton: takeFocus,
  }
}
