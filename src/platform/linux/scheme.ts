import { execFile } from 'node:child_process'
import { mkdir, rename, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** The quoting rules of desktop entries: percent signs name arguments there. */
function quote(path: string): string {
  const text = path.replaceAll('%', '%%')
  // Some desktops cannot read a quoted program, so quote only what needs it.
  return /^[\w@%+=:,./-]+$/.test(text) ? text : `"${text.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`
}

export function desktopEntry(scheme: string, name: string, launcher: string): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${quote(launcher)} %U`,
    `StartupWMClass=${name.replaceAll(' ', '')}`,
    `MimeType=x-scheme-handler/${scheme};`,
    'Terminal=false',
    '',
  ].join('\n')
}

/** Makes the launcher the person's handler for addresses of the scheme. */
export async function registerScheme(scheme: string, name: string, launcher: string): Promise<void> {
  const dataFolder = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  const folder = join(dataFolder, 'applications')
  const file = `${scheme}.desktop`
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, `${file}.tmp`), desktopEntry(scheme, name, launcher))
  await rename(join(folder, `${file}.tmp`), join(folder, file))
  await run('xdg-mime', ['default', file, `x-scheme-handler/${scheme}`], { timeout: 10_000 })
}
