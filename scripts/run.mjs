/**
 * Runs a program of the project: `node scripts/run.mjs server/main.ts`. First installs the packages of package-lock.json
 * if they are missing or outdated. This file is JavaScript, because it runs before TypeScript is installed.
 */
import { execSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

const projectFolder = new URL('../', import.meta.url)

// Checks the version first: npm would install the packages anyway, and they would fail with unclear messages.
const { engines } = JSON.parse(readFileSync(new URL('package.json', projectFolder), 'utf8'))
const requiredNodeVersion = engines.node.replace('>=', '')
if (process.versions.node.localeCompare(requiredNodeVersion, 'en', { numeric: true }) < 0) {
  console.error(
    `Node ${requiredNodeVersion} or newer is needed, and this is ${process.versions.node}. See https://nodejs.org`,
  )
  process.exit(1)
}

function readLockedPackages(lockFile) {
  try {
    return JSON.parse(readFileSync(new URL(lockFile, projectFolder), 'utf8')).packages
  } catch {
    return {}
  }
}

// Ignores optional packages, because npm installs only those for this system.
const installedPackages = readLockedPackages('node_modules/.package-lock.json')
const arePackagesUpToDate = Object.entries(readLockedPackages('package-lock.json')).every(
  ([path, { version, optional }]) => !path || optional || installedPackages[path]?.version === version,
)

if (!arePackagesUpToDate) {
  console.log('Installing packages…')
  execSync('npm ci --include=dev --no-audit --no-fund --loglevel=error', {
    cwd: projectFolder,
    stdio: 'inherit',
  })
}

// Runs the program in this process, so that stopping the process stops the program.
const { register } = await import('tsx/esm/api')
register()
await import(new URL(process.argv[2], projectFolder).href)
