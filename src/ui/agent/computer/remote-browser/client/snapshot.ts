import type { Protocol } from 'devtools-protocol'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import type { ListOptions } from '#shared/page-stream/page-scripts/list-field.ts'
import type { Box, Size } from '#shared/page-stream/pointer.ts'
import type { DevToolsMethod, DevToolsParams } from '#shared/devtools/calls.ts'

export type BrowserTarget = Protocol.Target.TargetInfo
export type PageDialog = Protocol.Page.JavascriptDialogOpeningEvent

export interface BrowserExtension {
  readonly id: string
  readonly name: string
  readonly version: string
  readonly enabled: boolean
}

export interface ExtensionPopup extends Size {
  readonly targetId: string
  readonly name: string
}

export interface RemoteBrowserSnapshot {
  readonly status: 'connecting' | 'ready' | 'disconnected'
  /** In the order first seen. */
  readonly tabs: readonly BrowserTarget[]
  readonly activeId: string | null
  readonly url: string
  readonly canBack: boolean
  readonly canForward: boolean
  readonly loading: boolean
  /** The selected tab is attached and sends its picture. */
  readonly pageReady: boolean
  /** Why the selected tab does not answer: most likely it asked something while nobody was there, or it has crashed. */
  readonly standstill: 'question' | 'crash' | null
  readonly error: string | null
  readonly dialog: PageDialog | null
  readonly extensions: readonly BrowserExtension[]
  /** Whether the list holds every extension, or only those loaded from a folder. */
  readonly extensionCatalog: 'all' | 'unpacked' | null
  /** Extensions can be loaded and run from here. */
  readonly extensionActionsAvailable: boolean
  readonly extensionsBusy: boolean
  readonly extensionsError: string | null
  readonly extensionPopup: ExtensionPopup | null
}

export const initialSnapshot: RemoteBrowserSnapshot = {
  status: 'connecting',
  tabs: [],
  activeId: null,
  url: '',
  canBack: false,
  canForward: false,
  loading: false,
  pageReady: false,
  standstill: null,
  error: null,
  dialog: null,
  extensions: [],
  extensionCatalog: null,
  extensionActionsAvailable: false,
  extensionsBusy: false,
  extensionsError: null,
  extensionPopup: null,
}

/** Which of the two pictures: the selected tab, or what an extension opened above it. */
export type PageKind = 'page' | 'extension'

export interface RemoteFrame {
  /** In base64. */
  readonly data: string
  readonly kind: PageKind
  readonly format: 'jpeg' | 'webp'
  /** The size of the page in its own pixels; absent where the picture has that size. */
  readonly viewport?: Size
  /** False once something else is shown. */
  isCurrent(): boolean
  /** To be called when the frame was drawn or could not be read: the browser waits for it. */
  acknowledge(): void
}

/** The list of a field, whose place is in the page's own pixels. */
export interface PageList extends Box, ListOptions {}

export type InputMethod = Extract<
  DevToolsMethod,
  'Input.dispatchMouseEvent' | 'Input.dispatchKeyEvent' | 'Input.insertText'
>

/** Settles when the page has taken the input, or cannot any more. It never fails. */
export type SendInput = <Method extends InputMethod>(
  method: Method,
  params: NonNullable<DevToolsParams<Method>>,
  kind?: PageKind,
) => Promise<void>

/** The browser of an agent's computer. What gives nothing back never fails: the snapshot's `error` tells. */
export interface RemoteBrowserClient extends ReadableStore<RemoteBrowserSnapshot> {
  /** Whether anybody can see the page. A page that nobody sees sends nothing. */
  setActive(active: boolean): void
  select(targetId: string): void
  /** Gives the new tab's target id, or null when none was opened. */
  newTab(address?: string): Promise<string | null>
  closeTab(targetId: string): void
  /** Settles once the page has come, or never will. */
  navigate(address: string): Promise<void>
  reload(): void
  travel(step: -1 | 1): void
  resize(size: Size, pixelRatio: number): void
  readonly input: SendInput
  answerDialog(accept: boolean, text?: string): void
  /** The selected text. */
  copy(kind?: PageKind): Promise<string>
  /** Closes the list that a field of the page has opened, for it to be shown elsewhere. Null when none is open. */
  takeList(kind: PageKind): Promise<PageList | null>
  /** For the field whose list was taken. */
  chooseFromList(index: number, kind: PageKind): Promise<void>
  bringSelectedTabToFront(): Promise<boolean>
  refreshExtensions(): Promise<boolean>
  loadExtension(folder: string): Promise<boolean>
  runExtension(id: string): Promise<boolean>
  streamExtensionPopup(targetId: string): void
  closeExtensionPopup(): void
  manageExtensions(): Promise<boolean>
  /** Tells the page its size anew: it loses it with whoever else had attached to it. */
  refit(): void
  /** Settles when the selected tab is free of this client. */
  close(): Promise<void>
}
