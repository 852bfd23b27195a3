/*
 * Checks `parseMermaid` from outside, by the diagram or the error it gives back. Small sources
 * come first, each with the links, names or numbers expected of it, followed by the shared samples
 * that must be drawn or refused. The last two tests foretell no result: they feed in damaged
 * samples and very long runs of signs, and ask only that no error begins with "Failed" and, for
 * the damaged ones, that no coordinate is broken.
 */
import { describe, expect, test } from 'vitest'
import { randomFrom } from '#renderer/foundation/thread/testing/randomEngine.ts'
import { parseMermaid } from './parse/parseMermaid.ts'
import { drawn, refused } from './testing/samples.ts'

/**
 * Gives the error itself for a refused source, so that a failed comparison shows the reason.
 */
function read(source: string) {
  const result = parseMermaid(source)
  if (!result.ok) return result.error
  return result.diagram
}

/** Who leads to whom, with which arrow. */
function links(source: string): string[] | string {
  // A refused source and a diagram without edges both become "none", so neither can pass for a
  // list of links.
  const model = read(source)
  if (typeof model === 'string' || !('edges' in model)) return 'none'
  // `circle` and `agg` share a sign, so these strings can't tell one from the other.
  const signs = { none: '', arrow: '>', circle: 'o', cross: 'x', inherit: '|>', comp: '*', agg: 'o' }
  const lines = { solid: '--', dotted: '-.-', thick: '==' }
  return model.edges.map(({ from, to, label, style, markerStart, markerEnd }) => {
    // Only a plain arrow is turned around at the start. Other signs stay as they are, which is why
    // "A <|-- B" is expected as "A |>-- B".
    const start = markerStart === 'arrow' ? '<' : signs[markerStart]
    return `${from} ${start}${lines[style]}${signs[markerEnd]} ${to}${label && `: ${label}`}`
  })
}

describe('arrows of a flowchart', () => {
  // Each row holds a line and then its links, in the order they are read. "A & B --> C & D" gives
  // two times two, with all links of A before those of B.
  test.each<[string, ...string[]]>([
    ['A-->B', 'A --> B'],
    ['my-node.a-->my-node.b', 'my-node.a --> my-node.b'],
    ['A --> B; B --> C', 'A --> B', 'B --> C'],
    ['A & B --> C & D', 'A --> C', 'A --> D', 'B --> C', 'B --> D'],
    ['A:::hot-->B:::cold-one-->C', 'A --> B', 'B --> C'],
    ['A[[x]] <--> B{{y}}', 'A <--> B'],
    ['A --o B --x C o--o D', 'A --o B', 'B --x C', 'C o--o D'],
    ['A --- B === C -.- D', 'A -- B', 'B == C', 'C -.- D'],
    ['A ----> B ==> C -..-> D', 'A --> B', 'B ==> C', 'C -.-> D'],
    ['A -- no-go --> B', 'A --> B: no-go'],
    ['A--yes-->B==now==>C-.v1.2.->D', 'A --> B: yes', 'B ==> C: now', 'C -.-> D: v1.2'],
    ['A -->|"a | b"| B -->|c| D', 'A --> B: a | b', 'B --> D: c'],
    ['A["x; --> y"] --> B', 'A --> B'],
    ['Style --> Class --> End', 'Style --> Class', 'Class --> End'],
  ])('%s', (line, ...expected) => {
    expect(links(`graph TD\n${line}`)).toEqual(expected)
  })
})

test('a label changes what was read before, a plain name nothing', () => {
  // A is named again without a label and keeps "One"; B is first a plain name and gets its label
  // and shape later. The list has to match in length too, so naming a node twice must not add
  // another.
  const model = read('graph TD\nA[One] --> B\nA --> C\nB(Two "x")\nC["a \\"b\\" #1"]')
  expect(model).toMatchObject({
    nodes: [
      { id: 'A', label: 'One', shape: 'rect' },
      { id: 'B', label: 'Two "x"', shape: 'round' },
      { id: 'C', label: 'a "b" #1' },
    ],
  })
})

// Lower case is accepted, TB counts as TD, and a direction that is absent or unknown falls back to
// TD.
test.each([
  ['graph lr\nA', 'LR'],
  ['flowchart\nA', 'TD'],
  ['flowchart TB\nA', 'TD'],
  ['flowchart XY\nA', 'TD'],
  ['graph BT; A', 'BT'],
])('%j runs %s', (source, direction) => {
  expect(read(source)).toMatchObject({ direction, nodes: [{ id: 'A' }] })
})

test('messages: who, to whom, how, and which number', () => {
  const lines = [
    'web-app->>db: a',
    'db-->>web-app: b: c',
    'autonumber',
    'my-xbox-xdb: d',
    'A<<->>+B: e',
    'parser->loop:',
  ]
  const refusedName = read(`sequenceDiagram\n${lines.join('\n')}`)
  expect(refusedName).toContain('Unreadable')
  // With this one name replaced, the line reads "web-app-xdb": the arrow is "-x", between web-app
  // and db. Numbers count the messages before `autonumber` as well, so this third one gets 3.
  const model = read(`sequenceDiagram\n${lines.join('\n').replace('my-xbox-x', 'web-app-x')}`)
  expect(model).toMatchObject({
    events: [
      { from: 'web-app', to: 'db', label: 'a', dashed: false, arrow: 'filled' },
      { from: 'db', to: 'web-app', label: 'b: c', dashed: true },
      { from: 'web-app', to: 'db', arrow: 'cross', index: 3 },
      { from: 'A', to: 'B', both: true, index: 4 },
      { from: 'parser', to: 'loop', label: '', arrow: 'open', index: 5 },
    ],
  })
})

test('states, classes and entities', () => {
  // "[*]" is a start or an end depending on its side of the arrow, and inside a state it carries
  // that state's name, so that it stays apart from the outer one.
  expect(links('stateDiagram-v2\n[*]-->A\nstate A {\n[*]-->b-c\n}\nA --> [*] : done')).toEqual([
    '__start__ --> A',
    '__start__A --> b-c',
    'A --> __end__: done',
  ])
  const relations = 'A <|-- B\nB *-- C\nC --o D\nD ..> E : uses\nE <--> F\nOrder--Foo'
  expect(links(`classDiagram\n${relations}`)).toEqual([
    'A |>-- B',
    'B *-- C',
    'C --o D',
    'D -.-> E: uses',
    'E <--> F',
    'Order -- Foo',
  ])
  expect(read('classDiagram\nCustomer : +name\nCustomer : +pay(amount)')).toMatchObject({
    classes: [{ fields: ['+name'], methods: ['+pay(amount)'] }],
  })
  // Keys come out in upper case, and the quoted remark is kept behind the attribute's name.
  expect(read('erDiagram\nA ||--o{ B : has\nA {\nint id pk\nint b PK, FK "why"\n}')).toMatchObject({
    edges: [{ leftCard: '1', rightCard: '0..*' }],
    entities: [{ attributes: [{ key: 'PK' }, { name: 'b "why"', key: 'PK,FK' }] }, {}],
  })
})

test('a chart without names counts its points, from where its axis begins', () => {
  const categories = (lines: string) => read(`xychart\n${lines}\nline [1, 2, 3]`)
  expect(categories('x-axis "Year" 2020 --> 2022')).toMatchObject({
    xLabel: 'Year',
    categories: ['2020', '2021', '2022'],
  })
  // Two names for three points: the third is called by its position.
  expect(categories('x-axis Months [Jan, "Feb, too"]')).toMatchObject({ categories: ['Jan', 'Feb, too', '3'] })
})

test.each(Object.entries(drawn))('%s is drawn', (_name, source) => {
  expect(parseMermaid(source)).toMatchObject({ ok: true })
})

test.each(Object.entries(refused))('%s shows its source', (_name, source) => {
  const result = parseMermaid(source)
  // An accepted source becomes "drawn", which the pattern rules out along with errors that begin
  // with "Failed".
  expect(result.ok ? 'drawn' : result.error).toMatch(/^(?!drawn|Failed)/)
})

/** Coordinates that no drawing could have. */
const broken = /NaN|Infinity|undefined|null,"y"/

test('whatever comes, it is read soon, and drawn with numbers only', () => {
  const random = randomFrom(18)
  const pick = <Thing>(things: readonly Thing[]): Thing => things[Math.floor(random() * things.length)]!
  const sources = Object.values({ ...drawn, ...refused }).filter((source) => source.length < 3000)
  // Cut into whole words, gaps and runs of signs, so that an arrow is put in as one piece.
  const pieces = sources.flatMap((source) => source.match(/\w+|\s+|[^\w\s]+/g) ?? [])
  for (let round = 0; round < 1500; round++) {
    const lines = pick(sources).split('\n')
    // The bound is drawn anew before each step: one change is certain, and five are the most.
    for (let change = 0; change < 1 + random() * 4; change++) {
      // Never the first line, which names the kind of diagram. It can be one past the last, and
      // then a line is added.
      const at = 1 + Math.floor(random() * lines.length)
      const line = lines[at] ?? ''
      const place = Math.floor(random() * line.length)
      lines[at] = pick([
        () => line.slice(0, place) + pick(pieces) + line.slice(place),
        () => line.slice(0, place),
        () => pick(pick(sources).split('\n')),
        () => pick(lines),
      ])()
    }
    const source = lines.join('\n')
    const result = parseMermaid(source)
    // JSON writes a number that is NaN or infinite as null, so a broken x shows as null before
    // "y"; the words themselves can turn up inside paths. The source goes along as the message, to
    // be seen when a round fails.
    if (result.ok) expect(JSON.stringify(result.diagram), source).not.toMatch(broken)
    else expect(result.error, source).not.toMatch(/^Failed/)
  }
})

test('long runs of one sign keep nobody waiting', () => {
  const heads = ['graph TD', 'sequenceDiagram', 'stateDiagram', 'classDiagram', 'erDiagram\nA {', 'xychart']
  const starts = ['', 'A -- ', 'A -. ', 'note over ', 'x-axis ', 'A "']
  const runs = [
    '-',
    '=',
    '.',
    ' ',
    '"',
    "'",
    '\\"',
    '(',
    '[',
    'A&',
    'a ',
    '|',
    ':',
    '-. ',
    'A-->',
    '"a" ',
    'x-',
    '0',
    'a.',
  ]
  for (const head of heads) {
    for (const start of starts) {
      // Each run is repeated to about 32,000 characters, whatever its length: "A-->" comes 8,000
      // times.
      for (const run of runs) {
        // A pattern that tries every way to share the signs out would never come back.
        const result = parseMermaid(`${head}\n${start}${run.repeat(32_000 / run.length)}`)
        expect(result.ok ? 'drawn' : result.error).not.toMatch(/^Failed/)
      }
    }
  }
})
