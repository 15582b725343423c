import type { StandInService } from '../create-service.ts'

/** Signs the stand-in's first person in, and gives the token. */
export async function signIn(cloud: StandInService, origin: string): Promise<string> {
  const post = async (path: string, body: object) => {
    const response = await fetch(new URL(path, origin), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
    if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`)
    return (await response.json()) as Record<string, string>
  }
  cloud.faults.set({ signIn: 'approve' })
  const login = await post('/api/v1/auth/cli/start', { name: 'Test', client_kind: 'desktop', intent: 'signin' })
  const { login_id, polling_token } = login
  const { api_token } = await post('/api/v1/auth/cli/exchange', { login_id, polling_token })
  return api_token!
}
