import { html } from 'hono/html'
import type { Organization, User } from './workspace.ts'

interface Account {
  readonly value: string
  readonly user: User
  readonly organization: Organization | null
}

type Markup = ReturnType<typeof html>

const style = `
  :root { color-scheme: light dark; --ink: light-dark(#242424, #eeeeee); --soft: light-dark(#6b6b6b, #a8a8a8);
    --ground: light-dark(#f4f4f4, #141414); --card: light-dark(#ffffff, #1f1f1f); --line: light-dark(#e0e0e0, #363636);
    --accent: light-dark(#242424, #f1f93b); --on-accent: light-dark(#ffffff, #171717) }
  * { box-sizing: border-box }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 24px; background: var(--ground);
    color: var(--ink); font: 16px/1.5 system-ui, sans-serif }
  main { width: min(100%, 420px); padding: 32px; border: 1px solid var(--line); border-radius: 20px; background: var(--card) }
  h1 { margin: 0 0 8px; font-size: 22px; line-height: 1.25; letter-spacing: -0.01em; text-wrap: balance }
  p { margin: 0 0 24px; color: var(--soft); text-wrap: pretty }
  fieldset { margin: 0 0 24px; padding: 0; border: 0; display: grid; gap: 8px }
  legend { padding: 0; margin-bottom: 8px; font-weight: 600; font-size: 14px }
  label { display: flex; gap: 12px; align-items: center; padding: 10px 14px; border: 1px solid var(--line); border-radius: 12px; cursor: pointer }
  label:has(:checked) { border-color: var(--accent) }
  label span { display: block; font-size: 14px; color: var(--soft) }
  input { accent-color: var(--accent) }
  .actions { display: grid; grid-template-columns: 1fr 2fr; gap: 8px }
  button { min-height: 44px; border: 1px solid var(--line); border-radius: 999px; background: none; color: inherit; font: inherit; font-weight: 600; cursor: pointer }
  button:is([value=approve], [value=allow]) { border-color: transparent; background: var(--accent); color: var(--on-accent) }
  :focus-visible { outline: 2px solid var(--accent); outline-offset: 2px }
`

const page = (title: string, body: Markup): Markup =>
  html`<!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <link rel="icon" href="data:," />
        <title>${title} · Quillmar</title>
        <style>
          ${style}
        </style>
      </head>
      <body>
        <main>${body}</main>
      </body>
    </html>`

export function approvalPage(login: string, accounts: readonly Account[]): Markup {
  const choices = accounts.map(
    ({ value, user, organization }, index) =>
      html`<label
        ><input type="radio" name="account" value="${value}" ${index === 0 ? 'checked' : ''} />
        <div>${user.name}<span>${organization?.name ?? 'No organization yet'}</span></div></label
      >`,
  )
  return page(
    'Sign in',
    html`<h1>Sign in to Quillmar on this computer?</h1>
      <p>Approve only if you just chose “Sign in” in the desktop application yourself.</p>
      <form method="post" action="/auth/cli">
        <input type="hidden" name="login" value="${login}" />
        <fieldset>
          <legend>Continue as</legend>
          ${choices}
        </fieldset>
        <div class="actions">
          <button name="decision" value="deny">Deny</button>
          <button name="decision" value="approve">Approve</button>
        </div>
      </form>`,
  )
}

export function resultPage(title: string, text: string): Markup {
  return page(
    title,
    html`<h1>${title}</h1>
      <p style="margin: 0">${text}</p>`,
  )
}

/** Where a person lets the organization use an account at an app. */
export function authorizationPage(title: string): Markup {
  return page(
    title,
    html`<h1>${title}</h1>
      <p>This page stands for the app’s own sign-in.</p>
      <form method="post">
        <div class="actions">
          <button name="decision" value="fail">Fail</button>
          <button name="decision" value="allow">Allow</button>
        </div>
      </form>`,
  )
}
