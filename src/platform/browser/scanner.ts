/** Reads codes with the camera: by the browser's own detector where it has one, else by a decoder that we bring along. */
import type { ScannedCode, ScannerService } from '../index'

/** What browsers call the codes, and what the decoder does. */
const FORMATS = { qr_code: 'QRCODE', QRCode: 'QRCODE', code_128: 'CODE128', Code128: 'CODE128' } as const

interface FoundCode {
  format: string
  text: string
}
type Detect = (video: HTMLVideoElement) => Promise<FoundCode[]>

interface BuiltInDetector {
  detect(source: HTMLVideoElement): Promise<{ format: string; rawValue: string }[]>
}
interface BuiltIn {
  BarcodeDetector?: {
    new (options: { formats: string[] }): BuiltInDetector
    getSupportedFormats(): Promise<string[]>
  }
}

async function builtInDetector(): Promise<Detect | undefined> {
  const { BarcodeDetector } = globalThis as BuiltIn
  const formats = ['qr_code', 'code_128']
  const supported = (await BarcodeDetector?.getSupportedFormats().catch(() => [])) ?? []
  if (!BarcodeDetector || !formats.every((format) => supported.includes(format))) return undefined
  const detector = new BarcodeDetector({ formats })
  return async (video) =>
    (await detector.detect(video)).map(({ format, rawValue: text }) => ({ format, text }))
}

async function ownDetector(): Promise<Detect> {
  const [{ prepareZXingModule, readBarcodes }, { default: wasm }] = await Promise.all([
    import('zxing-wasm/reader'),
    import('zxing-wasm/reader/zxing_reader.wasm?url'),
  ])
  await prepareZXingModule({ overrides: { locateFile: () => wasm }, fireImmediately: true })
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  return async (video) => {
    canvas.width = video.videoWidth
    canvas.height = video.videoHeight
    context.drawImage(video, 0, 0)
    const picture = context.getImageData(0, 0, canvas.width, canvas.height)
    const found = await readBarcodes(picture, { formats: ['QRCode', 'Code128'], maxNumberOfSymbols: 1 })
    return found.map(({ format, text }) => ({ format, text }))
  }
}

function explain(error: unknown): Error {
  const name = error instanceof Error ? error.name : ''
  if (name === 'NotAllowedError') return new Error('没有使用相机的权限，请在浏览器的设置里允许，或直接输入')
  if (name === 'NotFoundError') return new Error('这台设备没有可用的相机，请直接输入')
  return new Error('相机打不开，可能正被别的应用使用，请稍后再试，或直接输入', { cause: error })
}

async function openCamera(): Promise<MediaStream> {
  try {
    if (!navigator.mediaDevices) throw new DOMException('', 'NotFoundError')
    return await navigator.mediaDevices.getUserMedia({
      video: { facingMode: 'environment', width: { ideal: 1280 }, height: { ideal: 720 } },
    })
  } catch (error) {
    throw explain(error)
  }
}

const nextFrame = () => new Promise((resolve) => setTimeout(resolve, 100))

export function createScanner(): ScannerService {
  return {
    async scan(video, signal): Promise<ScannedCode | undefined> {
      const stream = await openCamera()
      try {
        video.srcObject = stream
        await video.play()
        const detect = (await builtInDetector()) ?? (await ownDetector())
        while (!signal.aborted) {
          const [code] = video.videoWidth ? await detect(video) : []
          const scanType = code && FORMATS[code.format as keyof typeof FORMATS]
          if (scanType) return { scanType, scanValue: code.text }
          await nextFrame()
        }
        return undefined
      } catch (error) {
        // A picture that is taken off the screen ends with a failure, too.
        if (signal.aborted) return undefined
        throw new Error('扫描失败，请重试，或直接输入', { cause: error })
      } finally {
        for (const track of stream.getTracks()) track.stop()
      }
    },
  }
}
