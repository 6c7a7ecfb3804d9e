/** The pictures of ECG records, a file each. Records name their file, or hold the picture itself. */
import { errorText } from '@/common/errors'
import { toText } from '@/common/values'
import { platform } from '@/platform'

const FOLDER = 'ecg/'

/** Answers what the record is to hold. */
export async function saveExamPicture(address: string): Promise<string> {
  const path = `${FOLDER}${Date.now()}-${Math.random().toString(36).slice(2, 8)}.txt`
  await platform.files.append(path, address)
  return path
}

/** As a data address; the empty text where there is none. */
export const readExamPicture = async (kept: unknown): Promise<string> =>
  toText(kept).startsWith(FOLDER) ? platform.files.readText(toText(kept)) : toText(kept)

/** A file that stays behind is no failure of what was done to its record. */
export async function deleteExamPicture(kept: unknown): Promise<void> {
  if (!toText(kept).startsWith(FOLDER)) return
  await platform.files.remove(toText(kept)).catch((error) => console.error('删除图片失败', errorText(error)))
}
