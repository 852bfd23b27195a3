/** The thread that draws the sea. */
import { type OceanMask, setupOceanDrawing } from './draw.ts'
import { createScene, type OceanStats, type SeaSize, type SeaState } from './scene.ts'

export type OceanWorkerMessage =
  | { type: 'init'; canvas: OffscreenCanvas; size: SeaSize; state: SeaState; allowsSoftware?: boolean }
  | { type: 'size'; size: SeaSize }
  | { type: 'mask'; mask: OceanMask }
  | { type: 'pointer'; at: { x: number; y: number } | null }
  | { type: 'state'; patch: Partial<SeaState> }
  | { type: 'visit'; species: string | null }
  | { type: 'stats' }

/** "unavailable" where there is no graphics card to do it. */
export type OceanWorkerAnswer = { type: 'unavailable' } | { type: 'stats'; stats: OceanStats }

const answer = (message: OceanWorkerAnswer) => postMessage(message)

let canvas: OffscreenCanvas | null = null
/**
 * Stays null until init, and for good where drawing is unavailable; messages for the scene then
 * pass without effect.
 */
let scene: ReturnType<typeof createScene> | null = null

/**
 * Setting a side empties the canvas, so a picture has to follow. A window without size still gets
 * one pixel; 801 at a dpr of 1.25 becomes 1001.
 */
function fitCanvas({ width, height, dpr }: SeaSize) {
  if (!canvas) return
  canvas.width = Math.max(1, Math.round(width * dpr))
  canvas.height = Math.max(1, Math.round(height * dpr))
}

function begin({ canvas: given, size, state, allowsSoftware }: OceanWorkerMessage & { type: 'init' }) {
  canvas = given
  fitCanvas(size)
  const drawing = setupOceanDrawing(given, allowsSoftware)
  if (!drawing) return answer({ type: 'unavailable' })
  const made = createScene(size, state, drawing)
  scene = made
  given.addEventListener('webglcontextlost', (event) => {
    // Otherwise it never comes back.
    event.preventDefault()
    made.drawWith(null)
  })
  // Program, buffers and the mask's texture went with the old context, so everything is set up
  // anew, and drawWith uploads the mask again.
  given.addEventListener('webglcontextrestored', () => made.drawWith(setupOceanDrawing(given, allowsSoftware)))
}

addEventListener('message', ({ data }: MessageEvent<OceanWorkerMessage>) => {
  if (data.type === 'init') return begin(data)
  if (data.type === 'mask') return scene?.cover(data.mask)
  if (data.type === 'pointer') return scene?.point(data.at)
  if (data.type === 'state') return scene?.change(data.patch)
  if (data.type === 'visit') return scene?.call(data.species)
  if (data.type === 'stats') return scene && answer({ type: 'stats', stats: scene.stats() })
  // What remains is a new size. The canvas goes first, because drawing takes its viewport from it.
  fitCanvas(data.size)
  scene?.resize(data.size)
})
