/**
 * `npm start`: builds the application if its sources have changed, and serves it. Also starts the sample server, unless
 * ALLOWED_ORIGINS lists only other servers.
 */
import dayjs from 'dayjs'
import { buildIfNeeded } from '../scripts/build'
import { startHost } from './host'
import { readOriginsSetting, readPortSetting } from './settings'

const port = readPortSetting('PORT', 8080)
const samplePort = readPortSetting('SAMPLE_PORT', 8090)
const sampleOrigin = `http://localhost:${samplePort}`
const allowedOrigins = readOriginsSetting('ALLOWED_ORIGINS', [sampleOrigin])

const applicationFolder = await buildIfNeeded('application')
const addresses = {
  platform: process.env.PLATFORM_URL ?? allowedOrigins[0],
  ecg: process.env.ECG_URL,
}
const logWithTime = (text: string) => console.log(dayjs().format('YYYY-MM-DD HH:mm:ss'), text)
const hostSettings = { folder: applicationFolder, port, allowedOrigins, addresses, report: logWithTime }
const host = await startHost(hostSettings).catch(createPortErrorHandler('PORT', port))
console.log(`The application:  ${host.url}`)
if (allowedOrigins.includes(sampleOrigin)) {
  const { startSampleServer } = await import('../sample/main')
  const sampleServer = await startSampleServer({ port: samplePort }).catch(
    createPortErrorHandler('SAMPLE_PORT', samplePort),
  )
  console.log(
    `Sample server:    ${sampleServer.url}  account ${sampleServer.account}, password ${sampleServer.password}`,
  )
} else {
  console.log(`Servers:          ${allowedOrigins.join(', ')}`)
}

// npm forwards a signal only to its shell, so the host ends itself when that shell has ended.
if (process.env.npm_lifecycle_event) {
  const shellPid = process.ppid
  setInterval(() => process.ppid !== shellPid && process.exit(), 500)
}

function createPortErrorHandler(settingName: string, port: number) {
  return (error: NodeJS.ErrnoException): never => {
    // Windows reserves some ports, and other systems those below 1024.
    const reason = { EADDRINUSE: 'is in use', EACCES: 'is kept by the system' }[error.code ?? '']
    if (!reason) throw error
    const suggestedSetting = `${settingName}=${port + 1000}`
    const command =
      process.platform === 'win32'
        ? `cmd /c "set ${suggestedSetting}&& npm start"`
        : `${suggestedSetting} npm start`
    console.error(`Port ${port} ${reason}. Choose another: ${command}`)
    process.exit(1)
  }
}
