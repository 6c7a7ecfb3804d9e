/**
 * Simulates the servers with made-up records, for tests and for trying out the application. Uploads are kept in memory.
 *
 * POST /__control takes one fault rule or a list of them (see faults.ts). {"reset": true} restores the default rules and
 * the original records, {"tidy": true} removes the default rules as well.
 * GET /__records?kind=hypertension&certNumId=… returns stored records.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { SampleSize } from './data'
import { mainAccount } from './data/staff'
import { DietaryPlatform } from './dietary-platform'
import { fromJson } from './exact-json'
import { Faults } from './faults'
import { answerRecordRequest, answerWithFaults, type Reply } from './faulty-replies'
import { SampleRecords } from './records'
import { toRecord, toRecords } from './values'

export interface SampleServer {
  url: string
  account: string
  password: string
  close(): Promise<void>
}

interface SampleServerSettings {
  /** With 0, the system selects a free port. */
  port: number
  /** "large" has 5,000 residents and 50,000 visits. */
  size?: SampleSize
}

/** The request that stores questionnaire templates sends a list instead of an object. */
const toBody = (sentJson: unknown) => (Array.isArray(sentJson) ? { ...sentJson } : toRecord(sentJson))

const readSizeSetting = (): SampleSize => (process.env.SAMPLE_SIZE === 'large' ? 'large' : 'usual')

export async function startSampleServer({
  port,
  size = readSizeSetting(),
}: SampleServerSettings): Promise<SampleServer> {
  let serverUrl = ''
  const createRecords = () => Object.assign(new SampleRecords(size), { address: serverUrl })
  let records = createRecords()
  const faults = new Faults()
  const dietaryPlatform = new DietaryPlatform(() => records)
  records.hasTwins = faults.has('twins')

  function applyControl(controlMessage: unknown): void {
    for (const rule of Array.isArray(controlMessage)
      ? toRecords(controlMessage)
      : [toRecord(controlMessage)]) {
      if (rule.reset) {
        faults.clear()
        records = createRecords()
      } else if (rule.tidy) faults.clearAll()
      else faults.add(rule)
    }
    records.hasTwins = faults.has('twins')
  }

  async function createReply(request: IncomingMessage): Promise<Reply | undefined> {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://sample')
    const query = Object.fromEntries(searchParams)
    const requestText = (await text(request)) || '{}'

    const [, root, path] = /^\/(korvel-sys|korvel-pc|outapi)\/(.+)/.exec(pathname) ?? []
    if (root && path) {
      const method = request.method ?? 'GET'
      const apiRequest = {
        root,
        method,
        path,
        body: method === 'GET' ? query : toBody(fromJson(requestText)),
      }
      const rules = faults.take(apiRequest)
      if (root !== 'outapi') return answerRecordRequest(apiRequest, records, rules)
      const { 'authori-zation': token, 'platform-type': type } = request.headers
      const headers = { authorization: String(token ?? ''), platformType: String(type ?? '') }
      return answerWithFaults(rules, () => dietaryPlatform.answer(apiRequest, headers))
    }
    if (pathname === '/__control') {
      applyControl(JSON.parse(requestText))
      return { status: 200, body: '{}' }
    }
    if (pathname === '/__records') {
      return { status: 200, body: JSON.stringify(records.find(query.kind, query.certNumId)) }
    }
    // Returns the device's own version, so that no update is offered.
    if (pathname === '/app/ver/')
      return { status: 200, body: JSON.stringify({ version: query.currentVersion }) }
    return { status: 404, body: '' }
  }

  const server = createServer(async (request, response) => {
    try {
      const reply = await createReply(request)
      if (!reply) return void response.destroy()
      response.writeHead(reply.status, { 'content-type': 'application/json; charset=utf-8' }).end(reply.body)
    } catch (error) {
      response.writeHead(400).end(String(error))
    }
  })
  // Keeps connections open, because one that closes just before the next request would look like a fault.
  server.keepAliveTimeout = 600_000
  server.listen(port, 'localhost')
  await once(server, 'listening')

  serverUrl = `http://localhost:${(server.address() as AddressInfo).port}`
  records.address = serverUrl
  return {
    url: serverUrl,
    account: mainAccount.account,
    password: mainAccount.password,
    async close() {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}
