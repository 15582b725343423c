import type { DevToolsSession } from '../devtools/connection.ts'
import type { EditCommand } from '../web-view-contract.ts'

export const editLabels: Readonly<Record<EditCommand, string>> = {
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  selectAll: 'Select all',
}

/** Does it where the focus is, as if its key had been pressed, though with a key that means nothing by itself. */
export async function editText(session: DevToolsSession, command: EditCommand): Promise<void> {
  const key = { key: 'Unidentified', windowsVirtualKeyCode: 232 }
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, commands: [command] })
  await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
}
