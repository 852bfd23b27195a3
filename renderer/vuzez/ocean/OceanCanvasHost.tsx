/**
 * The page's side of the sea: a canvas that a thread of its own draws on. It tells that thread where there is open water, and
 * what has changed.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { buildOceanMask, changesWater } from './mask.ts'
import styles from './ocean.module.css'
import type { OceanWorkerAnswer, OceanWorkerMessage } from './sea/ocean.worker.ts'
import type { OceanStats, SeaState } from './sea/scene.ts'
import { seaLife } from './seaLife.ts'

const OCEAN_MASK_INTERVAL_MS = 300
const OCEAN_POINTER_INTERVAL_MS = 100
const OCEAN_SWIM_DELAY_MS = 400

/**
 * `visible` is left out because this side reads it from the document itself.
 */
export type SeaFacts = Omit<SeaState, 'visible'>

const sizeNow = () => ({ width: innerWidth, height: innerHeight, dpr: devicePixelRatio || 1 })

/**
 * Starts the thread, hands it the canvas and listens to the page until `end` is called. Whoever
 * makes a sea must end it, or its worker and observers go on.
 */
function createSea(place: HTMLElement, facts: SeaFacts) {
  // A canvas can be given away only once, so each thread gets its own.
  const canvas = document.createElement('canvas')
  Object.assign(canvas.dataset, { ocean: '', state: 'live' })
  place.append(canvas)
  const worker = new Worker(new URL('./sea/ocean.worker.ts', import.meta.url), { type: 'module', name: 'ocean' })
  const post = (message: OceanWorkerMessage, given: Transferable[] = []) => worker.postMessage(message, given)
  const offscreen = canvas.transferControlToOffscreen()
  // The sea starts at rest even when a reply is already coming. The first `tell` sends the real
  // value, at once, because `swimming` below already has it.
  const state = { ...facts, swimming: false, visible: !document.hidden }
  post({ type: 'init', canvas: offscreen, size: sizeNow(), state }, [offscreen])

  const over = new AbortController()
  const { signal } = over
  let { swimming } = facts
  /** The transcript that the last mask knows; undefined before the first one. */
  let channel: Element | null | undefined
  let pointer: { x: number; y: number } | null = null
  const timers: Record<'mask' | 'pointer' | 'swim', ReturnType<typeof setTimeout> | undefined> = {
    mask: undefined,
    pointer: undefined,
    swim: undefined,
  }

  const channelNow = () => document.querySelector('[data-ocean-channel]')
  /** What grows while a reply comes is looked at when it has come, unless it stands in another transcript. */
  const mayLook = () => !document.hidden && (!swimming || channel !== channelNow())

  function askForMask() {
    // A waiting timer isn't started anew, so a page that changes all the time still gets its mask
    // after 300 ms.
    if (timers.mask !== undefined || !mayLook()) return
    timers.mask = setTimeout(() => {
      timers.mask = undefined
      // The page may have been hidden, or a reply begun, during the wait. `show` and `tell` ask
      // again later.
      if (!mayLook()) return
      channel = channelNow()
      const mask = buildOceanMask(document.body, innerWidth, innerHeight)
      // The buffer is moved to the worker, not copied, so the mask can't be read here afterwards.
      post({ type: 'mask', mask }, [mask.data.buffer])
    }, OCEAN_MASK_INTERVAL_MS)
  }
  function point(to: typeof pointer) {
    pointer = to
    // Moves at 0, 40 and 90 ms become one message at 100 ms, with the position from 90: `pointer`
    // is read when the timer fires.
    timers.pointer ??= setTimeout(() => {
      timers.pointer = undefined
      post({ type: 'pointer', at: pointer })
    }, OCEAN_POINTER_INTERVAL_MS)
  }

  const changes = new MutationObserver((seen) => changesWater(seen) && askForMask())
  const sizes = new ResizeObserver(askForMask)
  // Only nodes that come or go are seen here; attributes and changes inside a text node aren't
  // observed.
  changes.observe(document.body, { childList: true, subtree: true })
  const conversation = document.querySelector('[data-conversation]')
  if (conversation) sizes.observe(conversation)
  const quietly = { passive: true, signal }
  addEventListener('pointermove', ({ clientX: x, clientY: y }) => point({ x, y }), quietly)
  document.documentElement.addEventListener('pointerleave', () => point(null), quietly)
  // `scrollend` of an inner element doesn't bubble, so it has to be caught on the way down.
  document.addEventListener('scrollend', askForMask, { ...quietly, capture: true })
  const resize = () => {
    post({ type: 'size', size: sizeNow() })
    askForMask()
  }
  addEventListener('resize', resize, quietly)
  const show = () => {
    post({ type: 'state', patch: { visible: !document.hidden } })
    askForMask()
  }
  document.addEventListener('visibilitychange', show, quietly)
  // For tools outside the page; nothing in it sends these.
  addEventListener('ridavuz:ocean-stats', () => post({ type: 'stats' }), quietly)
  const call = (event: Event) => {
    const { detail } = event as CustomEvent<unknown>
    post({ type: 'visit', species: typeof detail === 'string' ? detail : null })
  }
  addEventListener('ridavuz:ocean-visit', call, quietly)
  askForMask()

  // The signal takes away the listeners on the page; the timers have to be cleared as well, or
  // they would post to a worker that has ended.
  function end() {
    over.abort()
    worker.terminate()
    changes.disconnect()
    sizes.disconnect()
    for (const timer of Object.values(timers)) clearTimeout(timer)
    canvas.remove()
  }
  // Also used when the worker fails with an error. The flag makes `OceanLayer` stop showing this
  // host, so no new sea is tried.
  const giveUp = () => {
    end()
    seaLife.setState({ unavailable: true })
  }
  worker.addEventListener('message', ({ data }: MessageEvent<OceanWorkerAnswer>) => {
    if (data.type === 'unavailable') giveUp()
    else tellStats(canvas, data.stats)
  })
  worker.addEventListener('error', giveUp)

  return {
    end,
    tell({ swimming: next, ...patch }: SeaFacts) {
      // A start that still waits is dropped first. Work that ends after 300 ms, with nothing told
      // in between, never sends `swimming: true`.
      clearTimeout(timers.swim)
      const swim = (swimming: boolean) => post({ type: 'state', patch: { ...patch, swimming } })
      if (next && !swimming) {
        // The other facts don't wait with it.
        post({ type: 'state', patch })
        // Short work is over before it would show.
        timers.swim = setTimeout(swim, OCEAN_SWIM_DELAY_MS, true)
      } else swim(next)
      // Set before the delay is over, so masks already hold back while the first words of a reply
      // come.
      swimming = next
      askForMask()
    },
  }
}

/**
 * A dataset holds only text, so the creatures are written as JSON and a missing visit as an empty
 * string.
 */
function tellStats({ dataset }: HTMLElement, { visit, creatures, ...stats }: OceanStats) {
  Object.assign(dataset, { ...stats, visit: visit ?? '', creatures: JSON.stringify(creatures) })
}

export function OceanCanvasHost(facts: SeaFacts): ReactNode {
  const { theme, phase, visits, swimming, working } = facts
  const place = useRef<HTMLDivElement>(null)
  const [sea, setSea] = useState<ReturnType<typeof createSea> | null>(null)
  // The sea is made once, from these facts. Later ones reach it through `tell`, so they needn't
  // make it anew.
  const first = useRef(facts)

  useEffect(() => {
    let made: ReturnType<typeof createSea> | null = null
    // Long after the window's first picture.
    const waiting = requestIdleCallback(() => {
      // The place is surely there: unmounting cancels this callback.
      made = createSea(place.current!, first.current)
      setSea(made)
    })
    // Before the idle moment there is only the callback to cancel, after it a sea to end.
    return () => {
      cancelIdleCallback(waiting)
      made?.end()
    }
  }, [])
  useEffect(
    () => sea?.tell({ theme, phase, visits, swimming, working }),
    [sea, theme, phase, visits, swimming, working],
  )

  return <div ref={place} aria-hidden className={styles.sea} data-ocean-host="" />
}
