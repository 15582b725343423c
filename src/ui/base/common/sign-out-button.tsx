import { useState } from 'react'
import { Button } from '../kit/button.tsx'
import { Text } from '../kit/text.tsx'
import { pageBridge } from './page-bridge.ts'

/** The way out where the account menu may be missing: it needs nothing but the core. */
export function SignOutButton({ onSignedOut }: { onSignedOut?: () => void }) {
  const [state, setState] = useState<'idle' | 'busy' | 'failed'>('idle')
  async function signOut() {
    setState('busy')
    try {
      await pageBridge.signOut?.()
      setState('idle')
      onSignedOut?.()
    } catch {
      setState('failed')
    }
  }
  return (
    <>
      <Button variant="ghost" size="compact-md" busy={state === 'busy'} onClick={() => void signOut()}>
        Sign out
      </Button>
      {state === 'failed' && (
        <Text role="alert" tone="danger" className="w-full">
          Could not stop this computer’s background service. Try signing out again.
        </Text>
      )}
    </>
  )
}
