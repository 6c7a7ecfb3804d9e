import { platform } from '@/platform'
import { errorText } from './errors'
import { withLoadingMask } from './loading-mask'

interface CompressionSettings {
  /** Returns the number by which both sides are divided. Values below 1 don't enlarge the picture. */
  shrink: (width: number, height: number) => number
  quality: number
}

/** Keeps photos small, because thousands of records can contain one. */
const PHOTO_COMPRESSION: CompressionSettings = {
  shrink: (width, height) => Math.max(width, height) / 1280,
  quality: 0.4,
}

/** Lets the doctor take or choose a picture. Returns undefined if the doctor cancels. */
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

/** Saves a picture to the device's downloads, where the gallery finds it. `url` can be a data URL. */
export function downloadPicture(url: string, name: string): void {
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.click()
}

function downloadOriginalPhoto(photo: File): void {
  const url = URL.createObjectURL(photo)
  downloadPicture(url, photo.name)
  setTimeout(() => URL.revokeObjectURL(url), 60_000)
}

/** Returns the picture as an upright JPEG in a data URL, or undefined if it can't be read. */
export async function compressImage(
  picture: Blob,
  { shrink, quality }: CompressionSettings = PHOTO_COMPRESSION,
): Promise<string | undefined> {
  try {
    const bitmap = await createImageBitmap(picture)
    const scale = 1 / Math.max(1, shrink(bitmap.width, bitmap.height))
    const canvas = document.createElement('canvas')
    canvas.width = Math.floor(bitmap.width * scale)
    canvas.height = Math.floor(bitmap.height * scale)
    const context = canvas.getContext('2d')!
    // JPEG has no transparency: without a white background, transparent areas turn black.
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

/** Returns a photo from the camera or the album as a data URL, or undefined if the doctor cancels or an error occurs. */
export async function getCamera(
  saveToAlbum = false,
  compression = PHOTO_COMPRESSION,
): Promise<string | undefined> {
  try {
    const sourceIndex = await platform.feedback.choose(['拍照', '从相册选择'])
    if (sourceIndex < 0) return undefined
    const fromCamera = sourceIndex === 0
    const picture = await pickImage(fromCamera)
    if (!picture) return undefined
    if (fromCamera && saveToAlbum) downloadOriginalPhoto(picture)
    // The loading mask keeps the doctor from saving the record before the photo is in it.
    return await withLoadingMask('正在处理照片…', () => compressImage(picture, compression))
  } catch (error) {
    console.error('获取照片失败', errorText(error))
    return undefined
  }
}
