export interface UploadMessages {
  counts: (success: number, fail: number) => string
  /** Used if only some of the records have a result. */
  missing: (count: number) => string
  noResults: string
}

export const defaultUploadMessages: UploadMessages = {
  counts: (success, fail) => `成功：${success}条，失败：${fail}条`,
  missing: (count) => `${count}条没有收到结果，仍为“未上传”`,
  noResults: '服务器没有返回上传结果，记录仍为“未上传”',
}
