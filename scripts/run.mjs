/**
 * Runs a program of the project, `node scripts/run.mjs server/main.ts`, after installing the packages unless those
 * of package-lock.json are there already. Plain JavaScript, because it is the first thing that runs after cloning.
 */
import { execSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

const project = new URL('../', import.meta.url)

// Packages would install all the same, and then fail in words of their own.
const { engines } = JSON.parse(readFileSync(new URL('package.json', project), 'utf8'))
const needed = engines.node.replace('>=', '')
if (process.versions.node.localeCompare(needed, 'en', { numeric: true }) < 0) {
  console.error(
    `Node ${needed} or newer is needed, and this is ${process.versions.node}. See https://nodejs.org`,
  )
  process.exit(1)
}

function packagesOf(lockFile) {
  try {
    return JSON.parse(readFileSync(new URL(lockFile, project), 'utf8')).packages
  } catch {
    return {}
  }
}

// npm keeps a list of what it has installed; packages for other systems are optional and not in it.
const installed = packagesOf('node_modules/.package-lock.json')
const upToDate = Object.entries(packagesOf('package-lock.json')).every(
  ([path, { version, optional }]) => !path || optional || installed[path]?.version === version,
)

if (!upToDate) {
  console.log('Installing packages…')
  execSync('npm ci --include=dev --no-audit --no-fund --loglevel=error', { cwd: project, stdio: 'inherit' })
}

// In this very process, so that whoever stops it stops the program.
const { register } = await import('tsx/esm/api')
register()
await import(new URL(process.argv[2], project).href)
