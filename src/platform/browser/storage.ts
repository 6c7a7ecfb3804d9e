/** Key-value storage: a map in memory, loaded before anything else starts and written behind to IndexedDB. */
import { platform, type StorageService } from '../index'

/**
 * Everything is kept as text, so whatever a caller does to a value it was given stays with the caller. Large
 * texts, such as photographs, cost nothing to hand out; other values are parsed anew each time.
 */
type Kept = string | { json: string }

const TABLE = 'values'
const RETRY_MS = 10_000
const LONGEST_CLEARING_MS = 30_000

function keep(value: unknown): Kept | undefined {
  if (typeof value === 'string') return value
  const json: string | undefined = JSON.stringify(value)
  return json === undefined ? undefined : { json }
}

const giveOut = (kept: Kept | undefined): unknown => (typeof kept === 'object' ? JSON.parse(kept.json) : kept)

/** The storage without a device behind it. `changed` hears of every key that was set or removed. */
export function createStorageValues(
  values = new Map<string, Kept>(),
  changed: (key: string) => void = () => {},
) {
  const remove = (key: string) => {
    if (values.delete(key)) changed(key)
  }
  return {
    get: (key: string) => giveOut(values.get(key)),
    set(key: string, value: unknown) {
      const kept = keep(value)
      if (kept === undefined) return remove(key)
      values.set(key, kept)
      changed(key)
    },
    remove,
    keys: () => [...values.keys()],
  }
}

const finished = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

let connection: Promise<IDBDatabase> | undefined
/** When the last connection ended. A storage that is empty from then on isn't a new device's. */
let endedAt: number | undefined

async function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open('storage', 1)
  request.onupgradeneeded = () => {
    request.result.createObjectStore(TABLE)
    if (endedAt !== undefined) tellCleared()
  }
  const database = await finished(request)
  // The browser may end a connection by itself: after an error on the device, or because somebody clears its data.
  database.onclose = () => {
    end(database)
    // At once, to find out which. After a failure whatever is saved next tries again.
    connect().catch(() => {})
  }
  return database
}

/** One on which a write has failed may be ending, and never answers again. */
function end(database: IDBDatabase): void {
  if (!database.onclose) return
  database.onclose = null
  database.close()
  connection = undefined
  endedAt = Date.now()
}

/** While the browser clears its data it opens nothing, and what is to be saved waits. */
async function openAgain(since: number): Promise<IDBDatabase> {
  for (;;) {
    try {
      return await openDatabase()
    } catch (error) {
      const isFull = error instanceof DOMException && error.name === 'QuotaExceededError'
      if (isFull || Date.now() > since + LONGEST_CLEARING_MS) throw error
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  }
}

function connect(): Promise<IDBDatabase> {
  connection ??= (endedAt === undefined ? openDatabase() : openAgain(endedAt)).catch((error) => {
    connection = undefined
    throw error
  })
  return connection
}

async function load(): Promise<Map<string, Kept>> {
  const table = (await connect()).transaction(TABLE).objectStore(TABLE)
  const [keys, values] = await Promise.all([finished(table.getAllKeys()), finished<Kept[]>(table.getAll())])
  return new Map(keys.map((key, i) => [String(key), values[i]!]))
}

async function write(entries: [key: string, value: Kept | undefined][]): Promise<void> {
  const database = await connect()
  const written = new Promise<void>((resolve, reject) => {
    const transaction = database.transaction(TABLE, 'readwrite', { durability: 'strict' })
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error)
    const table = transaction.objectStore(TABLE)
    for (const [key, value] of entries) {
      if (value === undefined) table.delete(key)
      else table.put(value, key)
    }
    transaction.commit()
  })
  await written.catch((error) => {
    end(database)
    throw error
  })
}

export async function openStorage(): Promise<StorageService> {
  const values = await load()
  const unsaved = new Set<string>()
  let lastSave = Promise.resolve()
  let saving = 0
  let due = false
  let retry: ReturnType<typeof setTimeout> | undefined
  let refusal: unknown

  /**
   * One value that is too large must not keep the others from the device, so after a failure each goes alone, also a single
   * one: the connection may just have ended.
   */
  async function saveKeys(keys: string[], isLast = false): Promise<void> {
    try {
      await write(keys.map((key) => [key, values.get(key)]))
    } catch (error) {
      if (!isLast) {
        for (const key of keys) await saveKeys([key], true)
        return
      }
      console.error('本机存储写入失败', keys, error)
      unsaved.add(keys[0]!)
      if (!refusal) tellPerson()
      refusal = error
    }
  }

  function save(): void {
    due = false
    clearTimeout(retry)
    if (!unsaved.size) return
    const keys = [...unsaved]
    unsaved.clear()
    saving++
    lastSave = saveKeys(keys).finally(() => {
      saving--
      if (!unsaved.size) refusal = undefined
      else if (refusal) retry = setTimeout(save, RETRY_MS)
      else save()
    })
  }

  const saveWhenHidden = () => {
    if (document.visibilityState === 'hidden') save()
  }
  document.addEventListener('visibilitychange', saveWhenHidden)
  addEventListener('pagehide', save)

  return {
    ...createStorageValues(values, (key) => {
      unsaved.add(key)
      // While a write is under way, changes gather and follow together.
      if (due || saving) return
      due = true
      queueMicrotask(save)
    }),
    async flush() {
      save()
      await lastSave
      if (refusal) throw refusal
    },
    persist: () => navigator.storage.persist(),
    usedBytes: async () => (await navigator.storage.estimate()).usage ?? 0,
    async freeBytes() {
      const { quota = Infinity, usage = 0 } = await navigator.storage.estimate()
      return quota - usage
    },
  }
}

function tellPerson(): void {
  void platform.feedback.ask({
    title: '数据未能保存到设备',
    content:
      '设备的存储空间可能已满，刚才的部分设置或图片还没有保存下来。\n请先清理设备空间，暂时不要关闭应用：应用会自动重试。',
    confirm: '知道了',
    cancel: false,
  })
}

/** The database's files stay open until the application is closed, and all that is here is in memory. */
function tellCleared(): void {
  void platform.feedback.ask({
    title: '本机数据已被清除',
    content:
      '浏览器清除了本应用保存的全部数据。应用关闭或刷新之前，记录和照片还可以上传，之后就找不回来了。\n请不要关闭应用，现在就连接网络，在个人档案列表中点「一键上传」，再到其他列表上传其余的记录。各列表都没有“未上传”和“上传失败”以后，再重新打开应用并同步数据。',
    confirm: '知道了',
    cancel: false,
  })
}
