import type { FieldErrors } from '#shared/api-error.ts'
import type { SlackApp } from '#ui/state/api/channel-records.ts'

export interface AppActions {
  readonly isSaving: boolean
  readonly fieldErrors: FieldErrors
  prepare(): void
  /** Gives the service what it needs to speak as the bot. Nothing of it is kept here after a success. */
  connect(credentials: { readonly bot_token: string; readonly signing_secret: string }): void
  disconnect(): void
  checkConnection(): void
  /** Whether Slack was looked at since the last change, and has still not verified the events. */
  readonly check: 'none' | 'running' | 'unverified'
  replace(): void
  cancelReplacing(): void
}

/** A page of the app's settings at Slack. */
export const settingsPage = ({ settings_url: url }: SlackApp, page: string): string | null =>
  url ? `${url.replace(/\/$/, '')}/${page}` : null
