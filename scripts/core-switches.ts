/** With what a package starts Node for the core. */
export const coreSwitches = [
  // Otherwise a signal opens a debugger to everybody on this machine.
  '--disable-sigusr1',
  // Room for what lives shortly. The core is no quicker with more, and keeps some 10 MB of it for nothing.
  '--max-semi-space-size=2',
]
