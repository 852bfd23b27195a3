/** Opens PDF documents. The reader and what it needs are large: only the preview, which itself comes late, imports this. */
import { getDocument, type PDFDocumentProxy, PDFWorker } from 'pdfjs-dist'
import workerUrl from 'pdfjs-dist/build/pdf.worker.min.mjs?url'

/** Characters of the East, the fonts that every reader has, and pictures in rare formats lie beside the pages. */
const filesIn = (folder: string) => new URL(`/pdf/${folder}/`, location.href).href

const longestSide = 2048
const longestText = 64_000

export interface OpenPdf {
  ready: Promise<PDFDocumentProxy>
  close(): void
}

export function openPdf(data: Uint8Array, onFail: () => void): OpenPdf {
  const thread = new Worker(workerUrl, { type: 'module' })
  thread.addEventListener('error', onFail)
  const worker = PDFWorker.create({ port: thread })
  const task = getDocument({
    data,
    worker,
    enableXfa: false,
    useWorkerFetch: false,
    useWasm: false,
    useSystemFonts: true,
    isEvalSupported: false,
    maxImageSize: 8_000_000,
    canvasMaxAreaInBytes: 32_000_000,
    cMapUrl: filesIn('cmaps'),
    standardFontDataUrl: filesIn('standard_fonts'),
    wasmUrl: filesIn('wasm'),
  })
  return {
    ready: task.promise,
    close() {
      const end = () => {
        worker.destroy()
        thread.terminate()
      }
      task.destroy().then(end, end)
    },
  }
}

/** Draws a page, as large as can be of use. `text` is what it says. The answer breaks that off. */
export function drawPage(
  document: PDFDocumentProxy,
  number: number,
  canvas: HTMLCanvasElement,
  { drawn, failed }: { drawn(text: string): void; failed(): void },
): () => void {
  let cancel = () => {}
  let isOver = false
  async function draw() {
    const page = await document.getPage(number)
    if (isOver) return
    const { width, height } = page.getViewport({ scale: 1 })
    const viewport = page.getViewport({ scale: Math.min(2, longestSide / Math.max(width, height)) })
    canvas.width = Math.max(1, Math.ceil(viewport.width))
    canvas.height = Math.max(1, Math.ceil(viewport.height))
    const drawing = page.render({ canvas, viewport, annotationMode: 0 })
    cancel = () => drawing.cancel()
    await drawing.promise
    if (isOver) return
    drawn('')
    const words = await page.getTextContent().catch(() => null)
    const text = words?.items.map((item) => ('str' in item ? item.str : '')).join(' ')
    if (!isOver && text?.trim()) drawn(text.slice(0, longestText))
  }
  draw().catch(() => {
    if (!isOver) failed()
  })
  return () => {
    isOver = true
    cancel()
  }
}
