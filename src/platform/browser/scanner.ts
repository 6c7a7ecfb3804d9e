/**
 * Scans codes with the camera. Brings its own decoder, because the browser's built-in one finds nothing on phones that
 * lack their maker's services, and reports no error.
 */
import type { ScannedCode, ScannerService } from '../index'

/**
 * Maps the decoder's format names to those of the service. A format without an entry gives
 * undefined, and the scan continues.
 */
const SCAN_TYPE_BY_FORMAT: Readonly<Record<string, ScannedCode['scanType']>> = {
  QRCode: 'QRCODE',
  Code128: 'CODE128',
}

/**
 * Imported on demand, so that the decoder and its WebAssembly file load only when someone scans.
 * The returned function reuses one canvas for all frames.
 */
async function loadDecoder() {
  const [{ prepareZXingModule, readBarcodes }, { default: wasmUrl }] = await Promise.all([
    import('zxing-wasm/reader'),
    import('zxing-wasm/reader/zxing_reader.wasm?url'),
  ])
  await prepareZXingModule({ overrides: { locateFile: () => wasmUrl }, fireImmediately: true })
  const canvas = document.createElement('canvas')
  // Each frame's pixels are read back, which is slow if the browser keeps the canvas on the
  // graphics processor.
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  return async (video: HTMLVideoElement) => {
    // Set for each frame, because the video's size can change when the device is turned.
    canvas.width = video.videoWidth
    canvas.height = video.videoHeight
    context.drawImage(video, 0, 0)
    const frame = context.getImageData(0, 0, canvas.width, canvas.height)
    const [code] = await readBarcodes(frame, { formats: ['QRCode', 'Code128'], maxNumberOfSymbols: 1 })
    return code
  }
}

function toCameraError(error: unknown): Error {
  const name = error instanceof Error ? error.name : ''
  if (name === 'NotAllowedError') return new Error('没有使用相机的权限，请在浏览器的设置里允许，或直接输入')
  if (name === 'NotFoundError') return new Error('这台设备没有可用的相机，请直接输入')
  return new Error('相机打不开，可能正被别的应用使用，请稍后再试，或直接输入', { cause: error })
}

async function openCamera(): Promise<MediaStream> {
  try {
    // Browsers leave `mediaDevices` undefined on pages without a secure connection. The `catch`
    // below turns this error into the message about a missing camera.
    if (!navigator.mediaDevices) throw new DOMException('', 'NotFoundError')
    return await navigator.mediaDevices.getUserMedia({
      video: { facingMode: 'environment', width: { ideal: 1280 }, height: { ideal: 720 } },
    })
  } catch (error) {
    throw toCameraError(error)
  }
}

/**
 * Pauses 100 ms between frames, so that decoding doesn't occupy the page without a break.
 */
const waitBeforeNextScan = () => new Promise((resolve) => setTimeout(resolve, 100))

export function createScanner(): ScannerService {
  return {
    async scan(video, signal): Promise<ScannedCode | undefined> {
      const stream = await openCamera()
      try {
        video.srcObject = stream
        await video.play()
        const decodeFrame = await loadDecoder()
        while (!signal.aborted) {
          // The width is 0 until the video's dimensions are known, and `getImageData` throws for
          // an empty area.
          const code = video.videoWidth ? await decodeFrame(video) : undefined
          const scanType = code && SCAN_TYPE_BY_FORMAT[code.format]
          if (scanType) return { scanType, scanValue: code.text }
          await waitBeforeNextScan()
        }
        return undefined
      } catch (error) {
        // Playback also fails when the video element is removed from the page.
        if (signal.aborted) return undefined
        throw new Error('扫描失败，请重试，或直接输入', { cause: error })
      } finally {
        // Runs after a find, an abort and an error alike. Without it, the camera would stay on.
        for (const track of stream.getTracks()) track.stop()
      }
    },
  }
}
