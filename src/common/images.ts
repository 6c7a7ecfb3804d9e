import { platform } from '@/platform'
import { errorText } from './errors'
import { withLoadingMask } from './waiting'

interface PictureSize {
  /** How many times smaller each side becomes; 1 at the least. */
  shrink: (width: number, height: number) => number
  quality: number
}

/** A photo must stay small enough that thousands of records can carry one. */
const PHOTO: PictureSize = { shrink: (width, height) => Math.max(width, height) / 1280, quality: 0.4 }

/** Lets the doctor take or pick one picture; no value when they think better of it. */
function pickImage(fromCamera: boolean): Promise<File | undefined> {
  return new Promise((resolve) => {
    const input = document.createElement('input')
    input.type = 'file'
    input.accept = 'image/*'
    if (fromCamera) input.capture = 'environment'
    input.onchange = () => resolve(input.files?.[0])
    input.oncancel = () => resolve(undefined)
    input.click()
  })
}

/** Puts a picture (its data or object address) among the device's downloads, where the gallery finds it. */
export function downloadPicture(address: string, name: string): void {
  const link = document.createElement('a')
  link.href = address
  link.download = name
  link.click()
}

function saveUntouched(photo: File): void {
  const address = URL.createObjectURL(photo)
  downloadPicture(address, photo.name)
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}

/** The picture upright, as a JPEG data address; no value when it can't be read. */
export async function compressImage(
  picture: Blob,
  { shrink, quality }: PictureSize = PHOTO,
): Promise<string | undefined> {
  try {
    const bitmap = await createImageBitmap(picture)
    const scale = 1 / Math.max(1, shrink(bitmap.width, bitmap.height))
    const canvas = document.createElement('canvas')
    canvas.width = Math.floor(bitmap.width * scale)
    canvas.height = Math.floor(bitmap.height * scale)
    const context = canvas.getContext('2d')!
    // A JPEG has no transparency: what is see-through would turn black.
    context.fillStyle = '#fff'
    context.fillRect(0, 0, canvas.width, canvas.height)
    context.imageSmoothingQuality = 'high'
    context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
    bitmap.close()
    return canvas.toDataURL('image/jpeg', quality)
  } catch (error) {
    console.error('压缩图片失败', errorText(error))
    platform.feedback.toast({ text: '压缩图片失败，请稍候再试' })
    return undefined
  }
}

/** A new photo as a data address; no value when the doctor cancels or anything fails. */
export async function getCamera(saveToAlbum = false, size = PHOTO): Promise<string | undefined> {
  try {
    const choice = await platform.feedback.choose(['拍照', '从相册选择'])
    if (choice < 0) return undefined
    const fromCamera = choice === 0
    const picture = await pickImage(fromCamera)
    if (!picture) return undefined
    if (fromCamera && saveToAlbum) saveUntouched(picture)
    // A save meanwhile would be one without it.
    return await withLoadingMask('正在处理照片…', () => compressImage(picture, size))
  } catch (error) {
    console.error('获取照片失败', errorText(error))
    return undefined
  }
}
