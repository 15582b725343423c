import { createSerialQueue } from '#shared/serial-queue.ts'
import { applyThemeColours, diagramThemeVariables } from './diagram-colours.ts'

export interface RenderedDiagram {
  readonly svg: string
  /** Shown, it would make the page ask some address for a picture. */
  readonly fetches: boolean
}

const kinds = /^(?:\s|%%[^\n]*(?:\n|$))*(?:flowchart|graph|sequenceDiagram|pie|xychart-beta|xychart)\b/
const settings = /(?:@|%%)\s*\{|^\s*---\s*$|\b(?:classDef|linkStyle|style|click)\s/im
/** Also one that is written with codes for its signs. */
const address = /\/\/|https?|url|import|\\|&#|#\d+;|sol;/i

/** Whether a fenced block is shown as a diagram. Its own settings and links can name addresses. */
export function isDiagramSource(source: string, mayFetch: boolean): boolean {
  return kinds.test(source) && (mayFetch || !settings.test(source) || !address.test(source))
}

const diagrams = new Map<string, Promise<RenderedDiagram>>()
const queue = createSerialQueue()
let renderCount = 0

/** The same source is drawn once for the life of the page. */
export function renderDiagram(source: string): Promise<RenderedDiagram> {
  const known = diagrams.get(source)
  if (known) return known
  const diagram = queue.run(() => draw(source))
  diagrams.set(source, diagram)
  return diagram
}

const axis = { labelFontSize: 12, titleFontSize: 12, axisLineWidth: 1, tickWidth: 1 }

async function draw(source: string): Promise<RenderedDiagram> {
  const { default: mermaid } = await import('mermaid')
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    theme: 'base',
    themeVariables: diagramThemeVariables,
    xyChart: { width: 640, height: 360, titleFontSize: 15, xAxis: axis, yAxis: axis },
    flowchart: { nodeSpacing: 28, rankSpacing: 32, padding: 10, diagramPadding: 4, minNodeWidth: 48 },
    sequence: { width: 120, height: 40, mirrorActors: false },
  })
  renderCount += 1
  const { svg } = await mermaid.render(`agent-diagram-${renderCount}`, source)
  return { svg: applyThemeColours(withReadableTexts(svg)), fetches: fetchesPictures(svg) }
}

/** A screen reader takes a picture as a whole, and would find nothing that is written in it. */
const withReadableTexts = (svg: string) => svg.replace(/^(<svg\b[^>]*) role="img"/, '$1 role="group"')

/** Read in a document of its own, where nothing loads. */
function fetchesPictures(svg: string): boolean {
  const page = new DOMParser().parseFromString(svg, 'text/html')
  if (page.querySelector('img, image, feImage, foreignObject, iframe, object, embed, video, audio, link')) return true
  const isOutside = (text: string) => /@import|url\(\s*['"]?\s*(?!['"]?#)/i.test(text)
  return [...page.querySelectorAll('*')].some(
    (element) =>
      (element.localName === 'style' && isOutside(element.textContent)) ||
      [...element.attributes].some(({ name, value }) =>
        /(?:^|:)href$/.test(name) && element.localName === 'use' ? !value.startsWith('#') : isOutside(value),
      ),
  )
}
