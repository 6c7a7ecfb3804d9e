import { platform } from '@/platform'

const pictureCache = new Map<string, Promise<string>>()

/** Returns the picture as a data URL, or an empty text if it can't be loaded. */
export function fetchProductPicture(url: string): Promise<string> {
  const picturePromise =
    pictureCache.get(url) ??
    platform.http.picture(url).catch(() => {
      pictureCache.delete(url)
      return ''
    })
  pictureCache.set(url, picturePromise)
  return picturePromise
}
