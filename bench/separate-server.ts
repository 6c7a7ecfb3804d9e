/**
 * Runs the sample server in its own process, like a real one. In one process, it and the host would wait for each other.
 */
import { fork } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { type SampleServer, startSampleServer } from '../sample/main'

export type SampleServerAccess = Pick<SampleServer, 'url' | 'account' | 'password'>

const ownPath = fileURLToPath(import.meta.url)

if (process.send && process.argv[1] === ownPath) {
  const { url, account, password } = await startSampleServer({ port: 0, size: 'large' })
  process.send({ url, account, password } satisfies SampleServerAccess)
  process.on('disconnect', () => process.exit())
}

export async function startSampleServerProcess(): Promise<SampleServerAccess & { close(): void }> {
  const serverProcess = fork(ownPath, { execArgv: ['--import', 'tsx'] })
  const server = await new Promise<SampleServerAccess>((resolve, reject) => {
    serverProcess.once('message', (message) => resolve(message as SampleServerAccess))
    serverProcess.once('exit', () => reject(new Error('the sample server did not start')))
  })
  return { ...server, close: () => serverProcess.disconnect() }
}
