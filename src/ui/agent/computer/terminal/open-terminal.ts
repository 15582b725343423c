import type { Terminal } from '@xterm/xterm'
import { hasAtMostBytes, jsonBytes } from '#shared/checks.ts'
import { shortcutLetter } from '#shared/page-stream/keys.ts'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'
import { copyText } from '#ui/conversation/markdown/copy-text.ts'
import { mayTakeFocus } from '../may-take-focus.ts'
import { nextFontSize, readFontSize, saveFontSize } from './font-size.ts'
import { createOutputQueue } from './output-queue.ts'
import { terminalTheme } from './theme.ts'

export interface TerminalOptions {
  readonly area: HTMLElement
  readonly url: string
  readonly onOpen: () => void
  readonly onOpenLink: (url: string) => void
  /** With what is to be said about an input that is too large, or null after one that was sent. */
  readonly onNotice: (notice: string | null) => void
  readonly onEnd: (message: string) => void
}

const fallbackFont = 'ui-monospace, "SF Mono", Menlo, Consolas, monospace'
const maxInputBytes = 65_536
const maxFrameBytes = 131_071

const loadTerminal = () =>
  Promise.all([
    import('@xterm/xterm'),
    import('@xterm/addon-fit'),
    import('@xterm/addon-web-links'),
    import('@xterm/addon-unicode11'),
    import('@xterm/xterm/css/xterm.css'),
  ])

async function loadFont(area: HTMLElement, size: number): Promise<string> {
  const family = getComputedStyle(area.parentElement ?? area).fontFamily
  try {
    await Promise.all([400, 700].map((weight) => document.fonts.load(`${weight} ${size}px ${family}`)))
    return family || fallbackFont
  } catch {
    return fallbackFont
  }
}

/** Without a graphics card the browser draws it in software, which is slower than drawing text. */
function hasGraphicsCard(): boolean {
  const graphics = document.createElement('canvas').getContext('webgl2')
  const names = graphics?.getExtension('WEBGL_debug_renderer_info')
  const renderer = names && String(graphics!.getParameter(names.UNMASKED_RENDERER_WEBGL))
  graphics?.getExtension('WEBGL_lose_context')?.loseContext()
  return renderer ? !/swiftshader|llvmpipe|software/i.test(renderer) : false
}

async function drawWithGraphicsCard(terminal: Terminal): Promise<void> {
  if (!hasGraphicsCard()) return
  const { WebglAddon } = await import('@xterm/addon-webgl')
  const renderer = new WebglAddon()
  renderer.onContextLoss(() => renderer.dispose())
  try {
    terminal.loadAddon(renderer)
  } catch {
    renderer.dispose()
  }
}

const isMac = /^(?:Mac|iPhone|iPad)/.test(navigator.platform)

/** Runs a shell of the computer in `area`. Returns the function that ends it. */
export function openTerminal(options: TerminalOptions): () => void {
  const { area, onEnd } = options
  const disposal = new AbortController()
  const { signal } = disposal
  const end = (message: string) => signal.aborted || onEnd(message)

  async function start(): Promise<void> {
    const [{ Terminal }, { FitAddon }, { WebLinksAddon }, { Unicode11Addon }] = await loadTerminal()
    let fontSize = readFontSize()
    const fontFamily = await loadFont(area, fontSize)
    if (signal.aborted) return

    const terminal = new Terminal({
      allowProposedApi: true,
      fontFamily,
      fontSize,
      lineHeight: 1.15,
      scrollback: 5000,
      cursorBlink: !prefersReducedMotion(),
      macOptionIsMeta: true,
      screenReaderMode: true,
      // Those that a program marks as such; the others are found by the addon below.
      linkHandler: { activate: (_, url) => options.onOpenLink(url) },
      theme: terminalTheme(area.parentElement ?? area),
    })
    const fitting = new FitAddon()
    terminal.loadAddon(fitting)
    terminal.loadAddon(new Unicode11Addon())
    terminal.unicode.activeVersion = '11'
    terminal.loadAddon(new WebLinksAddon((_, url) => options.onOpenLink(url)))
    terminal.open(area)
    terminal.textarea?.setAttribute('aria-label', 'Agent terminal input. Shift Tab leaves the terminal.')
    const fit = () => area.clientWidth > 0 && fitting.fit()
    const refit = () => {
      terminal.clearTextureAtlas()
      fit()
      terminal.refresh(0, terminal.rows - 1)
    }
    fit()
    void drawWithGraphicsCard(terminal).catch(() => undefined)

    const socket = new WebSocket(options.url)
    socket.binaryType = 'arraybuffer'
    const send = (frame: object) => {
      if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(frame))
    }
    const sendSize = () => send({ type: 'resize', cols: terminal.cols, rows: terminal.rows })

    const show = createOutputQueue({
      write: (bytes, onShown) => terminal.write(bytes, onShown),
      // The computer sends more only when this has been shown.
      onShown: (bytes) => send({ type: 'ack', bytes }),
    })

    const sizes = new ResizeObserver(fit)
    sizes.observe(area)
    document.fonts.addEventListener('loadingdone', refit, { signal })
    signal.addEventListener('abort', () => {
      sizes.disconnect()
      socket.close()
      terminal.dispose()
    })

    terminal.attachCustomKeyEventHandler((event) => {
      if (event.key === 'Tab' && event.shiftKey) return false
      // Without Shift, the key interrupts what runs.
      if (event.ctrlKey && event.shiftKey && shortcutLetter(event) === 'C') {
        if (event.type === 'keydown' && terminal.hasSelection()) copyText(terminal.getSelection())
        return false
      }
      const size = nextFontSize(fontSize, event.key)
      if (event.type !== 'keydown' || size === null || event.altKey || !(isMac ? event.metaKey : event.ctrlKey)) {
        return true
      }
      event.preventDefault()
      fontSize = size
      terminal.options.fontSize = size
      saveFontSize(size)
      refit()
      return false
    })

    terminal.onData((data) => {
      const frame = { type: 'input', data }
      const isTooLarge = !hasAtMostBytes(data, maxInputBytes) || jsonBytes(frame) > maxFrameBytes
      options.onNotice(isTooLarge ? 'That paste is too large. Paste less at a time.' : null)
      if (!isTooLarge) send(frame)
    })
    terminal.onResize(sendSize)

    socket.addEventListener(
      'open',
      () => {
        options.onOpen()
        sendSize()
        if (mayTakeFocus(area)) terminal.focus()
      },
      { signal },
    )
    socket.addEventListener(
      'message',
      ({ data }: MessageEvent<unknown>) => {
        if (data instanceof ArrayBuffer) show(new Uint8Array(data))
      },
      { signal },
    )
    socket.addEventListener('error', () => end('The terminal could not connect.'), { signal })
    socket.addEventListener(
      'close',
      () => {
        terminal.options.disableStdin = true
        terminal.options.cursorBlink = false
        end('The terminal session ended.')
      },
      { signal },
    )
  }

  start().catch(() => end('The terminal could not load.'))
  return () => disposal.abort()
}
