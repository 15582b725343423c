import type { WebView } from '#platform/web-view-contract.ts'

export interface PageCapture {
  readonly format: 'jpeg'
  readonly width: number
  readonly height: number
  readonly base64: string
}

const maxWidth = 1280
const maxLength = 512_000
const qualities = [0.7, 0.5, 0.35]

/** A picture that is small enough for an agent. */
export async function capturePage(view: WebView): Promise<PageCapture> {
  const picture = await view.capture()
  if (!picture) throw new Error('The page has nothing to show yet')
  for (const quality of qualities) {
    const encoded = await picture.encode({ width: Math.min(maxWidth, picture.width), quality })
    if (encoded.base64.length <= maxLength) return { format: 'jpeg', ...encoded }
  }
  throw new Error('The page is too large to capture')
}
