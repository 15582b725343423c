/** Builds what people install: a Debian package in `dist/`. With `--quick` it takes seconds, and is a little larger. */
import { execFile } from 'node:child_process'
import { copyFile, glob, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { windowNaming } from '#platform/linux/window-class.ts'
import { buildSettings } from '#shared/build-settings.ts'
import { channelIdentityFor } from '#shared/channel-identity.ts'
import manifest from '../package.json' with { type: 'json' }
import { coreSwitches } from './core-switches.ts'
import { runStep } from './run-steps.ts'

const root = resolve(import.meta.dirname, '..')
const buildFolder = resolve(root, process.env.QUILLMAR_BUILD_DIR || 'dist')
const { name: id, version, description } = manifest
const { name, scheme } = channelIdentityFor('release')
const architecture = process.arch === 'x64' ? 'amd64' : process.arch

/** Finds the rest from its own place, so that it also runs where a package was only unpacked. */
const launcher = `#!/bin/sh
command=$(readlink -f -- "$0")
folder=\${command%/*/*}/lib/${id}
# Meant for other programs, and one option that is unknown here keeps Node from starting.
unset NODE_OPTIONS
exec "$folder/node" ${coreSwitches.join(' ')} "$folder/core/core.mjs" "$@"
`

const menuEntry = `[Desktop Entry]
Type=Application
Name=${name}
Comment=Work with the AI agents of your organization
Exec=${id} %U
Icon=${id}
StartupNotify=true
StartupWMClass=${windowNaming(name).windowClass}
MimeType=x-scheme-handler/${scheme};
Categories=Office;
`

/**
 * Before the program goes, everybody who is signed in has it end what it still runs for them. Root's own variables say
 * nothing of these people. An upgrade runs this script too, after which all goes on.
 *
 * These processes belong to people who may not be root, and could type into a terminal that they share with it. So they
 * get none, neither as theirs nor as an output.
 */
const beforeRemoval = `#!/bin/sh
[ "$1" = remove ] || exit 0
cd /
for folder in /run/user/*; do
  person=$(getent passwd "\${folder##*/}") || continue
  timeout -k 5 30 setsid runuser -u "\${person%%:*}" -- env -i PATH="$PATH" HOME="$(echo "$person" | cut -d: -f6)" \\
    XDG_RUNTIME_DIR="$folder" DBUS_SESSION_BUS_ADDRESS="unix:path=$folder/bus" \\
    /usr/bin/${id} --device-uninstall </dev/null >/dev/null 2>&1 ||
    echo "Quillmar may still run something for \${person%%:*}"
done
`

const depends = [
  'chromium (>= 145) | google-chrome-stable | microsoft-edge-stable | brave-browser | vivaldi-stable',
  'default-dbus-session-bus | dbus-session-bus',
  'libatomic1, libc6 (>= 2.28), libgcc-s1, libstdc++6',
  'xdg-utils',
]
const recommends = [
  // Without a keyring nobody can sign in.
  'gnome-keyring | libkf5wallet-bin | kwallet6 | keepassxc',
  'xdg-desktop-portal | zenity',
  'notification-daemon',
]

const control = (installedKilobytes: number) => `Package: ${id}
Version: ${version}
Architecture: ${architecture}
Maintainer: ${name} <desktop@${new URL(buildSettings.webOrigin).hostname}>
Homepage: ${buildSettings.webOrigin}
Section: net
Priority: optional
Installed-Size: ${installedKilobytes}
Depends: ${depends.join(', ')}
Recommends: ${recommends.join(', ')}
Description: ${description}
`

async function place(path: string, content: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, content)
}

/** Node's own licences, and those that the builds collected of what they bundle. */
async function takeLicences(program: string): Promise<string> {
  const texts = [await readFile(join(dirname(process.execPath), '../LICENSE'), 'utf8')]
  for await (const file of glob(join(program, '*/.vite/license.md'))) {
    texts.push(await readFile(file, 'utf8'))
    await rm(dirname(file), { recursive: true })
  }
  return texts.join('\n')
}

async function fill(folder: string): Promise<void> {
  const program = join(folder, 'usr/lib', id)
  const share = join(folder, 'usr/share')
  await runStep('npm', ['run', '--silent', 'build'], { QUILLMAR_PACKAGED: '1', QUILLMAR_BUILD_DIR: program })
  await runStep('strip', ['-o', join(program, 'node'), process.execPath])
  await place(join(folder, 'usr/bin', id), launcher)
  await place(join(share, 'applications', `${id}.desktop`), menuEntry)
  await place(join(share, 'doc', id, 'copyright'), await takeLicences(program))
  for (const icon of await readdir(join(root, 'resources/icons'))) {
    const size = parseInt(icon)
    const icons = join(share, `icons/hicolor/${size}x${size}/apps`)
    await mkdir(icons, { recursive: true })
    await copyFile(join(root, 'resources/icons', icon), join(icons, `${id}.png`))
  }
  // Everybody may use what is installed, whatever the rights of the files here.
  await runStep('chmod', ['-R', 'u=rwX,go=rX', folder])
  await runStep('chmod', ['755', join(folder, 'usr/bin', id), join(program, 'node')])
  const { stdout } = await promisify(execFile)('du', ['-sk', folder])
  await place(join(folder, 'DEBIAN/control'), control(parseInt(stdout)))
  await place(join(folder, 'DEBIAN/prerm'), beforeRemoval)
  await runStep('chmod', ['755', join(folder, 'DEBIAN/prerm')])
}

const folder = await mkdtemp(join(tmpdir(), 'quillmar-package-'))
try {
  await fill(folder)
  const file = join(buildFolder, `${id}_${version}_${architecture}.deb`)
  const level = process.argv.includes('--quick') ? 1 : 6
  await mkdir(buildFolder, { recursive: true })
  await runStep('dpkg-deb', ['--root-owner-group', '-Zxz', `-z${level}`, '--build', folder, file])
} finally {
  await rm(folder, { recursive: true, force: true })
}
