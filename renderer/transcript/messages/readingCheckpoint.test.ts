/*
 * Feeds growing text to a `ReadingCheckpoint` on a made-up clock and looks at where it folds, then
 * tries the paragraph finder and the memory of entrances by themselves.
 */
import { expect, test } from 'vitest'
import { rememberOnce } from './once.ts'
import { findReadingCheckpoint, ReadingCheckpoint } from './readingCheckpoint.ts'

const view = { columns: 72, lines: 24 }
const paragraphs = (count: number) => Array.from({ length: count }, (_, at) => `Step ${at + 1}. And more.\n\n`)

function stream(pieces: string[], everyMs: number, active = true) {
  const checkpoint = new ReadingCheckpoint()
  let text = ''
  let point = checkpoint.observe(text, 0, view, active)
  for (const [at, piece] of pieces.entries()) {
    text += piece
    point = checkpoint.observe(text, at * everyMs, view, active)
  }
  return { checkpoint, point, rest: text.slice(point?.end) }
}

test('a thought that comes faster than anybody reads folds at a paragraph, until it is another thought', () => {
  // Twelve paragraphs with their blank lines make 25 rows, enough for a view of 24, but the
  // twelfth counts as whole only once the thirteenth has begun, at 600 ms.
  const { checkpoint, point, rest } = stream(paragraphs(15), 50)
  expect(point?.excerpt).toBe('Step 12.')
  expect(rest).toMatch(/^Step 13/)
  expect(checkpoint.observe('Something else', 800, view, true)).toBeNull()
})

// Each case misses another condition: too few rows within 1500 ms, nothing counted as unread, no
// blank line, or a fence that never closes.
test.each([
  ['slowly', paragraphs(15), 700, true],
  ['unwatched', paragraphs(15), 50, false],
  ['in one paragraph', Array(40).fill('A line.\n'), 10, true],
  ['as code', ['Look.\n\n```\n', ...paragraphs(20)], 10, true],
])('one that comes %s stays whole', (_how, pieces, everyMs, active) =>
  expect(stream(pieces, everyMs, active).point).toBeNull(),
)

test.each([
  ['## A **bold** [plan](https://example.com)\nmore', 'A bold plan'],
  ['Version 1.5 is out! Yes.', 'Version 1.5 is out!'],
  ['まず読む。次に書く。', 'まず読む。'],
  ['🐚'.repeat(130), `${'🐚'.repeat(117)}…`],
  ['Before\n````\n```\n\nInside\n````', 'Before'],
])('%j stands as %j', (paragraph, excerpt) =>
  expect(findReadingCheckpoint(`${paragraph}\n\nNext`, 0)).toEqual({ end: paragraph.length + 2, excerpt }),
)

test('the memory of entrances forgets the oldest', () => {
  const memory = new Set<string>()
  // 257 keys go in, so `0` is pushed out. It must be asked for last, since adding it again pushes
  // out `1`.
  for (let key = 0; key <= 256; key++) rememberOnce(memory, `${key}`)
  expect([memory.size, rememberOnce(memory, '1'), rememberOnce(memory, '0')]).toEqual([256, false, true])
})
