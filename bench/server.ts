/** The sample server in a process of its own, as a real one is: on the host's thread each would wait for the other. */
import { fork } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { type SampleServer, startSampleServer } from '../sample/main'

export type Server = Pick<SampleServer, 'url' | 'account' | 'password'>

const file = fileURLToPath(import.meta.url)

if (process.send && process.argv[1] === file) {
  const { url, account, password } = await startSampleServer({ port: 0, size: 'large' })
  process.send({ url, account, password } satisfies Server)
  process.on('disconnect', () => process.exit())
}

export async function startServer(): Promise<Server & { close(): void }> {
  const child = fork(file, { execArgv: ['--import', 'tsx'] })
  const server = await new Promise<Server>((resolve, reject) => {
    child.once('message', (message) => resolve(message as Server))
    child.once('exit', () => reject(new Error('the sample server did not start')))
  })
  return { ...server, close: () => child.disconnect() }
}
