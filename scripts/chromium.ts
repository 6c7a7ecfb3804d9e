/** Finds the browser for tests and measurements, or installs it with apt-get. */
import { spawnSync } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const programNames = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
const macPaths = ['Chromium', 'Google Chrome'].map(
  (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
)
const windowsPaths = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].flatMap((folder) =>
  ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'].map((name) =>
    join(process.env[folder] ?? '', name),
  ),
)

export function findChromium(): string | undefined {
  return (
    process.env.CHROMIUM || findProgram(programNames) || [...macPaths, ...windowsPaths].find(isExecutable)
  )
}

export function findOrInstallChromium(): string {
  const chromium = findChromium() ?? (findProgram(['apt-get']) && installChromium())
  if (!chromium) {
    throw new Error(
      'The browser tests need Chromium or Chrome: install one, or set CHROMIUM to its program file.',
    )
  }
  return chromium
}

function installChromium(): string | undefined {
  console.log('Installing Chromium…')
  const sudoPrefix = process.getuid?.() === 0 ? [] : ['sudo']
  for (const command of ['update', 'install --yes --no-install-recommends chromium fonts-noto-cjk']) {
    const [program, ...args] = [...sudoPrefix, 'apt-get', '-qq', ...command.split(' ')]
    const { status } = spawnSync(program!, args, {
      stdio: ['inherit', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    })
    // The user may lack the permission to install programs.
    if (status !== 0) return undefined
  }
  return findChromium()
}

function findProgram(candidates: string[]): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return folders.flatMap((folder) => candidates.map((name) => join(folder, name))).find(isExecutable)
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}
