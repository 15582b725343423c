/** The one program of the runtime archive. Its first argument says which service it is. */
async function start([role, ...rest]: readonly string[]): Promise<void> {
  if (role === '--foreground') return (await import('./device-service/start.ts')).startDeviceService()
  if (role === '--standalone-local') return (await import('./local-host/start.ts')).startLocalHost(rest)
  throw new Error('Name the service to start')
}

try {
  await start(process.argv.slice(2))
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exit(1)
}
