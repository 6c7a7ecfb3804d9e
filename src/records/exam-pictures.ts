/** Stores each picture of an ECG record in a file. The record contains the path of the file, or the picture itself. */
import { errorText } from '@/common/errors'
import { toText } from '@/common/values'
import { platform } from '@/platform'

const PICTURE_FOLDER = 'ecg/'

/** Saves a picture in a file. Returns the path, which belongs into the record. */
export async function saveExamPicture(dataUrl: string): Promise<string> {
  const path = `${PICTURE_FOLDER}${Date.now()}-${Math.random().toString(36).slice(2, 8)}.txt`
  await platform.files.append(path, dataUrl)
  return path
}

/** Returns the picture as a data URL, or an empty text if there is none. */
export const readExamPicture = async (picture: unknown): Promise<string> =>
  toText(picture).startsWith(PICTURE_FOLDER) ? platform.files.readText(toText(picture)) : toText(picture)

/** Deletes the picture's file. Only logs an error, because a file that remains doesn't affect the record. */
export async function deleteExamPicture(picture: unknown): Promise<void> {
  if (!toText(picture).startsWith(PICTURE_FOLDER)) return
  await platform.files
    .remove(toText(picture))
    .catch((error) => console.error('删除图片失败', errorText(error)))
}
