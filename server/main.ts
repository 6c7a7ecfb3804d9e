/**
 * `npm start`: builds the application when its sources have changed and serves it. The sample server runs
 * beside it as long as requests to it are allowed, which they are unless ALLOWED_ORIGINS says otherwise.
 */
import dayjs from 'dayjs'
import { buildIfNeeded } from '../scripts/build'
import { startHost } from './host'
import { readOriginsSetting, readPortSetting } from './settings'

const port = readPortSetting('PORT', 8080)
const samplePort = readPortSetting('SAMPLE_PORT', 8090)
const sampleOrigin = `http://localhost:${samplePort}`
const allowedOrigins = readOriginsSetting('ALLOWED_ORIGINS', [sampleOrigin])

const folder = await buildIfNeeded('application')
const addresses = {
  platform: process.env.PLATFORM_URL ?? allowedOrigins[0],
  ecg: process.env.ECG_URL,
}
const report = (text: string) => console.log(dayjs().format('YYYY-MM-DD HH:mm:ss'), text)
const settings = { folder, port, allowedOrigins, addresses, report }
const host = await startHost(settings).catch(explainPort('PORT', port))
console.log(`The application:  ${host.url}`)
if (allowedOrigins.includes(sampleOrigin)) {
  const { startSampleServer: startSample } = await import('../sample/main')
  const sample = await startSample({ port: samplePort }).catch(explainPort('SAMPLE_PORT', samplePort))
  console.log(`Sample server:    ${sample.url}  account ${sample.account}, password ${sample.password}`)
} else {
  console.log(`Servers:          ${allowedOrigins.join(', ')}`)
}

// npm passes a signal on to its shell only. Without this, stopping `npm start` would leave the ports taken.
if (process.env.npm_lifecycle_event) {
  const shell = process.ppid
  setInterval(() => process.ppid !== shell && process.exit(), 500)
}

function explainPort(setting: string, port: number) {
  return (error: NodeJS.ErrnoException): never => {
    // Some ports the system keeps for itself: Windows here and there, others those below 1024.
    const reason = { EADDRINUSE: 'is in use', EACCES: 'is kept by the system' }[error.code ?? '']
    if (!reason) throw error
    const another = `${setting}=${port + 1000}`
    const command =
      process.platform === 'win32' ? `cmd /c "set ${another}&& npm start"` : `${another} npm start`
    console.error(`Port ${port} ${reason}. Choose another: ${command}`)
    process.exit(1)
  }
}
