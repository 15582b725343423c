/** The part of the VNC client that we use. Its published types describe an older form of the package. */
declare module '@novnc/novnc' {
  interface RfbOptions {
    readonly shared?: boolean
    readonly credentials?: Readonly<Record<string, unknown>>
  }

  export default class RFB extends EventTarget {
    constructor(target: HTMLElement, url: string, options?: RfbOptions)
    viewOnly: boolean
    scaleViewport: boolean
    resizeSession: boolean
    background: string
    sendKey(keysym: number, code: string | null, down?: boolean): void
    clipboardPasteFrom(text: string): void
    focus(options?: FocusOptions): void
    blur(): void
    disconnect(): void
  }
}
