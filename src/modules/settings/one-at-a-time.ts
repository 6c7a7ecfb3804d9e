import { $toast } from '@/common/toast'

let isBusy = false

/** Two tools that bring records back would get into each other's way. */
export async function runToolExclusively(tool: () => unknown): Promise<void> {
  if (isBusy) return $toast('正在处理，请稍候')
  isBusy = true
  try {
    await tool()
  } finally {
    isBusy = false
  }
}
