import { platform } from '@/platform'

const known = new Map<string, Promise<string>>()

/** As a data address; the empty text for one that can't be had now. */
export function fetchProductPicture(url: string): Promise<string> {
  const picture =
    known.get(url) ??
    platform.http.picture(url).catch(() => {
      known.delete(url)
      return ''
    })
  known.set(url, picture)
  return picture
}
