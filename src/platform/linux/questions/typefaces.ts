import type { WindowOptions } from '../../contract.ts'

/**
 * The typefaces of the application's page, as its style declares them. Their files are part of the text, since a small
 * window reaches nothing outside of itself.
 */
export async function readTypefaces({ read }: WindowOptions['pageFolder']): Promise<string> {
  const readAs = async (encoding: BufferEncoding, path: string) =>
    Buffer.from((await read(path)) ?? []).toString(encoding)
  const [, style] = /<link rel="stylesheet"[^>]* href="([^"]+)"/.exec(await readAs('utf8', '/index.html')) ?? []
  const faces =
    style === undefined ? [] : (await readAs('utf8', style)).matchAll(/(@font-face\{[^}]*url\()([^)]+)([^}]*\})/g)
  const whole = [...faces].map(
    async ([, before, file, after]) => `${before}data:font/woff2;base64,${await readAs('base64', file!)}${after}`,
  )
  return (await Promise.all(whole)).join('')
}
