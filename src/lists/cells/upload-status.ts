/** Searches within the text, because it can have a prefix, as in "随访-上传失败". */
export function resolveUploadStatusColorClass(status: unknown): 'status-red' | 'status-yellow' | '' {
  const text = String(status ?? '')
  if (text.includes('上传失败')) return 'status-red'
  return text.includes('未上传') ? 'status-yellow' : ''
}
