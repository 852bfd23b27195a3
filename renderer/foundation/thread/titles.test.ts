/*
 * Checks how titles are made, chosen and shown, and how refused calls are told from failed ones.
 * Plain texts go straight into the functions; where a whole conversation matters, a story feeds
 * events through the reducer and the resulting state is examined. Some checks use `toBe` on
 * objects on purpose: they hold that nothing is built anew when nothing has changed.
 */
import { describe, expect, test } from 'vitest'
import { EngineItem } from '#core/engine/conversation.ts'
import { createStory, itemOf } from './testing/story.ts'
import {
  isBlockedCommand,
  isPlaceholderTitle,
  isToolRefused,
  threadDisplayTitle,
  threadTitle,
  viewableThreadState,
} from './titles.ts'

/**
 * Five letters and a space each, less the last space: ten words are 59 characters, just within the
 * 60 of a title.
 */
const words = (count: number) => 'otter '.repeat(count).trim()

describe('A title is the first line that says something', () => {
  // The cut falls after 60 characters, then goes back to the last space if more than 30 remain.
  // Nine otters and ", otter" make 60, so the title ends after the ninth, without its comma. "Go"
  // alone would be too short, so the long word is cut in the middle. An emoji counts as one
  // character, though it takes two units of the string.
  test.each<[text: string | null, title: string | null]>([
    [null, null],
    ['\n  \n```\n````', null],
    ['## Feed the   otters\nnow', 'Feed the otters'],
    ['> - 1. **Now**', '**Now**'],
    ['```ts\nconst otter = 1', 'const otter = 1'],
    ['#7 is broken', '#7 is broken'],
    ['<turn_meta a="b">x\ny</turn_meta>\nHello', 'Hello'],
    [words(10), words(10)],
    [`${words(9)}, otters and seals`, `${words(9)}…`],
    [`Go ${'x'.repeat(70)}`, `Go ${'x'.repeat(57)}…`],
    ['🦦'.repeat(61), `${'🦦'.repeat(60)}…`],
  ])('%j: %s', (text, title) => expect(threadTitle(text)).toBe(title))
})

// Spaces and case don't matter, but the whole text must match: with a 2 behind it, it is a name.
test.each([
  [' New \n THREAD ', true],
  ['', true],
  [undefined, true],
  ['New thread 2', false],
])('%j is no title yet: %s', (text, placeholder) => expect(isPlaceholderTitle(text)).toBe(placeholder))

test('A conversation is called by the best that is known of it', () => {
  const story = createStory()
  const nameOf = (listing = {}) => threadDisplayTitle(story.state, listing)
  expect(nameOf()).toBe('New session')
  // A placeholder counts as no title, so the preview is next, and only its first line without the
  // mark.
  expect(nameOf({ title: 'New thread', preview: '# Otters\nmore' })).toBe('Otters')
  const say = (id: string, detail: string) => story.item(id, { kind: 'user_message', status: 'completed', detail })
  // A context message is passed over, which leaves the name to m2 below.
  say('m1', '{"type":"current_file","path":"a.ts"}')
  say('m2', 'Feed them')
  expect(nameOf({ preview: 'Otters' })).toBe('Feed them')
  expect(nameOf({ title: ' The  feeding ' })).toBe('The feeding')
  story.tell('conversation_title', { title: 'Dinner' })
  expect(nameOf({ title: 'The feeding' })).toBe('Dinner')
})

test('People see what people wrote, and agents by a title', () => {
  const story = createStory()
  story.item('m1', { kind: 'user_message', status: 'completed', detail: 'Hello' })
  // With nothing to hide or to name, the very same state comes back.
  expect(viewableThreadState(story.state)).toBe(story.state)
  story.item('m2', { kind: 'user_message', status: 'completed', detail: ' {"type":"current_file"}' })
  for (const name of ['release-notes_2', 'Ann']) story.tell('agent.spawned', { agent_id: name, agent_name: name })
  const seen = viewableThreadState(story.state)
  expect(seen.entries.all.map(({ id }) => id)).toEqual(['m1', 'dispatch:release-notes_2', 'dispatch:Ann'])
  // The name "Ann" has a capital, so it isn't taken for one made for programs and gets no title.
  expect([...seen.agents.values()].map(({ title }) => title)).toEqual(['Release notes 2', null])

  // One more word makes no agent anew.
  story.tell('item.delta', { delta: 'x' }, { item_id: 'r1' })
  // The baseline is taken after the first delta, because that one adds the entry r1 and with it
  // changes the outline.
  const writing = viewableThreadState(story.state)
  expect(writing.agents).toBe(seen.agents)

  // Nor does anybody have to go through all entries again.
  story.tell('item.delta', { delta: 'y' }, { item_id: 'r1' })
  const { entries } = viewableThreadState(story.state)
  expect(entries.outline).toBe(writing.entries.outline)
  // The outline is the old one, yet the list has the new word.
  expect(entries.get('r1')).toMatchObject({ text: 'xy' })
})

describe('A call was refused before it ran', () => {
  const failed = (summary: string, metadata = {}) =>
    EngineItem.parse({ ...itemOf('i1'), status: 'failed', summary, metadata })
  // An exit code shows that the command ran, so even "BLOCKED:" is no refusal then. `executed:
  // false` settles it the other way, whatever the status.
  test.each<[item: EngineItem, refused: boolean]>([
    [failed('run failed: BLOCKED: no'), true],
    [failed('BLOCKED: no', { exit_code: 1 }), false],
    [failed("Error: Tool 'x' was denied: no"), true],
    [failed("Tool 'x' is not availableish"), false],
    [failed('path escapes workspace: /etc'), true],
    [failed('This tool is not available in Plan mode.'), true],
    [failed('Out of luck', { execpolicy: { decision: 'deny' } }), true],
    [failed('Out of luck'), false],
    [{ ...failed('BLOCKED: no'), status: 'completed' }, false],
    [{ ...failed('', { executed: false }), status: 'completed' }, true],
  ])('%j', (item, refused) => expect(isToolRefused(item)).toBe(refused))

  test('by a rule of safety', () => {
    // Both calls were refused, but only a line that begins with "BLOCKED:" counts as a rule of
    // safety.
    expect([failed('run failed: BLOCKED: no'), failed('Failed to locate tool: x')].map(isBlockedCommand)).toEqual([
      true,
      false,
    ])
  })
})
