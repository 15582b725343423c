import { z } from 'zod'
import { approvalPage, resultPage } from './approval-page.ts'
import { type Api, json, readBody, Refusal, text } from './http.ts'
import type { Service } from './service.ts'
import type { Session } from './sessions.ts'
import { newId } from './workspace.ts'

interface Login {
  readonly pollingToken: string
  readonly expiresAt: number
  answer: Session | 'denied' | null
}

const loginMinutes = 10

export function addAuthRoutes(api: Api, service: Service): void {
  const logins = new Map<string, Login>()
  const accounts = () =>
    service.workspace.users.flatMap((user) =>
      (user.organizationIds.length > 0 ? user.organizationIds : [null]).map((organizationId) => ({
        value: `${user.id} ${organizationId ?? ''}`.trim(),
        user,
        organization: service.workspace.organizations.find(({ id }) => id === organizationId) ?? null,
      })),
    )

  const sessionFor = (account: string | undefined): Session => {
    const chosen = account ? accounts().find(({ value }) => value === account) : accounts()[0]
    if (!chosen) throw new Refusal(422, 'The account does not exist.')
    return { userId: chosen.user.id, organizationId: chosen.organization?.id ?? null }
  }

  const openLogin = (id: string | undefined): Login => {
    const login = id ? logins.get(id) : undefined
    if (!login || login.expiresAt <= Date.now()) throw new Refusal(404, 'This sign-in has expired.')
    return login
  }

  api.post('/api/v1/auth/cli/start', async (c) => {
    await readBody(c, { name: text, client_kind: z.literal('desktop'), intent: z.enum(['signin', 'signup']) })
    const mode = service.faults.current.signIn
    const id = newId('login')
    const login: Login = {
      pollingToken: newId('poll'),
      expiresAt: Date.now() + (mode === 'expire' ? 0 : loginMinutes * 60_000),
      answer: mode === 'deny' ? 'denied' : mode === 'approve' ? sessionFor(undefined) : null,
    }
    logins.set(id, login)
    return json({
      login_id: id,
      polling_token: login.pollingToken,
      verification_url: `${new URL(c.req.url).origin}/auth/cli?login=${id}`,
      expires_at: new Date(login.expiresAt).toISOString(),
      poll_interval_seconds: 1,
    })
  })

  api.post('/api/v1/auth/cli/exchange', async (c) => {
    const { login_id, polling_token } = await readBody(c, { login_id: text, polling_token: text })
    const login = openLogin(login_id)
    if (login.pollingToken !== polling_token) throw new Refusal(403, 'The polling token is wrong.')
    if (login.answer === 'denied') throw new Refusal(403, 'The sign-in was denied.', { code: 'access_denied' })
    if (!login.answer) return json({ status: 'pending' })
    const token = newId('token')
    service.sessions.add(token, login.answer)
    logins.delete(login_id)
    const { userId, organizationId } = login.answer
    return json({
      status: 'complete',
      api_token: token,
      user: { id: userId },
      ...(organizationId && { organization: { id: organizationId } }),
    })
  })

  api.get('/auth/cli', (c) => {
    const id = c.req.query('login')
    const login = id ? logins.get(id) : undefined
    if (!id || !login || login.answer || login.expiresAt <= Date.now())
      return c.html(resultPage('This link has expired', 'Go back to Quillmar and sign in again.'), 404)
    return c.html(approvalPage(id, accounts()))
  })

  api.post('/auth/cli', async (c) => {
    const form = await c.req.parseBody<{ login?: string; decision?: string; account?: string }>()
    const login = openLogin(form.login)
    if (form.decision === 'deny') {
      login.answer = 'denied'
      return c.html(resultPage('Sign-in denied', 'Nobody was signed in. You can close this page.'))
    }
    if (form.decision !== 'approve') throw new Refusal(422, 'Approve or deny the sign-in.')
    login.answer = sessionFor(form.account)
    return c.html(resultPage('You are signed in', 'Go back to Quillmar. You can close this page.'))
  })
}
