/*
 * Checks the look from its colours to the drawn mark, mostly against exact numbers. Colours, ramps
 * and poses are tested by calling their functions directly, while the outline is also probed on a
 * canvas and the mark is rendered with React. It therefore needs a page with OffscreenCanvas and
 * computed styles.
 */
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test } from 'vitest'
import { flushSync } from 'react-dom'
import { type Rgb, resolveVuzezColor, toHex, VUZEZ_CHARACTER_COLORS } from './colour.ts'
import { buildVuzezMarkPose } from './markPose.ts'
import { buildColorRamp, sampleColorRamp } from './ramp.ts'
import { shapePathToSvg, VUZEZ_BODY_BOUNDS, VUZEZ_BODY_PATH, VuzezShapes } from './shapes.ts'
import { VuzezMark } from './VuzezMark.tsx'

test('every colour that is written stays readable by day and by night', () => {
  // Light start, light end, dark start, dark end, in one string; null stays null.
  const pairs = (text: string) => {
    const colour = resolveVuzezColor(text)
    return colour && [...colour.light, ...colour.dark].join(' ')
  }
  expect(pairs('scout')).toBe('#1e8fd8 #0b48bb #3594d8 #2b70d5')
  // Black is too strong by day, so it goes towards white until its contrast is at most 5.5: step 9
  // of 20 gives 115, which is 73 in hex. Its shade goes back towards black until the two differ by
  // 1.9, at 69, or 45 in hex.
  expect(pairs('#000000')).toBe('#737373 #454545 #8c8c8c #5b5b5b')
  expect(pairs('#ff8800')).toBe('#f28100 #a95a00 #ff8800 #b35f00')
  // Capitals, short forms, `rgb()` and names of no character are all refused: making the text
  // lower case is left to the caller.
  for (const none of ['#FF8800', 'Scout', '#f80', 'rgb(1, 2, 3)', 'teal', '']) expect(pairs(none)).toBe(null)
  expect(VUZEZ_CHARACTER_COLORS.map(({ id }) => id)).toEqual(
    'scout patch harbor echo keel lantern violet amber'.split(' '),
  )
})

test('a ramp goes through its three colours, and no further', () => {
  const ramp = buildColorRamp({ family: null, lightTheme: true, restColor: 'scout' })
  // What lies outside 0 to 1 is held at the ends, and 0.5 falls exactly on the middle colour.
  expect([-1, 0.5, 2].map((t) => toHex(sampleColorRamp(ramp, t)))).toEqual(ramp.map((stop: Rgb) => toHex(stop)))
  expect(toHex(ramp[2])).toBe('#1e8fd8')
})

test('the body lies within its bounds, and its holes are open', () => {
  // M and C carry whole pairs, so even places are x and odd ones y. Control points count too: the
  // bounds are those of all points in the path.
  const numbers = VUZEZ_BODY_PATH.match(/-?[\d.]+/g)!.map(Number)
  const [xs, ys] = [0, 1].map((axis) => numbers.filter((_, at) => at % 2 === axis))
  const { x, y, width, height } = VUZEZ_BODY_BOUNDS
  const box = [Math.min(...xs!), Math.max(...xs!), Math.min(...ys!), Math.max(...ys!)]
  for (const [at, side] of [x, x + width, y, y + height].entries()) expect(box[at]).toBeCloseTo(side, 2)

  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  const body = new Path2D(VUZEZ_BODY_PATH)
  // Without a rule given, a canvas fills by "nonzero". The holes are open here only because they
  // run the other way round; `VuzezMark` fills by "evenodd" instead.
  const isDrawn = (px: number, py: number) => context.isPointInPath(body, px, py)
  expect({ back: isDrawn(-40, 0), eye: isDrawn(7.7, 16), pouch: isDrawn(40, 10), pleat: isDrawn(24, 26) }).toEqual({
    ...{ back: true, eye: false, pouch: false, pleat: true },
  })
  // Minus zero is written as 0, and a half is rounded away from zero.
  expect(shapePathToSvg([['M', -0.0004, 1.0005], ['Z']])).toBe('M0 1.001 Z')
})

test('a Vuzez that hardly swims is the one at rest, with its fin and flipper', () => {
  const at = (swim: number) => new Map(buildVuzezMarkPose(swim).shapes.map((shape) => [shape.id, shape]))
  // At 0 the stored outline comes back as it is; anything above goes through the spine. The two
  // ways must meet, or the body would jump when it starts to swim.
  const [still, moving] = [at(0), at(1e-9)]
  const numbers = (path: readonly (readonly (string | number)[])[]) => path.flatMap(([, ...rest]) => rest as number[])
  for (const { id, path } of VuzezShapes.shapes) {
    const moved = numbers(moving.get(id)!.path)
    for (const [index, value] of numbers(path).entries()) expect(Math.abs(moved[index]! - value)).toBeLessThan(0.001)
  }
  expect(still.has('dorsal')).toBe(false)
  expect([moving.get('dorsal')!.opacity, moving.get('flipper')!.opacity]).toEqual([1, 1])
})

test('two likenesses on a page keep their own colours', () => {
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  // Registered before anything is rendered, so the page is cleared even when an expectation fails.
  onTestFinished(() => {
    root.unmount()
    place.remove()
  })
  // Makes React write to the page at once; the queries below would otherwise find nothing yet.
  flushSync(() =>
    root.render(
      <>
        <VuzezMark color="amber" />
        <VuzezMark />
      </>,
    ),
  )
  const gradients = [...place.querySelectorAll('linearGradient')]
  expect(new Set(gradients.map(({ id }) => id)).size).toBe(2)
  const used = [...place.querySelectorAll('svg')].map((svg) => svg.querySelector('path')!.getAttribute('fill'))
  expect(used).toEqual(gradients.map(({ id }) => `url(#${id})`))
  const first = getComputedStyle(gradients[0]!.querySelector('stop')!).stopColor
  // The start of amber by day or by night: `light-dark()` follows the colour scheme of the page
  // that runs the test.
  expect(['rgb(180, 83, 9)', 'rgb(251, 191, 36)']).toContain(first)
})
