#!/usr/bin/env node
// Stands in the place of the browser on a machine without a display: it approves the stand-in service's sign-in, and
// allows the apps that somebody connects.
const address = new URL(process.argv[2] ?? '')
if (address.pathname === '/auth/cli') {
  const page = await fetch(address)
  const login = address.searchParams.get('login') ?? ''
  if (page.ok) {
    await fetch(new URL('/auth/cli', address), {
      method: 'POST',
      body: new URLSearchParams({ login, decision: 'approve' }),
    })
  }
}
if (address.pathname === '/connect/authorize') {
  await fetch(address, { method: 'POST', body: new URLSearchParams({ decision: 'allow' }) })
}
