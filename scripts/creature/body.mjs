/** The body of the creature: closed curves through a few points, cut into as many pieces as its poses need. */

const lip = '46.9,6.6 47.5,0.4 45.9,-2.9 42,-3.8 35.6,-2.4 28,0.2 19,2.6 9.4,3.4 -0.4,1.9 -9.6,-2'
/**
 * The body and the jaw-band both run along this and then along the lip, so a point moved here
 * moves both outlines.
 */
const belly = '-18.6,39.5 -4.6,42.5 9.6,42.2 23,38 34.2,29.9 42.4,18.6'

/**
 * `count`: its pieces. `box`: left, right, top, bottom. Holes run the other way round, so that one fill leaves them open.
 * What is hidden at rest (opacity 0) belongs to other poses. `handles`: of the pieces that begin at these points, where
 * tail and body pass into each other.
 */
const parts = [
  {
    ...{ id: 'flukes', role: 'body', opacity: 1, count: 35, box: [-10.289063, 21.27, -42.1, -20.28] },
    points: [
      '-10.289063,-28.388672 -3.701,-27.396 2.2,-25.2 7.2,-22.2 11.8,-20.3 14.6,-20.9 14.8,-23.8 12.4,-27.4',
      '10.9,-30.2 11.9,-32.6 15.6,-34.5 19.6,-37.1 21.2,-39.9 19.6,-41.8 15.6,-41.9 9,-41 1.4,-40.9',
      '-7.857422,-42 -8.4,-38 -9.4,-33',
    ].join(' '),
    handles: {
      0: [
        [-7.67, -28.477],
        [-5.65, -28.172],
      ],
      16: [
        [-1.6, -40.9],
        [-4.8, -42.1],
      ],
    },
  },
  {
    ...{ id: 'body', role: 'body', opacity: 1, count: 125, box: [-46.88, 47.57, -42, 42.59] },
    points: [
      '-7.857422,-42 -18.4,-41 -28.8,-36.6 -37.8,-28.6 -44,-17.4 -46.8,-4.2 -45.6,9.4 -40,22 -30.8,32.4',
      `${belly} ${lip} -17.2,-8 -21.8,-15.2 -22.4,-22.4 -17.6,-27.4 -10.3,-28.6 -5.6,-32 -4.6,-38`,
    ].join(' '),
    handles: {
      0: [
        [-11.4, -42],
        [-15, -42],
      ],
    },
  },
  {
    ...{ id: 'jaw-band', role: 'body', opacity: 0, count: 53, box: [-22.44, 47.57, -3.8, 42.59] },
    points: `${belly} ${lip} -17.2,8 -22.4,24`,
  },
  {
    ...{ id: 'pouch', role: 'hole', opacity: 1, count: 36, box: [-4.26, 44.44, 2.21, 39.27] },
    points: [
      '44.3,2.4 43.4,8 39.4,17.6 31.8,27.4 21.6,34.8 9.6,39 -1.4,39.2 -4.2,37.4 -2,35 5,31.4 11.6,26',
      '17.8,19.6 24.4,13.8 31.6,9 38.6,5 42.8,2.3',
    ].join(' '),
  },
  {
    ...{ id: 'pleat-1', role: 'body', opacity: 1, count: 40, box: [8.4, 37.34, 10.13, 35.22] },
    points: [
      '37.3,10.3 35.4,15.6 29.8,23.8 21.8,30.6 12.8,34.8 8.5,35.2 9.2,33.2 14.6,30 21.8,24.2 28.4,17.4',
      '33.8,11.8',
    ].join(' '),
  },
  {
    ...{ id: 'pleat-2', role: 'body', opacity: 1, count: 11, box: [12.78, 29.56, 13.51, 28.68] },
    points: '29.5,13.6 27.8,17 23,22.2 17.2,26.9 13,28.6 13.2,26.9 17.2,22.9 21.8,18 26.2,14.4',
  },
  {
    ...{ id: 'flipper-gap', role: 'hole', opacity: 0, count: 2, box: [-6.45, -1.22, 23.91, 26.95] },
    points: '-6.45,26.2 -1.22,24.6',
    handles: {
      0: [
        [-5, 23.91],
        [-2.7, 23.91],
      ],
      1: [
        [-2.7, 26.95],
        [-5, 26.95],
      ],
    },
  },
  {
    ...{ id: 'flipper', role: 'body', opacity: 0, count: 7, box: [-22.64, 3.32, 25.17, 42.59] },
    points: '3.3,25.6 1.6,31.4 -6,38.6 -16,42.4 -22.6,41.6 -17,36 -7,27.4',
  },
  {
    ...{ id: 'eye', role: 'hole', opacity: 1, count: 4, box: [4.82, 10.64, 13.6, 18.37] },
    points: '10.64,15.985 7.73,18.37 4.82,15.985 7.73,13.6',
  },
  {
    ...{ id: 'eye-far', role: 'hole', opacity: 0, count: 4, box: [7.421875, 7.421875, 15.820313, 15.820313] },
    points: '7.421875,15.820313 7.421875,15.820313 7.421875,15.820313 7.421875,15.820313',
  },
  {
    ...{ id: 'eyelid', role: 'body', opacity: 0, count: 4, box: [3.90625, 10.9375, 13.28125, 13.28125] },
    points: '3.90625,13.28125 7.421875,13.28125 10.9375,13.28125 7.421875,13.28125',
  },
]

/**
 * Half the sum, rounded to thousandths: 1.2345 and 2 give 3.2345 * 500 = 1617.25, so 1.617.
 */
const middle = (a, b) => a.map((v, axis) => Math.round((v + b[axis]) * 500) / 1000)
const distance = (a, b) => Math.hypot(a[0] - b[0], a[1] - b[1])

/** Four points for each piece: from, two handles, to. Four points alone are an ellipse. */
function curvesThrough(points, handles) {
  // A sixth of the way between a point's two neighbours makes a smooth curve through all points.
  // With four points that way is a whole diameter, and 0.2761 of it is 0.5522 of the radius, the
  // usual handle for a quarter of an ellipse.
  const reach = points.length === 4 ? 0.2761 : 1 / 6
  // Wraps at both ends, as at(-1) is the last point. This closes the curve.
  const at = (i) => points.at(i % points.length)
  const along = (from, way, to) => from.map((v, axis) => v + (way[axis] - to[axis]) * reach)
  return points.map((from, i) => {
    const to = at(i + 1)
    // Handles set by hand win. Otherwise each handle lies parallel to the line between the
    // neighbours of its point, so two pieces meet without a corner.
    const [out, back] = handles[i] ?? [along(from, to, at(i - 1)), along(to, from, at(i + 2))]
    // The end of one piece and the beginning of the next are the same array, not equal copies.
    // stretch relies on this to move both at once.
    return { points: [from, out, back, to], isFixed: i in handles }
  })
}

/** Halves the longest piece until there are enough. The shape stays. */
function cutInto(count, curves) {
  while (curves.length < count) {
    // Measured straight from end to end, not along the curve. Fixed pieces count as 0, so they are
    // not cut while another piece has any length.
    const lengths = curves.map(({ points, isFixed }) => (isFixed ? 0 : distance(points[0], points[3])))
    const longest = lengths.indexOf(Math.max(...lengths))
    const [a, b, c, d] = curves[longest].points
    const [ab, bc, cd] = [middle(a, b), middle(b, c), middle(c, d)]
    const [abc, bcd] = [middle(ab, bc), middle(bc, cd)]
    // Repeated halving of the sides gives the point in the middle of the curve, and the handles
    // for both halves on the way. Both halves share this array, so they stay joined when it is
    // moved.
    const half = middle(abc, bcd)
    curves.splice(longest, 1, { points: [a, ab, abc, half] }, { points: [half, bcd, cd, d] })
  }
}

/** Stretches the curves until they touch all four sides of the box. */
function stretch(curves, [left, right, top, bottom]) {
  // The ends of fixed pieces stay too, which keeps flukes and body meeting at -7.857422,-42. The
  // handles in here are those of the parts themselves, so moving them would change the next call
  // of body().
  const fixed = new Set(curves.flatMap(({ points, isFixed }) => (isFixed ? points : [])))
  const all = [...new Set(curves.flatMap(({ points }) => points))]
  for (const [axis, low, high] of [
    [0, left, right],
    [1, top, bottom],
  ]) {
    const values = all.map((point) => point[axis])
    const [least, most] = [Math.min(...values), Math.max(...values)]
    for (const point of all) {
      // A flat shape such as the eyelid has one y for all its points, and dividing by most - least
      // would give NaN.
      if (fixed.has(point) || least === most) continue
      // Values from 0 to 10 in a box from 2 to 4 take a 5 to 3. Handles count for the extremes as
      // well as points on the curve.
      point[axis] = Number((low + ((point[axis] - least) / (most - least)) * (high - low)).toFixed(3))
    }
  }
}

/**
 * Twice the area, with a sign for the direction: the square 0,0 1,0 1,1 0,1 gives 2. Two points
 * give 0, so for the flipper-gap only its handles decide the direction.
 */
const turn = (points) =>
  points.reduce((sum, [x, y], i) => {
    const [u, v] = points[(i + 1) % points.length]
    return sum + x * v - u * y
  }, 0)

function pathOf({ role, count, box, points: text, handles = {} }) {
  const points = text.split(' ').map((point) => point.split(',').map(Number))
  // With y down, a positive turn is clockwise.
  const isRight = turn(points) > 0 === (role === 'hole')
  // The first point stays first when the rest is turned round. Handles are looked up by index
  // after that, so they belong to the final order.
  const [first, ...rest] = points
  const curves = curvesThrough(
    (isRight ? points : [first, ...rest.reverse()]).map((point) => [...point]),
    handles,
  )
  cutInto(count, curves)
  // Comes after the cutting, which brings the handles closer to the curve and so changes the
  // extremes.
  stretch(curves, box)
  const write = (point) => point.map((v) => Number(v.toFixed(6))).join(' ')
  // Each piece leaves out its first point, where the one before it ended. The scattering of the
  // dots splits this text at "C" and at single spaces, so other path commands or commas would
  // break it.
  return `M${write(curves[0].points[0])}${curves.map(({ points: [, ...three] }) => `C${three.map(write).join(' ')}`).join('')}`
}

export const body = () =>
  parts.map((part) => ({ id: part.id, role: part.role, opacity: part.opacity, path: pathOf(part) }))
