/*
 * Checks where parsed diagrams end up: flowcharts for the most part, then sequences and the axis
 * of charts. Each source goes through `parseMermaid` by way of `draw`, so the parser and the
 * layout are tested together. Some tests compare exact numbers, which change with any margin, gap
 * or text size they rest on; others state rules, such as no overlaps, that have to hold wherever
 * things lie. `pointsOf` measures real SVG paths, so the tests need a DOM that can do this.
 */
import { expect, test } from 'vitest'
import { measureNode, wrapLabel } from './layout/textSize.ts'
import type { MermaidModel } from './model.ts'
import { parseMermaid } from './parse/parseMermaid.ts'

type Kind<Name> = MermaidModel & { kind: Name }

/**
 * `_kind` is there for its type alone, which narrows the result. The source has to be of that
 * kind, as the cast doesn't check it.
 */
function draw<Name extends MermaidModel['kind']>(_kind: Name, source: string): Kind<Name> {
  const result = parseMermaid(source)
  // A source that is refused fails the test with the parser's own message.
  if (!result.ok) throw new Error(result.error)
  return result.diagram as Kind<Name>
}

const graph = (source: string) => draw('flowchart', source)

// How the first case comes about: A is 84 wide and centred in the least span of 120, so it begins
// at 28 + 18 = 46, and the outer margin of 16 makes it 62. B lies one layer of 40 and one gap of
// 62 below: 44 + 40 + 62 = 146.
test.each([
  [
    'graph TD\nA-->B',
    { A: [62, 44], B: [62, 146] },
    'M 104 84 C 104 111.9, 104 118.1, 104 146',
    [104, 115],
    [264, 210],
  ],
  [
    'graph LR\nA-->B',
    { A: [44, 84], B: [204, 84] },
    'M 128 104 C 162.2 104, 169.8 104, 204 104',
    [166, 96],
    [312, 148],
  ],
  ['graph TD\nA-->A', { A: [62, 44] }, 'M 146 56 C 182 42, 182 86, 146 72', [186, 64], [264, 144]],
])('%s', (source, places, path, label, size) => {
  const { nodes, edges, width, height } = graph(source)
  expect(Object.fromEntries(nodes.map(({ id, x, y }) => [id, [x, y]]))).toEqual(places)
  expect(edges[0]).toMatchObject({ path, labelX: label[0], labelY: label[1] })
  expect([width, height]).toEqual(size)
})

test('edges that lead back keep clear of the nodes', () => {
  // Leaves and arrives at the right sides, x = 146, and swings out to the right instead of running
  // through the gap that the first edge uses.
  expect(graph('graph TD\nA-->B\nB-->A').edges[1]?.path).toBe('M 146 166 C 184 166, 184 64, 146 64')
  // From left to right, the way back runs above the nodes, whose tops are at 84, and so passes
  // over B.
  const { edges, width } = graph('graph LR\nA-->B-->C-->A')
  expect([edges[2]?.path, width]).toEqual(['M 406 84 C 406 50, 86 50, 86 84', 472])
})

test('decisions, branches and groups have their places', () => {
  const { nodes, width, height } = graph('graph TD\nA --> B{ok?}\nB --> C\nB --> D')
  expect(nodes.map(({ x, y }) => [x, y])).toEqual([
    [106, 44],
    [100, 146],
    [44, 267],
    [168, 267],
  ])
  expect([width, height]).toEqual([276, 331])
  const { subgraphs } = graph('graph TD\nsubgraph Group\nA\nend')
  // The node of 84 by 40 with the room around it: 18 + 84 + 18 = 120 wide, and 34 + 40 + 16 = 90
  // high, where the 34 includes the title.
  expect(subgraphs).toMatchObject([{ x: 60, y: 30, w: 120, h: 90 }])
})

/** The points that a path goes through, roughly. */
function pointsOf(path: string): [number, number][] {
  const line = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  line.setAttribute('d', path)
  const length = line.getTotalLength()
  // From 1/41 to 40/41 of the length, so neither end is among them: those lie at the borders of
  // the nodes.
  return Array.from({ length: 40 }, (_, at) => {
    const { x, y } = line.getPointAtLength((length * (at + 1)) / 41)
    return [x, y]
  })
}

test.each(['TD', 'LR', 'BT', 'RL'])('no edge is hidden by a node between its ends (%s)', (direction) => {
  // Together with the edges below, this has some that pass over layers, such as A to D, and some
  // that lead back over them, such as F to A.
  const back = 'D-->A\nD-->E & F & G-->H\nE-->D\nF-->A\nH-->D'
  const { nodes, edges } = graph(`graph ${direction}\nA-->B-->C-->D\nA-->C\nA-->D\nB-->D\n${back}`)
  for (const { from, to, path } of edges) {
    const others = nodes.filter(({ id }) => id !== from && id !== to)
    // Strictly inside only: a path that just touches a border isn't hidden.
    const hidden = pointsOf(path).filter(([px, py]) =>
      others.some(({ x, y, w, h }) => px > x && px < x + w && py > y && py < y + h),
    )
    expect(hidden, `${from} to ${to}`).toEqual([])
  }
})

test.each([
  'LR\nA -->|what comes from the one| B\nA -->|and what from the other| C\nA -->|shortcut| D\nB & C --> D',
  'LR\nA -->|one| B\nA -->|two| B\nA -->|three| B\nB -->|back| A\nB -->|and again| A',
  'TD\nA -->|when the user closes it| B\nA -->|when its time is over| B\nB -->|opened again| A',
  'TD\nA -->|yes, and all of the keys that it must have are there| B\nA -->|no, or it could not be read at all| C',
  'TD\nA -->|tries again after some time| A\nA -->|or at once| A\nA --> B',
])('texts on edges lie neither under a node nor on each other: %j', (source) => {
  const { nodes, edges } = graph(`graph ${source}`)
  const plates = edges
    .filter(({ label }) => label)
    .map(({ label, labelX, labelY }) => {
      // The test's own estimate of a plate: "one" is 3 * 6.8 + 12 = 32.4 wide.
      const w = label.length * 6.8 + 12
      return { x: labelX - w / 2, y: labelY - 10, w, h: 20 }
    })
  // Each plate is compared with the nodes and with the plates after it, so a pair is looked at
  // once and no plate meets itself.
  const overlaps = plates.flatMap((one, at) =>
    [...nodes, ...plates.slice(at + 1)].filter(
      (box) => one.x < box.x + box.w && box.x < one.x + one.w && one.y < box.y + box.h && box.y < one.y + one.h,
    ),
  )
  expect(overlaps).toEqual([])
})

test.each(['TD', 'LR', 'BT', 'RL'])('a box holds its own nodes and boxes, and no others (%s)', (direction) => {
  // Each name begins with that of the group around it.
  const { nodes, subgraphs } = graph(`graph ${direction}
    subgraph a
      subgraph ab
        ab1 --> ab2 & ab3 --> ab4
      end
      ab3 --> a1
    end
    subgraph c
      c1 --> c2
    end
    d --> ab1 & c1
    ab2 --> e --> ab4
    c2 --> f`)
  expect(subgraphs).toHaveLength(3)
  for (const group of subgraphs) {
    for (const { id, x, y, w, h } of [...nodes, ...subgraphs]) {
      // Leaves out the group itself and those around it: for `ab`, both `ab` and `a`.
      if (group.id.startsWith(id)) continue
      // The 20 at the top keeps the line of the title free.
      const isInside = x > group.x && y > group.y + 20 && x + w < group.x + group.w && y + h < group.y + group.h
      const isOutside = x >= group.x + group.w || y >= group.y + group.h || x + w <= group.x || y + h <= group.y
      // Both answers are compared, because a box that is only partly inside gives false twice and
      // has to fail in either case.
      expect([isInside, isOutside], `${id} in ${group.id}`).toEqual(
        id.startsWith(group.id) ? [true, false] : [false, true],
      )
    }
  }
})

test('an edge to a group ends at its box, and no box of that name stands beside it', () => {
  const { nodes, subgraphs, edges } = graph('graph LR\nsubgraph größe [Size]\nA-->B\nend\nX-->größe')
  // The group's name is used as the end of an edge, which must not create a node.
  expect(nodes.map(({ id }) => id)).toEqual(['A', 'B', 'X'])
  // The last point measured is 1/41 of the way short of the end, hence the tolerance of 5 below.
  const [end] = pointsOf(edges[1]!.path).slice(-1)
  expect(Math.abs(end![0] - subgraphs[0]!.x)).toBeLessThan(5)
})

test('full-width letters take the room of two', () => {
  // Nine full-width letters against eighteen narrow ones.
  expect(measureNode('开始处理请求的数据', 'rect').w).toBe(measureNode('x'.repeat(18), 'rect').w)
  expect(wrapLabel('a<br>b<BR/> c')).toEqual(['a', 'b', 'c'])
  // A blank label still has one line, though an empty one.
  expect(wrapLabel('  ')).toEqual([''])
  // A long word without a blank isn't broken.
  expect(wrapLabel('x'.repeat(30))).toHaveLength(1)
})

test('lifelines stand evenly, and farther apart for a long message', () => {
  const lone = draw('sequence', 'sequenceDiagram\nparticipant A')
  expect([lone.width, lone.height]).toEqual([232, 160])
  const places = (source: string) => draw('sequence', `sequenceDiagram\n${source}`).participants.map(({ x }) => x)
  expect(places('A->>B: hi\nB->>C: hi')).toEqual([112, 256, 400])
  // Sixty letters push B away from A, while B and C keep the usual 144.
  const [a, b, c] = places(`A->>B: ${'long '.repeat(12)}\nB->>C: hi`) as [number, number, number]
  expect([b - a > 350, c - b]).toEqual([true, 144])
})

test('all that a sequence says is inside its drawing, and each heading has a line of its own', () => {
  const { groups, events, width } = draw(
    'sequence',
    'sequenceDiagram\nA->>A: a thought that takes a while to finish\nalt yes\nloop often\nA->>B: 1\nend\nelse no\nB->>A: 2\nend',
  )
  expect(width).toBeGreaterThan(112 + 42 + 250)
  // The loop comes first in the list, although the `alt` around it begins earlier.
  const [inner, outer] = groups
  const [, first, second] = events
  // In the order in which the source says them: `alt`, `loop`, message 1, `else`, message 2. The
  // thought before them is skipped.
  const lines = [outer!.y, inner!.y, first!.y, outer!.sections[0]!.y, second!.y]
  expect(lines).toEqual(lines.toSorted((one, other) => one - other))
  expect(inner!.y - outer!.y).toBeGreaterThanOrEqual(18)
})

// The top is 12% above the highest value, so 20 gives 22.4 in steps of 5.6. If the highest is also
// the bottom, the axis is 10 long; if all are negative, it ends at 0. Steps of 0.00112 need four
// decimals to be told apart.
test.each([
  ['[0]', [0, 2.5, 5, 7.5, 10]],
  ['[10, 20]', [0, 5.6, 11.2, 16.8, 22.4]],
  ['[-5]', [-5, -2.5, 0, 2.5, 5]],
  ['[-5, -1]', [-5, -3.75, -2.5, -1.25, 0]],
  ['[0.001, 0.004]', [0, 0.0011, 0.0022, 0.0034, 0.0045]],
])('the axis of %s', (values, ticks) => {
  expect(draw('xychart', `xychart\nbar ${values}`).yTicks).toEqual(ticks)
})
