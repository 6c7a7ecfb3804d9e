import { $toast } from '@/common/toast'

let isToolRunning = false

/** Runs one recovery tool at a time, because they would change the same records. */
export async function runToolExclusively(tool: () => unknown): Promise<void> {
  if (isToolRunning) return $toast('正在处理，请稍候')
  isToolRunning = true
  try {
    await tool()
  } finally {
    isToolRunning = false
  }
}
