/*
 * Runs the scene against a fake clock and a stub that records the figures of each drawing, so the
 * tests can count drawings over minutes or hours and see what the last one held. The scene's
 * chance is fixed at 0.5, which makes its timing repeatable. The last test needs no scene: it
 * hands single figures to the real drawing and reads the pixels back. There the sixteen numbers of
 * a figure are written out by hand, in the order in which the shader reads them.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type Figure, type OceanMask, setupOceanDrawing } from './draw.ts'
import { createScene, type SeaState } from './scene.ts'

const size = { width: 1200, height: 800, dpr: 1 }
const resting: SeaState = {
  theme: 'dark',
  phase: 'home',
  visits: 'sometimes',
  swimming: false,
  working: false,
  visible: true,
}
const work = { swimming: true, working: true, phase: 'working' } as const
const rest = { swimming: false, working: false, phase: 'reading' } as const

/** All open but for a box; `channel` as the transcript would be. */
function maskWith(closed: [number, number, number, number] | null, channel: OceanMask['channel'] = null): OceanMask {
  // 300 by 200 cells of 4 pixels cover the 1200 by 800 view exactly. The edges of a box have to be
  // multiples of 4 to fall on whole cells: [100, 0, 500, 400] closes columns 25 to 124 in rows 0
  // to 99, as right and bottom are exclusive.
  const [cell, cols, rows] = [4, 300, 200]
  const data = new Uint8Array(cols * rows)
  if (closed) {
    const [left, top, right, bottom] = closed.map((edge) => edge / cell) as [number, number, number, number]
    for (let row = top; row < bottom; row++) data.fill(1, row * cols + left, row * cols + right)
  }
  return { cols, rows, cell, data, channel }
}

/**
 * The first four numbers of a figure are its rectangle and the fifth is its kind, by which the
 * shader chooses what to paint. Another kind gives undefined.
 */
const kindOf = (figure: Figure) => ({ 2: 'bubble', 3: 'animal', 4: 'net', 5: 'wake' })[figure[4]!]

function seaAtRest(state: Partial<SeaState> = {}) {
  const pictures: (readonly Figure[])[] = []
  const drawing = {
    uploadMask: () => {},
    draw: ({ figures }: { figures: readonly Figure[] }) => pictures.push(figures),
  }
  const scene = createScene(size, { ...resting, ...state }, drawing, () => 0.5)
  scene.cover(maskWith(null, [300, 100, 800, 500]))
  // Forgets the earlier pictures first, so the count is of this span alone. Afterwards `shown`
  // tells of the last picture in the span, and gives an empty set if there was none.
  const drawnIn = (ms: number) => {
    pictures.length = 0
    vi.advanceTimersByTime(ms)
    return pictures.length
  }
  const shown = () => new Set(pictures.at(-1)?.map(kindOf))
  return { scene, drawing, pictures, drawnIn, shown }
}

beforeEach(() => {
  // Only these three are faked, so the scene's waiting has to go through setTimeout to be moved by
  // the tests or counted by getTimerCount.
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
})

test('at rest the sea draws nothing and waits for nothing; work moves it, and its end stills it', () => {
  const { scene, pictures, drawnIn, shown } = seaAtRest()
  expect(pictures).toHaveLength(1)
  expect(shown()).toEqual(new Set(['net', 'bubble']))
  expect(vi.getTimerCount()).toBe(0)

  scene.change(work)
  // More than 25 and then fewer than 32 drawings in two seconds hold the pace to roughly 13 to 16
  // a second.
  expect(drawnIn(2_000)).toBeGreaterThan(25)
  expect(drawnIn(2_000)).toBeLessThan(32)
  expect(shown()).toContain('wake')
  scene.change({ visible: false })
  expect(drawnIn(60_000)).toBe(0)
  scene.change({ visible: true })
  scene.change(rest)
  // Two seconds let the movement run out. After that a whole hour must bring no drawing, and no
  // timer may be left pending.
  drawnIn(2_000)
  expect(drawnIn(3_600_000)).toBe(0)
  expect(vi.getTimerCount()).toBe(0)
})

test('a large animal comes only while somebody works elsewhere, and leaves with the last of them', () => {
  const { scene, drawnIn, shown } = seaAtRest()
  // An hour without work must not count towards the visit, or the animal would be due as soon as
  // work begins.
  drawnIn(3_600_000)
  scene.change({ working: true })
  // With half a chance, after 346 s.
  expect(drawnIn(300_000)).toBe(0)
  scene.change({ working: false })
  expect(drawnIn(3_600_000)).toBe(0)
  // The first 300 s of work passed without an animal, yet 60 s are enough now: the break called
  // the visit off but didn't start the wait afresh.
  scene.change({ working: true })
  drawnIn(60_000)
  expect(shown()).toContain('animal')
  scene.change({ working: false })
  drawnIn(2_000)
  expect(shown()).not.toContain('animal')
  expect(drawnIn(3_600_000)).toBe(0)

  // `working` alone moves nothing but a visit, so with visits at 'never' even an hour of work
  // leaves the sea still.
  scene.change({ working: true, visits: 'never' })
  expect(drawnIn(3_600_000)).toBe(0)
})

test('a large animal that is called comes at once, though nobody works, and swims its way to the end', () => {
  const { scene, drawnIn } = seaAtRest()
  expect(scene.stats()).toMatchObject({ frames: 1, mode: 'still', visit: null, drawn: 7, masks: 1 })
  scene.call('orca')
  // The second call comes while the orca is on its way and must not replace it.
  scene.call('blue')
  drawnIn(5_000)
  const { mode, visit, creatures } = scene.stats()
  expect([mode, visit, creatures.at(-1)]).toMatchObject(['visit', 'orca', { kind: 3 }])
  scene.change({ visible: false })
  expect(scene.stats().mode).toBe('hidden')
  scene.change({ visible: true })
  drawnIn(120_000)
  // The mode is read before the hour is played, since the entries are evaluated in order. By then
  // the swim has ended, though the sea was hidden for a while in between.
  expect([scene.stats().mode, drawnIn(3_600_000)]).toEqual(['still', 0])
})

test('nothing swims where there are words, or near the pointer', () => {
  const { scene, pictures } = seaAtRest()
  const bubbles = () => pictures.at(-1)!.filter((figure) => kindOf(figure) === 'bubble')
  const [first] = bubbles()
  // No time passes in this test, so the bubbles stay where they are and one can be known again by
  // its left edge. The scene has to redraw within the call itself for the new picture to be there.
  scene.point({ x: first![0]!, y: first![1]! })
  expect(bubbles().some(([x]) => x === first![0])).toBe(false)
  scene.point(null)
  expect(bubbles().some(([x]) => x === first![0])).toBe(true)
  scene.cover(maskWith([0, 0, 1200, 800]))
  expect(bubbles()).toEqual([])
})

test('draws nothing anew for a pointer in open water, or for a page that leaves as much of it', () => {
  const { scene, pictures } = seaAtRest()
  scene.point({ x: 600, y: 300 })
  scene.point({ x: 620, y: 310 })
  // This mask is a new object with the same content as the first, so the scene has to compare what
  // it says, not which object it is. The one picture is that of the start.
  scene.cover(maskWith(null, [300, 100, 800, 500]))
  expect(pictures.length).toBe(1)
})

test('a lost graphics card stops everything until it is back', () => {
  const { scene, drawing, drawnIn } = seaAtRest(work)
  expect(drawnIn(1_000)).toBeGreaterThan(5)
  scene.drawWith(null)
  expect(drawnIn(60_000)).toBe(0)
  expect(vi.getTimerCount()).toBe(0)
  scene.drawWith(drawing)
  // The lost minute isn't made up for: at the usual pace it would be some 800 drawings, but the
  // first second back must stay below 20.
  expect(drawnIn(1_000)).toBeLessThan(20)
  expect(drawnIn(1_000)).toBeGreaterThan(5)
})

test('the figures leave ink in open water only, and the wake in the transcript only', () => {
  const canvas = new OffscreenCanvas(size.width, size.height)
  const drawing = setupOceanDrawing(canvas, true)
  expect(drawing).not.toBeNull()
  const closed = [100, 0, 500, 400] as const
  // The channel is left, top, width and height, so it spans 600 to 1000 across and 400 to 600
  // down, whereas the closed box is given by its edges.
  drawing!.uploadMask(maskWith([...closed], [600, 400, 400, 200]))
  const inked = (figure: Figure) => {
    drawing!.draw({ figures: [figure], ink: [1, 1, 1], ...size })
    // A canvas that draws with WebGL can't give a 2D context too, so the picture is copied to one
    // that can be read. Each figure gets its own copy, which the next drawing doesn't touch.
    const pen = new OffscreenCanvas(size.width, size.height).getContext('2d')!
    pen.drawImage(canvas, 0, 0)
    return (left: number, top: number, right: number, bottom: number) =>
      pen.getImageData(left, top, right - left, bottom - top).data.some((byte) => byte > 0)
  }
  const none = [0, 0, 0, 0]
  // Kind 4 with dots 3 pixels apart, fading to nothing at a depth of 128 and brightest around x =
  // 660. Its rectangle crosses the closed box, where no dot may show.
  const net = inked([0, 0, 1200, 128, 4, 1, 1, 3, 0, 128, 660, 360, ...none])
  expect([net(600, 0, 1200, 100), net(...closed), net(0, 200, 1200, 800)]).toEqual([true, false, false])
  // The wake spans 560 to 720, but the channel begins at 600, so its first 40 pixels must be cut
  // off.
  const wake = inked([560, 450, 160, 21, 5, 1, 0, 0, ...none, ...none])
  expect([wake(600, 450, 720, 471), wake(500, 440, 600, 480)]).toEqual([true, false])
  // Species 0, 230 pixels long, with its axis at 600 + 60 = 660. Its box begins at 500 and is 230
  // * 1.08 = 248.4 wide, so it ends before 760. The rectangle is as wide as the view, and what
  // lies left of the animal must stay empty.
  const animal = inked([0, 600, 1200, 140, 3, 1, 1, 4, 0, 0, 500, 600, 230, 0, 1200, 60])
  expect([animal(500, 600, 760, 740), animal(0, 600, 480, 740)]).toEqual([true, false])
})
