import type { KeyPress } from '#shared/page-stream/keys.ts'
import type { Point, Rectangle, Subscribe } from './shapes.ts'

/**
 * Web pages inside the main window. Only the web can be opened: http and https, without a name or password in the
 * address. They get no permission, save no file, open no window and start no program.
 */
export interface WebViews {
  /** Answers at once; what is asked of the view waits for its start. */
  open(options: WebViewOptions): WebView
  /** Ends what still runs for views that are closed. Their cookies and storage stay. */
  release(): Promise<void>
}

export interface WebViewOptions {
  /** Views of one partition share cookies and storage, which last. */
  readonly partition: string
  readonly cornerRadius: number
  /** Keys that are the window's even while the person types into the page, such as "Control+k". */
  readonly windowKeys: readonly string[]
  /**
   * The page goes to another address by itself: by a link, a form, a redirect, or a window that it wanted to open. False
   * keeps it where it is, and an address leads it on there. Never asked for what is loaded through this interface.
   */
  mayNavigate(address: string): boolean | Promise<string>
  /** True keeps a key from the page. */
  takeKey(press: KeyPress): boolean
}

export interface WebViewState {
  /** Where the page is, or where it was sent. */
  readonly address: string
  readonly title: string
  readonly isLoading: boolean
  /** It answers nothing that the person does. Any address and `reload` take its place. */
  readonly isStuck: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
}

/** `page`: it could not be loaded. `download` and `print` are refused. `crash`: it has stopped. */
export type WebViewProblem = 'page' | 'download' | 'print' | 'crash'

export interface WebCookie {
  readonly url: string
  readonly name: string
  readonly value: string
  readonly path: string
  readonly secure: boolean
  readonly httpOnly: boolean
  readonly sameSite: 'lax'
  /** In seconds since 1970. */
  readonly expirationDate: number
}

export interface WebPicture {
  readonly width: number
  readonly height: number
  /** A JPEG in base64, never larger than the picture is. */
  encode(options: { width: number; quality: number }): Promise<{ width: number; height: number; base64: string }>
}

export type EditCommand = 'cut' | 'copy' | 'paste' | 'selectAll'

export interface WebView {
  /** Settles when it can show something; rejects when it never will. */
  readonly started: Promise<void>
  state(): WebViewState
  /** False once it is closed, or its page has crashed. */
  isAlive(): boolean
  /** Null hides it: then it costs nothing. At most one view is shown at a time. */
  place(rectangle: Rectangle | null): void
  load(address: string): void
  go(step: -1 | 1): void
  reload(): void
  stop(): void
  /** From now on the person types into the page, as soon as it is shown, unless they type elsewhere by then. */
  focus(): void
  edit(command: EditCommand): void
  /** What the page shows, also while it is hidden. Null when that is nothing. */
  capture(): Promise<WebPicture | null>
  /** The value of an expression in the page. */
  evaluate(expression: string, limitMs: number): Promise<unknown>
  storeCookie(cookie: WebCookie): Promise<void>
  hasDeveloperTools(): boolean
  toggleDeveloperTools(): void
  /** Opens the developer tools at what lies there in the page. */
  inspect(point: Point): void
  /** The page is not asked. */
  close(): void
  readonly onChanged: Subscribe<WebViewState>
  readonly onProblem: Subscribe<WebViewProblem>
  readonly onMenu: Subscribe<{
    /** In the page; `windowPoint` is the same in the window. */
    readonly point: Point
    readonly windowPoint: Point
    readonly link: string | null
  }>
}
