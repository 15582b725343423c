/// <reference lib="dom" />
import type { Modifiers } from '#shared/page-stream/keys.ts'
import type { ListOptions } from '#shared/page-stream/page-scripts/list-field.ts'

export interface Rect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface PointerReport {
  readonly type: 'pointer'
  readonly kind: 'down' | 'up' | 'move' | 'wheel'
  readonly x: number
  readonly y: number
  readonly button: number
  readonly buttons: number
  readonly modifiers: Modifiers
  readonly time: number
  readonly deltaX: number
  readonly deltaY: number
  readonly deltaMode: number
}

export interface KeyReport extends Modifiers {
  readonly type: 'key'
  readonly key: string
  readonly isDown: boolean
  readonly code: string
  readonly keyCode: number
  readonly location: number
  readonly isRepeat: boolean
}

export interface PastedContent {
  readonly text: string
  readonly html: string
  /** A PNG in base64. */
  readonly image?: string
}

export type Choice = { readonly index: number } | { readonly value: string }

/** What the person does with a web page that is shown in the window. */
export type StageReport =
  | PointerReport
  | KeyReport
  | { readonly type: 'compose' | 'insert'; readonly text: string }
  | { readonly type: 'paste'; readonly content: PastedContent }
  | { readonly type: 'picked'; readonly choice: Choice }
  /** The window has become dark or light. */
  | { readonly type: 'scheme' }
  /** By Tab. */
  | { readonly type: 'enter'; readonly isBack: boolean }

/** A field of a web page whose list or calendar is to open. */
export interface PickerRequest extends ListOptions {
  readonly kind: string
  readonly rect: Rect
  readonly value: string
  readonly min: string
  readonly max: string
  readonly step: string
  readonly isRtl: boolean
}

export interface Question {
  readonly heading: string
  readonly message: string
  readonly fields: readonly { readonly label: string; readonly type: 'text' | 'password'; readonly value: string }[]
  readonly accept: string
  /** Null leaves only one answer. */
  readonly cancel: string | null
}

export interface QuestionAnswer {
  /** Null: another page has taken the place, and the question is still open. */
  readonly isAccepted: boolean | null
  readonly values: readonly string[]
}

/** How the window is shown. */
export interface Display {
  /** Pixels of the display for each of the page's. */
  readonly scale: number
  readonly isDark: boolean
}

/** What the scripts of the stage share, in the layer's own world of the window's page. */
export interface PageStage {
  readonly host: HTMLElement
  readonly root: ShadowRoot
  readonly view: HTMLElement
  readonly canvas: HTMLCanvasElement
  /** Has the focus while the person types into the web page. */
  readonly keys: HTMLTextAreaElement
  say(message: StageReport): void
  place(rect: Rect | null, radius: number): Display
  clear(): void
  shape(cursor: string, title: string): void
  copy(content: { readonly text: string; readonly html: string }): boolean
  /** Only what nobody else in the window has. */
  takeKeys(): void
  /** Moves the focus out of the web page, as Tab would. */
  leave(isBack: boolean): void
  pick(request: PickerRequest): Promise<void>
  ask(question: Question): Promise<QuestionAnswer>
  endQuestion(): void
  withdrawQuestion(): void
  chooseFiles(wish: { readonly isMultiple: boolean; readonly accept: string }): Promise<readonly File[]>
}

declare global {
  var pageStage: PageStage | undefined
  var takeWebPageKey: ((event: KeyboardEvent) => void) | undefined
}
