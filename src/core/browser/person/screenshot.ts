import type { Protocol } from 'devtools-protocol'
import { ToolRefusal } from '../operations/tool-result.ts'
import type { TabWork } from './command-work.ts'
import { viewportScript } from './page-scripts.ts'

const pictureLimit = 650_000
const smallWidth = 1280

export async function captureTab({ browser, tab, info }: TabWork): Promise<object> {
  const { tabs } = browser
  const { width, height, hidden } = await tabs.run(tab, viewportScript)
  if (hidden) await tabs.send(tab, 'Page.bringToFront')
  const capture = async (options: Protocol.Page.CaptureScreenshotRequest) =>
    (await tabs.send(tab, 'Page.captureScreenshot', { format: 'jpeg', optimizeForSpeed: true, ...options })).data

  let picture = await capture({ quality: 70 })
  if (picture.length > pictureLimit) {
    // A clip is counted from the beginning of the document, and as large as the person has zoomed it.
    const { pageX, pageY, zoom = 1 } = (await tabs.send(tab, 'Page.getLayoutMetrics')).cssVisualViewport
    const clip = { x: pageX * zoom, y: pageY * zoom, width: width * zoom, height: height * zoom }
    picture = await capture({ quality: 45, clip: { ...clip, scale: Math.min(1, smallWidth / clip.width) } })
  }
  if (picture.length > pictureLimit) {
    throw new ToolRefusal('too_large', 'The screenshot is too large. Use read instead.')
  }
  return { ...(await info()), format: 'jpeg', width, height, base64: picture }
}
