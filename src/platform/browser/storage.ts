/**
 * Key-value storage. All values are loaded into memory at the start, and changes are written to IndexedDB in the
 * background.
 */
import { platform, type StorageService } from '../index'

/**
 * Values are kept as text, so that callers can't change a stored object by accident. Texts, such as photographs, are
 * returned without parsing.
 */
type StoredValue = string | { json: string }

const OBJECT_STORE_NAME = 'values'
const SAVE_RETRY_DELAY_MS = 10_000
const DATA_CLEARING_TIMEOUT_MS = 30_000

function toStoredValue(value: unknown): StoredValue | undefined {
  if (typeof value === 'string') return value
  const json: string | undefined = JSON.stringify(value)
  return json === undefined ? undefined : { json }
}

const fromStoredValue = (storedValue: StoredValue | undefined): unknown =>
  typeof storedValue === 'object' ? JSON.parse(storedValue.json) : storedValue

/** The part of the storage that works in memory. `onChange` gets each key that was set or removed. */
export function createStorageMethods(
  values = new Map<string, StoredValue>(),
  onChange: (key: string) => void = () => {},
) {
  const remove = (key: string) => {
    if (values.delete(key)) onChange(key)
  }
  return {
    get: (key: string) => fromStoredValue(values.get(key)),
    set(key: string, value: unknown) {
      const storedValue = toStoredValue(value)
      if (storedValue === undefined) return remove(key)
      values.set(key, storedValue)
      onChange(key)
    },
    remove,
    keys: () => [...values.keys()],
  }
}

const toPromise = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

let whenConnected: Promise<IDBDatabase> | undefined
/**
 * Set when a connection has ended. If the storage is empty after that, its data was cleared. Before that, an empty
 * storage belongs to a new device.
 */
let connectionEndedAt: number | undefined

async function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open('storage', 1)
  request.onupgradeneeded = () => {
    request.result.createObjectStore(OBJECT_STORE_NAME)
    if (connectionEndedAt !== undefined) warnAboutClearedData()
  }
  const database = await toPromise(request)
  // Browsers close the connection after an error on the device, or when their data is cleared.
  database.onclose = () => {
    endConnection(database)
    // Reconnects at once, to find out which of the two happened. If that fails, the next save tries again.
    connect().catch(() => {})
  }
  return database
}

/** Gives up a connection that may never respond again. The next access opens a new one. */
function endConnection(database: IDBDatabase): void {
  if (!database.onclose) return
  database.onclose = null
  database.close()
  whenConnected = undefined
  connectionEndedAt = Date.now()
}

/** Retries for a while, because browsers open no database while they clear their data. */
async function reopenDatabase(connectionEndTime: number): Promise<IDBDatabase> {
  for (;;) {
    try {
      return await openDatabase()
    } catch (error) {
      const isDeviceFull = error instanceof DOMException && error.name === 'QuotaExceededError'
      if (isDeviceFull || Date.now() > connectionEndTime + DATA_CLEARING_TIMEOUT_MS) throw error
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  }
}

function connect(): Promise<IDBDatabase> {
  whenConnected ??= (
    connectionEndedAt === undefined ? openDatabase() : reopenDatabase(connectionEndedAt)
  ).catch((error) => {
    whenConnected = undefined
    throw error
  })
  return whenConnected
}

async function loadValues(): Promise<Map<string, StoredValue>> {
  const objectStore = (await connect()).transaction(OBJECT_STORE_NAME).objectStore(OBJECT_STORE_NAME)
  const [keys, values] = await Promise.all([
    toPromise(objectStore.getAllKeys()),
    toPromise<StoredValue[]>(objectStore.getAll()),
  ])
  return new Map(keys.map((key, i) => [String(key), values[i]!]))
}

async function writeEntries(entries: [key: string, value: StoredValue | undefined][]): Promise<void> {
  const database = await connect()
  const whenWritten = new Promise<void>((resolve, reject) => {
    const transaction = database.transaction(OBJECT_STORE_NAME, 'readwrite', { durability: 'strict' })
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error)
    const objectStore = transaction.objectStore(OBJECT_STORE_NAME)
    for (const [key, value] of entries) {
      if (value === undefined) objectStore.delete(key)
      else objectStore.put(value, key)
    }
    transaction.commit()
  })
  await whenWritten.catch((error) => {
    endConnection(database)
    throw error
  })
}

export async function openStorage(): Promise<StorageService> {
  const values = await loadValues()
  const unsavedKeys = new Set<string>()
  let lastSave = Promise.resolve()
  let runningSaveCount = 0
  let isSaveScheduled = false
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let lastSaveError: unknown

  /**
   * After an error, each key is saved alone, so that one value that is too large doesn't block the others. A single key
   * is retried, too, because the connection may just have ended.
   */
  async function saveKeys(keys: string[], isRetry = false): Promise<void> {
    try {
      await writeEntries(keys.map((key) => [key, values.get(key)]))
    } catch (error) {
      if (!isRetry) {
        for (const key of keys) await saveKeys([key], true)
        return
      }
      console.error('本机存储写入失败', keys, error)
      unsavedKeys.add(keys[0]!)
      if (!lastSaveError) warnAboutFailedSave()
      lastSaveError = error
    }
  }

  function saveUnsavedKeys(): void {
    isSaveScheduled = false
    clearTimeout(retryTimer)
    if (!unsavedKeys.size) return
    const keys = [...unsavedKeys]
    unsavedKeys.clear()
    runningSaveCount++
    lastSave = saveKeys(keys).finally(() => {
      runningSaveCount--
      if (!unsavedKeys.size) lastSaveError = undefined
      else if (lastSaveError) retryTimer = setTimeout(saveUnsavedKeys, SAVE_RETRY_DELAY_MS)
      else saveUnsavedKeys()
    })
  }

  const saveWhenHidden = () => {
    if (document.visibilityState === 'hidden') saveUnsavedKeys()
  }
  document.addEventListener('visibilitychange', saveWhenHidden)
  addEventListener('pagehide', saveUnsavedKeys)

  return {
    ...createStorageMethods(values, (key) => {
      unsavedKeys.add(key)
      // Changes during a save are collected and saved together afterwards.
      if (isSaveScheduled || runningSaveCount) return
      isSaveScheduled = true
      queueMicrotask(saveUnsavedKeys)
    }),
    async flush() {
      saveUnsavedKeys()
      await lastSave
      if (lastSaveError) throw lastSaveError
    },
    persist: () => navigator.storage.persist(),
    usedBytes: async () => (await navigator.storage.estimate()).usage ?? 0,
    async freeBytes() {
      const { quota = Infinity, usage = 0 } = await navigator.storage.estimate()
      return quota - usage
    },
  }
}

function warnAboutFailedSave(): void {
  void platform.feedback.ask({
    title: '数据未能保存到设备',
    content:
      '设备的存储空间可能已满，刚才的部分设置或图片还没有保存下来。\n请先清理设备空间，暂时不要关闭应用：应用会自动重试。',
    confirm: '知道了',
    cancel: false,
  })
}

/**
 * Until the application is closed, all data can still be uploaded: the database's files stay open, and the storage is in
 * memory.
 */
function warnAboutClearedData(): void {
  void platform.feedback.ask({
    title: '本机数据已被清除',
    content:
      '浏览器清除了本应用保存的全部数据。应用关闭或刷新之前，记录和照片还可以上传，之后就找不回来了。\n请不要关闭应用，现在就连接网络，在个人档案列表中点「一键上传」，再到其他列表上传其余的记录。各列表都没有“未上传”和“上传失败”以后，再重新打开应用并同步数据。',
    confirm: '知道了',
    cancel: false,
  })
}
