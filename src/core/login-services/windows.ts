import { lstat } from 'node:fs/promises'
import { win32 } from 'node:path'
import { isDescriptorInstalled, removeDescriptor, writeDescriptor } from './descriptor-file.ts'
import { checkCommand, type LoginServiceDescriptor, type LoginServiceInput, namesOf } from './descriptor.ts'
import { type LoginServiceInstaller, mustSucceed } from './installer.ts'
import type { RunCommand } from './run-command.ts'
import { escapeXml } from './xml.ts'

export async function readSid(execute: RunCommand): Promise<string | null> {
  const { code, stdout } = await execute('whoami.exe', ['/user', '/fo', 'csv', '/nh'])
  return code === 0 ? (/\bS-1-5-\d+(?:-\d+)*\b/.exec(stdout)?.[0] ?? null) : null
}

/** The folder that holds each version of the application in one of its own; null when this is no such installation. */
export async function findSquirrelRoot(executable: string): Promise<string | null> {
  const folder = win32.dirname(executable)
  const root = win32.dirname(folder)
  if (!/^app-\d+(\.\d+){2,3}$/.test(win32.basename(folder))) return null
  const updater = await lstat(win32.join(root, 'Update.exe')).catch(() => null)
  return updater?.isFile() ? root : null
}

/** A text that PowerShell takes as it stands. It knows the typographic quotes too. */
const literal = (text: string) => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`

/** One argument as Windows programs take their command line apart. */
function argument(text: string): string {
  if (text !== '' && !/[\s"]/.test(text)) return text
  return `"${text.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
}

const encoded = (script: string) => [
  '-NoProfile',
  '-NonInteractive',
  '-EncodedCommand',
  Buffer.from(script, 'utf16le').toString('base64'),
]

/** An update moves the program to another folder, so it is looked for at each start. */
const findProgram = (root: string, name: string) => `
$found = Get-ChildItem -LiteralPath ${literal(root)} -Directory |
  Where-Object { $_.Name -match '^app-\\d+(\\.\\d+){2,3}$' } |
  Where-Object { -not (Test-Path -LiteralPath (Join-Path $_.FullName '.not-finished')) } |
  Where-Object { Test-Path -LiteralPath (Join-Path $_.FullName ${literal(name)}) -PathType Leaf } |
  Sort-Object { [version]$_.Name.Substring(4) } -Descending | Select-Object -First 1
if (-not $found) { exit 1 }
$program = Join-Path $found.FullName ${literal(name)}`

function launcherOf({ command: { file, args, squirrelRoot }, kind }: LoginServiceInput): string {
  const find = squirrelRoot === undefined ? '' : findProgram(squirrelRoot, win32.basename(file))
  // The task itself starts the device service again.
  const runs = kind === 'device' ? 1 : 4
  return `$ErrorActionPreference = 'Stop'
trap { exit 1 }
$program = ${literal(file)}${find}
for ($run = 1; ; $run++) {
  $process = Start-Process -FilePath $program -ArgumentList ${literal(args.map(argument).join(' '))} -PassThru
  # Without it no exit code is reported.
  $null = $process.Handle
  $process.WaitForExit()
  $process.Refresh()
  $code = if ($null -eq $process.ExitCode) { 1 } else { $process.ExitCode }
  if ($code -eq 0 -or $run -ge ${runs}) { exit $code }
  Start-Sleep -Seconds 10
}`
}

export function describeTask(input: LoginServiceInput): LoginServiceDescriptor {
  checkCommand(input, 'win32')
  const { windowsSid: sid = '', command, profile, kind } = input
  if (!/^S-1-5-[\d-]+$/.test(sid)) throw new Error('An interactive user SID is required')
  if (command.squirrelRoot !== undefined && !win32.isAbsolute(command.squirrelRoot)) {
    throw new Error('Invalid installed application directory')
  }
  const { name, marker } = namesOf(input)
  const restart =
    kind === 'device' ? '\n    <RestartOnFailure><Interval>PT1M</Interval><Count>3</Count></RestartOnFailure>' : ''
  return {
    name,
    marker,
    path: win32.join(profile.dataDirectory, 'startup-task.xml'),
    content: `<?xml version="1.0"?>
<Task version="1.4" xmlns="http://schemas.microsoft.com/windows/2004/02/mit/task">
  <RegistrationInfo><Description>${marker}</Description></RegistrationInfo>
  <Triggers><LogonTrigger><Enabled>true</Enabled><UserId>${sid}</UserId></LogonTrigger></Triggers>
  <Principals>
    <Principal id="QuillmarDevice">
      <UserId>${sid}</UserId>
      <LogonType>InteractiveToken</LogonType>
      <RunLevel>LeastPrivilege</RunLevel>
    </Principal>
  </Principals>
  <Settings>
    <MultipleInstancesPolicy>IgnoreNew</MultipleInstancesPolicy>
    <DisallowStartIfOnBatteries>false</DisallowStartIfOnBatteries>
    <StopIfGoingOnBatteries>false</StopIfGoingOnBatteries>
    <StartWhenAvailable>false</StartWhenAvailable>
    <WakeToRun>false</WakeToRun>
    <ExecutionTimeLimit>PT0S</ExecutionTimeLimit>${restart}
  </Settings>
  <Actions Context="QuillmarDevice">
    <Exec>
      <Command>powershell.exe</Command>
      <Arguments>${escapeXml(encoded(launcherOf(input)).join(' '))}</Arguments>
    </Exec>
  </Actions>
</Task>
`,
  }
}

export function createTaskInstaller(descriptor: LoginServiceDescriptor, execute: RunCommand): LoginServiceInstaller {
  const name = literal(descriptor.name)
  const marker = literal(descriptor.marker)
  const scriptOf = (step: string) =>
    encoded(`$ErrorActionPreference = 'Stop'
$task = Get-ScheduledTask -TaskPath '\\' | Where-Object { $_.TaskName -eq ${name} }
${step}`)
  const change = (step: string, failure: string) => mustSucceed(execute, 'powershell.exe', scriptOf(step), failure)
  const installed = () => isDescriptorInstalled(descriptor)

  return {
    installed,
    async running() {
      if (!(await installed())) return false
      const step = `if ($task -and $task.Description -eq ${marker}) { $task.State.ToString() }`
      const { code, stdout } = await execute('powershell.exe', scriptOf(step))
      return code === 0 && stdout.trim() === 'Running'
    },
    async install() {
      await writeDescriptor(descriptor)
      await change(
        `if ($task -and $task.Description -ne ${marker}) { exit 2 }
$xml = Get-Content -LiteralPath ${literal(descriptor.path)} -Raw -Encoding UTF8
Register-ScheduledTask -TaskName ${name} -Xml $xml -Force | Out-Null`,
        'The user startup task could not be configured',
      )
      await change(
        `if (-not $task -or $task.Description -ne ${marker}) { exit 2 }
Start-ScheduledTask -TaskName ${name}`,
        'The user startup task could not be started',
      )
    },
    async remove() {
      await installed()
      await change(
        `if ($task) {
  if ($task.Description -ne ${marker}) { exit 2 }
  Stop-ScheduledTask -TaskName ${name}
  Unregister-ScheduledTask -TaskName ${name} -Confirm:$false
}`,
        'The user startup task could not be removed',
      )
      await removeDescriptor(descriptor)
    },
  }
}
