import type { PageFolder } from './page-folder.ts'
import type { Questions } from './question-contract.ts'
import type { Point, Rectangle, Subscribe } from './shapes.ts'
import type { WebViews } from './web-view-contract.ts'

export type { FormOptions, FormWindow, Question, Questions } from './question-contract.ts'
export type { Point, Rectangle, Subscribe } from './shapes.ts'

/**
 * What the core asks of a desktop runtime, in the core's own terms. Another runtime may stand behind it: only the
 * entry chooses one. What a machine truly cannot do rejects with `NotAvailable`, never with a pretended success.
 */

export class NotAvailable extends Error {
  override readonly name = 'NotAvailable'
}

export type FolderName = 'applicationData' | 'userData' | 'browsingData' | 'logs' | 'temporary' | 'home' | 'resources'

export interface QuitRequest {
  /** The system ends us, or somebody at a terminal does: there may be nobody to answer a question. */
  readonly isDemanded: boolean
  cancel(): void
}

export interface App {
  readonly platform: NodeJS.Platform
  readonly isPackaged: boolean
  readonly version: string
  readonly osVersion: string
  readonly hostName: string
  /** Everything after the executable. */
  readonly arguments: readonly string[]
  /** What login services and the URL scheme start. */
  readonly launcher: string
  /** What runs a script of ours. */
  readonly interpreter: string
  hasSwitch(name: string): boolean
  switchValue(name: string): string | undefined
  appendSwitch(name: string, value: string): void
  setName(name: string): void
  folder(name: FolderName): string
  setFolder(name: FolderName, path: string): void
  /** True when the installer started us only to do its own work. */
  isInstallerEvent(): boolean
  /** Below the user-data folder; held until the process ends, however it ends. */
  requestSingleInstanceLock(): Promise<boolean>
  /** A later start, which ends and leaves its arguments to us. One that is refused waits for our end and runs itself. */
  readonly onSecondInstance: Subscribe<{ readonly arguments: readonly string[]; refuse(): void }>
  readonly onAllWindowsClosed: Subscribe
  /** Raised by every `quit`; a listener may cancel that one. */
  readonly onBeforeQuit: Subscribe<QuitRequest>
  readonly onWillQuit: Subscribe
  /** Also what an interrupt or a termination signal does. */
  quit(): void
  registerScheme(scheme: string): Promise<void>
}

export interface SecretStore {
  /** Reaches for the machine's secret store once; afterwards the synchronous questions have their answers. */
  open(options?: { readonly onlyExistingKey: boolean }): Promise<void>
  isEncryptionAvailable(): boolean
  /** `basic_text` stands for a store without protection. */
  selectedBackend(): string
  isAsyncEncryptionAvailable(): Promise<boolean>
  encrypt(text: string): Uint8Array
  decrypt(data: Uint8Array): string
  encryptAsync(text: string): Promise<Uint8Array>
  decryptAsync(data: Uint8Array): Promise<{ result: string }>
}

export interface MenuItem {
  readonly label: string
  run(): void
}

export const menuSeparator = Symbol('separator')

/** One call of the page: plain data, in which byte arrays stay byte arrays. */
export interface PageCall {
  readonly operation: string
  readonly arguments: readonly unknown[]
  readonly caller: PageCaller
}

export interface PageCaller {
  /** The page's id; the same for all calls of one window. */
  readonly pageId: string
  readonly isMainFrame: boolean
  /** Address of the calling frame, or the empty text when it is not known. */
  readonly frameAddress: string
  /** False once the calling frame is gone or shows another document. */
  isCurrent(): boolean
}

/**
 * How the bridge script reaches the core. The script runs in the page before the page's own code, so it is handed over
 * as text: it may use nothing outside its own body but its two arguments.
 */
export interface PageTransport {
  call(operation: string, args: readonly unknown[]): Promise<unknown>
  on(event: string, listener: (payload: unknown) => void): () => void
}

export interface PageScript {
  install(transport: PageTransport, start: unknown): void
  /** Plain data for `install`. */
  readonly start: unknown
}

/** Without a position the system chooses one. */
export interface WindowPlace extends Partial<Point> {
  readonly width: number
  readonly height: number
  /** Size and position are then those that it has when it is no longer maximised. */
  readonly maximized?: boolean
}

export interface WindowOptions {
  readonly title: string
  /** Asked once the work areas of all displays are known. The page is on its way by then. */
  choosePlace(workAreas: readonly Rectangle[]): WindowPlace
  readonly minimumWidth: number
  readonly minimumHeight: number
  readonly backgroundColor: string
  /**
   * The window's page: its virtual origin and the folder with its files, `index.html` first. What lies in `assets` never
   * changes under its name.
   */
  readonly pageOrigin: string
  readonly pageFolder: Pick<PageFolder, 'read'>
  /** Gives the page's document in place of `index.html`, or null. Asked each time that it loads. */
  readonly document?: () => Promise<Uint8Array | null>
  readonly script: PageScript
  /** What the page may use without being asked; everything else is refused. */
  readonly permissions: readonly WindowPermission[]
  /** Lets the page reach servers on this machine. */
  readonly allowLoopback: boolean
}

export type WindowPermission = 'fullscreen' | 'microphone'

export interface Page {
  readonly id: string
  /** Address of the window's own page. */
  readonly address: string
  /** Settles once it is shown; rejects with the browser's `code`, such as `ERR_ABORTED`. */
  load(): Promise<void>
  isLoading(): boolean
  /** One handler answers every call; its rejection reaches the page as an error with the same message and `kind`. */
  handleCalls(handler: (call: PageCall) => Promise<unknown>): void
  send(event: string, payload: unknown): void
  readonly onLoading: Subscribe
  readonly onLoaded: Subscribe
  /** The page's process ended, or its contents were destroyed. */
  readonly onGone: Subscribe
  /** Refused already; the listener learns the address. */
  readonly onOpenWindow: Subscribe<string>
  /** Refused already; the listener learns the address. Never raised for the page's own. */
  readonly onNavigateAway: Subscribe<string>
  /** Never raised for a link within the page. */
  readonly onLinkMenu: Subscribe<{ address: string; point: Point }>
}

export interface MainWindow {
  readonly page: Page
  bounds(): Rectangle
  /** The bounds outside maximised, minimised and full screen. */
  normalBounds(): Rectangle
  isMaximized(): boolean
  isMinimized(): boolean
  isFullScreen(): boolean
  isVisible(): boolean
  isDestroyed(): boolean
  isFocused(): boolean
  maximize(): Promise<void>
  restore(): Promise<void>
  minimize(): Promise<void>
  setPosition(x: number, y: number): Promise<void>
  show(): Promise<void>
  focus(): Promise<void>
  setBackgroundColor(color: string): Promise<void>
  setBackgroundThrottling(on: boolean): void
  /** Of its page, in the page's own pixels. */
  contentSize(): Pick<Rectangle, 'width' | 'height'>
  popupMenu(items: readonly (MenuItem | typeof menuSeparator)[], point: Point): Promise<void>
  /**
   * Whether the page can be left now, as it is also asked when the person closes the window. A page that refuses may
   * close the window itself later. One that does not answer cannot refuse.
   */
  canLeave(): Promise<boolean>
  /** Closes it in spite of whatever the page would refuse. */
  close(): Promise<void>
  readonly onBlur: Subscribe
  readonly onFocus: Subscribe
  /** Visible, minimised or restored anew. */
  readonly onVisibilityChanged: Subscribe
  readonly onMoved: Subscribe
  readonly onResized: Subscribe
  /** The last moment at which `normalBounds` and `isMaximized` answer. */
  readonly onClose: Subscribe
  readonly onClosed: Subscribe
}

export interface Windows {
  /** Starts what every window needs, so that the first one opens sooner. Failures show in `create`. */
  prepare(options: Pick<WindowOptions, 'title' | 'pageOrigin' | 'backgroundColor'>): void
  create(options: WindowOptions): Promise<MainWindow>
}

export interface PlatformNotification {
  /** Settles the outcome through the reports below. */
  show(): void
  close(): void
  readonly onShown: Subscribe
  readonly onClosed: Subscribe
  readonly onFailed: Subscribe<Error>
  readonly onClicked: Subscribe
}

export interface Notifier {
  /** Whether anybody shows notifications here. As long as nobody did, each call asks anew. */
  isSupported(): Promise<boolean>
  create(options: { title: string; body: string; silent: boolean }): PlatformNotification
}

export interface Clipboard {
  writeText(text: string): Promise<void>
}

export interface Opener {
  /** Settles once the default browser was asked. */
  openAddress(address: string): Promise<void>
}

export interface FileChoice {
  readonly title: string
  readonly multiple?: boolean
  /** Shows only files with these endings, under a name for all of them. */
  readonly only?: { readonly name: string; readonly endings: readonly string[] }
}

/** A line without `run` only tells something. */
export interface TrayLine {
  readonly label: string
  readonly run?: (() => void) | undefined
}

export interface TrayView {
  readonly tooltip: string
  readonly menu: readonly (TrayLine | typeof menuSeparator)[]
}

export interface TrayIcon {
  show(view: TrayView): void
  remove(): void
}

/** The icons that stay in the panel while no window is open. */
export interface Tray {
  /** `picture` names a small PNG. A panel that starts later takes the icon then. */
  open(options: { title: string; picture: string; clicked(): void }): Promise<TrayIcon>
}

export interface Dialogs {
  /** Null when cancelled. */
  chooseFolder(options: { title: string }): Promise<string | null>
  /** The same for several, where the desktop's own dialog takes them. The signal closes it. */
  chooseFolders(options: { title: string; accept?: string; signal?: AbortSignal }): Promise<readonly string[] | null>
  /** Null when cancelled. */
  chooseFiles(options: FileChoice): Promise<readonly string[] | null>
  /** Null when cancelled. */
  chooseSavePath(options: { title: string; defaultName: string }): Promise<string | null>
}

export interface Power {
  readonly onResume: Subscribe
}

/** The program in a build that sees and operates the screen. */
export interface ScreenDriver {
  /** Of its folder in the bundle's `Contents/Resources`. In a package `interpreter` lies in its `Contents/MacOS`. */
  readonly resourceName: string
  readonly source: { readonly driverVersion: string; readonly archiveSha256: string }
}

export interface ScreenPermissions {
  readonly accessibility: boolean
  readonly screenRecording: boolean
}

/** Agents may control the screen where the system lets the person allow that to us. */
export interface ScreenControl {
  readonly driver: ScreenDriver
  /** Asks the system anew each time, and never the person. */
  permissions(): ScreenPermissions
  /** The system asks the person. */
  askForAccessibility(): void
  /** Lists what could be recorded, for which the system asks the person. */
  askForScreenRecording(): Promise<unknown>
  readonly onLock: Subscribe
  readonly onUnlock: Subscribe
  readonly onSuspend: Subscribe
  readonly onResume: Subscribe
  /** `active`, `idle` or `locked`. May fail, or name a state that is not known here. */
  idleState(thresholdSeconds: number): string
}

export interface Network {
  /** The proxy that the desktop's settings name for an address; null for the direct way. */
  proxyFor(address: string): Promise<string | null>
  /** This machine reaches the network another way than before. What is open may have been cut without a word. */
  readonly onChanged: Subscribe
}

/** The operating system's own update framework. */
export interface UpdateFramework {
  readonly isSupported: boolean
  setFeedAddress(address: string, options?: { headers?: Record<string, string>; json?: boolean }): void
  checkForUpdates(): void
  quitAndInstall(): void
  readonly onError: Subscribe<Error>
  readonly onAvailable: Subscribe
  readonly onNotAvailable: Subscribe
  readonly onDownloaded: Subscribe<{ releaseName: string }>
}

export interface Platform {
  readonly app: App
  readonly windows: Windows
  readonly webViews: WebViews
  readonly secretStore: SecretStore
  readonly notifier: Notifier
  readonly tray: Tray
  readonly clipboard: Clipboard
  readonly opener: Opener
  readonly dialogs: Dialogs
  readonly questions: Questions
  readonly power: Power
  /** Missing where the system, or the build, has no such thing: nothing of it is offered then. */
  readonly screenControl?: ScreenControl
  readonly network: Network
  readonly updateFramework: UpdateFramework
}
