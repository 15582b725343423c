import type { UpdateStatus } from '#bridge/records.ts'

/** What became of a check for updates. */
export function updateStatusText({ state, currentVersion, availableVersion, message }: UpdateStatus): string {
  if (message) return message
  switch (state) {
    case 'current':
      return `Quillmar ${currentVersion} is up to date.`
    case 'available':
      return `Version ${availableVersion} is available. Downloading in the background.`
    case 'ready':
      return 'Update ready. Use Restart in the sidebar to install it.'
    case 'downloading':
      return 'Downloading the update…'
    case 'preparing':
      return 'Unpacking and verifying the update…'
    case 'disabled':
      return 'Updates are unavailable in this build.'
    case 'installer-required':
      return 'Install Quillmar to enable automatic updates.'
    case 'error':
      return 'Could not check for updates. Try again.'
    case 'checking':
      return 'Checking for updates…'
    case 'idle':
      return 'No update result yet. Try again.'
  }
}
