/** The thread that draws the sea. It says "unavailable" where there is no graphics card to do it. */
import { type OceanMask, setupOceanDrawing } from './draw.ts'
import { createScene, type SeaSize, type SeaState } from './scene.ts'

export type OceanWorkerMessage =
  | { type: 'init'; canvas: OffscreenCanvas; size: SeaSize; state: SeaState; allowsSoftware?: boolean }
  | { type: 'size'; size: SeaSize }
  | { type: 'mask'; mask: OceanMask }
  | { type: 'pointer'; at: { x: number; y: number } | null }
  | { type: 'state'; patch: Partial<SeaState> }

let canvas: OffscreenCanvas | null = null
let scene: ReturnType<typeof createScene> | null = null

function fitCanvas({ width, height, dpr }: SeaSize) {
  if (!canvas) return
  canvas.width = Math.max(1, Math.round(width * dpr))
  canvas.height = Math.max(1, Math.round(height * dpr))
}

function begin({ canvas: given, size, state, allowsSoftware }: OceanWorkerMessage & { type: 'init' }) {
  canvas = given
  fitCanvas(size)
  const drawing = setupOceanDrawing(given, allowsSoftware)
  if (!drawing) return postMessage('unavailable')
  const made = createScene(size, state, drawing)
  scene = made
  given.addEventListener('webglcontextlost', (event) => {
    // Otherwise it never comes back.
    event.preventDefault()
    made.drawWith(null)
  })
  given.addEventListener('webglcontextrestored', () => made.drawWith(setupOceanDrawing(given, allowsSoftware)))
}

addEventListener('message', ({ data }: MessageEvent<OceanWorkerMessage>) => {
  if (data.type === 'init') return begin(data)
  if (data.type === 'mask') return scene?.cover(data.mask)
  if (data.type === 'pointer') return scene?.point(data.at)
  if (data.type === 'state') return scene?.change(data.patch)
  fitCanvas(data.size)
  scene?.resize(data.size)
})
