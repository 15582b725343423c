/// <reference lib="dom" />
/// <reference lib="es2026.typedarrays" />
import type { PastedContent } from './stage-types.ts'

/** What a web page has copied. */
export async function readClipboard(): Promise<PastedContent> {
  const found = { text: '', html: '' }
  for (const item of await navigator.clipboard.read()) {
    const read = async (type: string) => (item.types.includes(type) ? (await item.getType(type)).text() : '')
    found.text ||= await read('text/plain')
    found.html ||= await read('text/html')
  }
  return found
}

export async function writeClipboard({ text, html, image }: PastedContent): Promise<void> {
  await navigator.clipboard.write([
    new ClipboardItem({
      ...(text && { 'text/plain': new Blob([text], { type: 'text/plain' }) }),
      ...(html && { 'text/html': new Blob([html], { type: 'text/html' }) }),
      ...(image && { 'image/png': new Blob([Uint8Array.fromBase64(image)], { type: 'image/png' }) }),
    }),
  ])
}

export async function shrinkPicture({ data, width, quality }: { data: string; width: number; quality: number }) {
  const whole = await createImageBitmap(new Blob([Uint8Array.fromBase64(data)]))
  const scale = Math.min(1, width / whole.width)
  const canvas = new OffscreenCanvas(Math.round(whole.width * scale), Math.round(whole.height * scale))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(whole, 0, 0, canvas.width, canvas.height)
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality })
  return {
    width: canvas.width,
    height: canvas.height,
    base64: new Uint8Array(await blob.arrayBuffer()).toBase64(),
  }
}
