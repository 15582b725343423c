import type { Question } from '#platform/contract.ts'
import { escapeForPrompt } from '#shared/written-out.ts'

export type UserBrowserConfirmRequest =
  | {
      readonly kind: 'share'
      readonly agentName: string
      readonly browserName: string
      readonly title: string
      readonly url: string
    }
  | { readonly kind: 'action'; readonly agentName: string; readonly action: string; readonly url: string }

const nameLimit = 120

const named = (text: string) => {
  const characters = Array.from(escapeForPrompt(text))
  return characters.length > nameLimit ? `${characters.slice(0, nameLimit).join('')}…` : characters.join('')
}

/** Everything in it that agents and web pages chose shows its hidden characters. */
export function personQuestion(request: UserBrowserConfirmRequest): Question {
  const host = named(URL.parse(request.url)?.host || request.url)
  const agent = named(request.agentName)
  const choice = { defaultButton: 1, cancelButton: 1 }
  if (request.kind === 'share') {
    return {
      ...choice,
      title: 'Share a tab',
      message: `Share this ${request.browserName} tab with ${agent}?`,
      note: `${named(request.title) || host}\n${host}\n\nThe agent can read and use this tab until you press Stop on it.`,
      buttons: ['Share tab', 'Don’t share'],
    }
  }
  return {
    ...choice,
    title: 'Agent in your browser',
    message: `Allow ${agent} to go ahead with ${escapeForPrompt(request.action)} on ${host}?`,
    note: 'This may pay, send or delete something.',
    buttons: ['Allow once', 'Don’t allow'],
  }
}
