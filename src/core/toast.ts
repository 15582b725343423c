import type { Notifier, PlatformNotification } from '#platform/contract.ts'

export interface Toast {
  /** False when it was closed before it was shown. */
  show(): Promise<boolean>
  close(): void
  onClick(callback: () => void): void
  onClose(callback: () => void): void
}

const confirmationLimitMs = 10_000
const notConfirmed = 'Desktop notification was not confirmed. Check macOS notification settings for Quillmar.'

export function confirmNotificationShown(
  notification: Pick<PlatformNotification, 'show' | 'onShown' | 'onClosed' | 'onFailed'>,
  limitMs: number,
  signal: AbortSignal,
): Promise<boolean> {
  if (signal.aborted) return Promise.resolve(false)
  const outcome = Promise.withResolvers<boolean>()
  const close = () => outcome.resolve(false)
  const fail = () => outcome.reject(new Error(notConfirmed))
  const timer = setTimeout(fail, limitMs)
  signal.addEventListener('abort', close, { once: true })
  const endings = [
    notification.onShown(() => outcome.resolve(true)),
    notification.onClosed(close),
    notification.onFailed(fail),
  ]
  try {
    notification.show()
  } catch (error) {
    outcome.reject(error)
  }
  return outcome.promise.finally(() => {
    clearTimeout(timer)
    signal.removeEventListener('abort', close)
    for (const end of endings) end()
  })
}

/** A notification of the desktop that says whether the person got to see it. */
export function createToast(notifier: Pick<Notifier, 'create'>, title: string, body: string): Toast {
  const notification = notifier.create({ title, body, silent: false })
  const closing = new AbortController()
  const once = (subscribe: PlatformNotification['onClicked'], callback: () => void): void => {
    const end = subscribe(() => {
      end()
      callback()
    })
  }
  return {
    show: () => confirmNotificationShown(notification, confirmationLimitMs, closing.signal),
    close() {
      closing.abort()
      notification.close()
    },
    onClick: (callback) => once(notification.onClicked, callback),
    onClose: (callback) => once(notification.onClosed, callback),
  }
}
