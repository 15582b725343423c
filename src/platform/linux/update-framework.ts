import { NotAvailable, type UpdateFramework } from '../contract.ts'

const refuse = () => {
  throw new NotAvailable('This system updates its applications itself')
}
const never = () => () => undefined

export const updateFramework: UpdateFramework = {
  isSupported: false,
  setFeedAddress: refuse,
  checkForUpdates: refuse,
  quitAndInstall: refuse,
  onError: never,
  onAvailable: never,
  onNotAvailable: never,
  onDownloaded: never,
}
