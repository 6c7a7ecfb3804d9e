/**
 * Runs the sample server in its own process, like a real one. In one process, it and the host would wait for each other.
 */
import { fork } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { type SampleServer, startSampleServer } from '../sample/main'

export type SeparateServer = Pick<SampleServer, 'url' | 'account' | 'password'>

const ownPath = fileURLToPath(import.meta.url)

if (process.send && process.argv[1] === ownPath) {
  const { url, account, password } = await startSampleServer({ port: 0, size: 'large' })
  process.send({ url, account, password } satisfies SeparateServer)
  process.on('disconnect', () => process.exit())
}

export async function startSeparateServer(): Promise<SeparateServer & { close(): void }> {
  const child = fork(ownPath, { execArgv: ['--import', 'tsx'] })
  const server = await new Promise<SeparateServer>((resolve, reject) => {
    child.once('message', (message) => resolve(message as SeparateServer))
    child.once('exit', () => reject(new Error('the sample server did not start')))
  })
  return { ...server, close: () => child.disconnect() }
}
