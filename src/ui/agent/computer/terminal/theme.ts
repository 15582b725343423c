import type { ITheme } from '@xterm/xterm'

const palette = {
  black: '#3b3b40',
  red: '#ff6b6b',
  green: '#5fd38d',
  yellow: '#f2c94c',
  blue: '#5aa9ff',
  magenta: '#c792ea',
  cyan: '#56d4dd',
  white: '#d4d4d8',
  brightBlack: '#71717a',
  brightRed: '#ff8f8f',
  brightGreen: '#86e3ac',
  brightYellow: '#ffdc73',
  brightBlue: '#85c1ff',
  brightMagenta: '#dbb2f7',
  brightCyan: '#86e6ec',
  brightWhite: '#fafafa',
  selectionBackground: 'rgba(90, 169, 255, 0.35)',
} satisfies ITheme

/** The terminal has the ground and the ink of the element that it stands in. */
export function terminalTheme(element: Element): ITheme {
  const { backgroundColor: background, color: foreground } = getComputedStyle(element)
  return { ...palette, background, cursorAccent: background, foreground, cursor: foreground }
}
