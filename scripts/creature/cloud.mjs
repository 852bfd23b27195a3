/**
 * 980 dots that fill the body and keep their distance, in an order that scatters: each beginning of it covers all. They lie
 * on a grid, and `renderer/vuzez/creature/field.ts` has the same one.
 */
import { body } from './body.mjs'

const count = 980
const width = 94.45
/** From the body's measures to those of the dots. */
const scale = 1.6682 / (1.9 * width)
const centre = [-46.88 + width / 2, -42.1 + 84.69 / 2]

const columns = 238
const rows = 107
const at = (column, row) => [
  -0.435326 + (column * 0.870652) / (columns - 1),
  -0.3889466 + (row * 0.778812) / (rows - 1),
]

/** These have their places, by column and row. The creature's outline follows the first, and takes its colours from two. */
const placed = { 0: [90, 0], 1: [146, 104], 2: [3, 67], 3: [234, 46], 4: [130, 52], 24: [0, 50], 521: [110, 106] }

const lines = body()
  .filter(({ opacity }) => opacity > 0)
  .map(({ path }) => {
    const [start, ...curves] = path
      .slice(1)
      .split('C')
      .map((text) => text.split(' ').map(Number))
    let from = start
    return curves.flatMap(([a, b, c, d, x, y]) => {
      const points = Array.from({ length: 8 }, (_, step) => {
        const [t, s] = [step / 8, 1 - step / 8]
        const mix = (p, q, r, z) => s ** 3 * p + 3 * s * s * t * q + 3 * s * t * t * r + t ** 3 * z
        return [mix(from[0], a, c, x), mix(from[1], b, d, y)]
      })
      from = [x, y]
      return points
    })
  })

function isInBody([cloudX, cloudY]) {
  const [x, y] = [cloudX / scale + centre[0], cloudY / scale + centre[1]]
  let winding = 0
  for (const line of lines) {
    line.forEach(([ax, ay], i) => {
      const [bx, by] = line[(i + 1) % line.length]
      if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) winding += by > ay ? 1 : -1
    })
  }
  return winding !== 0
}

let seed = 7
function random() {
  seed = (Math.imul(seed ^ (seed >>> 15), 0x2c1b3c6d) + 0x9e3779b9) | 0
  return ((seed ^ (seed >>> 13)) >>> 0) / 2 ** 32
}

const distance = (a, b) => Math.hypot(a.x - b.x, a.y - b.y)
const dot = ([column, row]) => {
  const [x, y] = at(column, row)
  return { column, row, x, y }
}

/** As far apart as so many can be. */
function scatter(given, free) {
  for (let near = 0.0165; ; near -= 0.0001) {
    const kept = [...given]
    for (const one of free)
      if (kept.length < count && kept.every((other) => distance(one, other) >= near)) kept.push(one)
    if (kept.length === count) return kept
  }
}

/** As many as fit at that distance: always the one that takes the room of the fewest others. */
function spread(chosen, all, near, most) {
  const isFree = (one) => chosen.every((other) => distance(one, other) >= near)
  let free = all.filter(isFree)
  while (chosen.length < most && free.length > 0) {
    const taken = (one) => free.filter((other) => distance(one, other) < near).length
    chosen.push(free.map((one) => [taken(one), one]).reduce((best, next) => (next[0] < best[0] ? next : best))[1])
    free = free.filter(isFree)
  }
  if (chosen.length < most) throw new Error(`Only ${chosen.length} of ${most} dots fit at ${near}`)
}

/** Always the one that is farthest from all before it. */
function farthestFirst(chosen, all) {
  const far = new Map(
    all
      .filter((one) => !chosen.includes(one))
      .map((one) => [one, Math.min(...chosen.map((other) => distance(one, other)))]),
  )
  while (far.size > 0) {
    const [next] = [...far].reduce((best, entry) => (entry[1] > best[1] ? entry : best))
    far.delete(next)
    chosen.push(next)
    for (const [one, known] of far) far.set(one, Math.min(known, distance(one, next)))
  }
}

export function cloud() {
  const fixed = Object.values(placed).map(dot)
  const free = []
  // The first column and the last row belong to one dot each.
  for (let column = 1; column < columns; column++) {
    for (let row = 0; row < rows - 1; row++) if (isInBody(at(column, row))) free.push([random(), dot([column, row])])
  }
  const inside = free.sort((a, b) => a[0] - b[0]).map(([, one]) => one)
  const tip = inside.find(({ column }) => column === columns - 1)
  const all = scatter([...fixed, tip], inside)

  const [left, low] = fixed.slice(5)
  const others = all.filter((one) => one !== left && one !== low)
  const first = fixed.slice(0, 5)
  spread(
    first,
    others.filter((one) => distance(one, left) >= 0.053),
    0.24,
    10,
  )
  const hundred = [...first, left]
  spread(hundred, others, 0.053, 100)
  const order = [...first]
  farthestFirst(
    order,
    hundred.filter((one) => one !== left),
  )
  farthestFirst(order, others)
  order.splice(24, 0, left)
  order.splice(521, 0, low)
  return order
}
