/** The pictures of ECG records, a file each. Records name their file, or hold the picture itself. */
import { errorText } from '@/common/errors'
import { text } from '@/common/values'
import { platform } from '@/platform'

const FOLDER = 'ecg/'

/** Answers what the record is to hold. */
export async function keepPicture(address: string): Promise<string> {
  const path = `${FOLDER}${Date.now()}-${Math.random().toString(36).slice(2, 8)}.txt`
  await platform.files.append(path, address)
  return path
}

/** As a data address; the empty text where there is none. */
export const readPicture = async (kept: unknown): Promise<string> =>
  text(kept).startsWith(FOLDER) ? platform.files.readText(text(kept)) : text(kept)

/** A file that stays behind is no failure of what was done to its record. */
export async function removePicture(kept: unknown): Promise<void> {
  if (!text(kept).startsWith(FOLDER)) return
  await platform.files.remove(text(kept)).catch((error) => console.error('删除图片失败', errorText(error)))
}
