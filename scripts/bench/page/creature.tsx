/** Creatures at rest and at work, and what an empty canvas does in their place. */
import '#core/look/index.css'
import { type ReactNode, useEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'

/**
 * Shared by the empty canvas and the moving creature, so that both have the same area to draw.
 */
const side = 64

/** Redrawn as often as a creature that moves. */
function EmptyCanvas() {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const context = canvas.current!.getContext('2d')!
    // Counts up and starts again at 0 after 255, so each drawing differs from the one before.
    let grey = 0
    // Fifteen times a second, with one frame asked for each time.
    const timer = setInterval(
      () =>
        requestAnimationFrame(() => {
          context.clearRect(0, 0, side, side)
          context.fillStyle = `rgb(${grey++ % 256} 0 0)`
          context.fillRect(0, 0, 1, 1)
        }),
      1000 / 15,
    )
    // Without this the timer would go on into the next scene and be counted there.
    return () => clearInterval(timer)
  }, [])
  return <canvas ref={canvas} width={side} height={side} />
}

/**
 * Even places are 132 wide and odd ones 18, so twenty of each size.
 */
const forty = Array.from({ length: 40 }, (_, at) => at)
const scenes: Record<string, ReactNode> = {
  nothing: null,
  resting: forty.map((at) => <DotPet key={at} size={at % 2 ? 18 : 132} decorative />),
  canvas: <EmptyCanvas />,
  moving: <DotPet size={side} signal={{ act: 'busy', kind: 'reading' }} decorative morph />,
}

const root = createRoot(document.body.appendChild(document.createElement('div')))

let asked = 0
// Replaces the globals after the imports have run, so it counts calls that look the name up when
// they are made. Each call still reaches the browser's own function.
for (const name of ['setTimeout', 'setInterval', 'requestAnimationFrame'] as const) {
  const own = globalThis[name].bind(globalThis) as (...given: unknown[]) => number
  Object.assign(globalThis, {
    [name]: (...given: unknown[]) => {
      asked++
      return own(...given)
    },
  })
}

// `flushSync` puts the scene on the page before the count goes back to 0, so what the drawing of
// it asks for isn't counted.
Object.assign(globalThis, {
  measure(scene: string) {
    flushSync(() => root.render(scenes[scene]))
    asked = 0
  },
  /** Timers and frames since then. */
  asked: () => asked,
})
