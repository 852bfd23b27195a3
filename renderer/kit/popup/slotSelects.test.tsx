/*
 * Checks that a change in the store renders only the parts it concerns, and that diffEntries
 * reports the right entries. The first test builds a small list primitive whose items declare
 * their dependencies with slotSelects, then patches its store from outside and records which rows
 * React renders. Its steps build on each other, because each patch is compared with the state the
 * last one left. The second test calls diffEntries directly with pairs of values.
 */
import { Profiler } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, it } from 'vitest'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import { diffEntries, slotSelects } from './slotSelects.ts'

interface ListState {
  highlighted: string | null
  values: readonly string[]
  counts: Readonly<Record<string, number>>
  query: string
  title: string
}

/**
 * Assigned when the api of the primitive is set up, so it works only once List.Root has rendered.
 */
let set: (patch: Partial<ListState>) => void

const list = definePrimitive({
  name: 'list',
  options: {},
  state: (): ListState => ({ highlighted: null, values: [], counts: {}, query: '', title: '' }),
  api({ store }) {
    set = (patch) => store.set(patch)
    return {}
  },
  slots: (slot) => ({
    item: slot({
      props: { value: 'string' },
      selects: slotSelects({
        highlighted: ({ key }) => [key],
        values: ({ key }) => [key],
        // Concerns everybody when it is emptied.
        counts: {
          values: ({ key }) => [key],
          // diffEntries reports the changed keys but returns nothing, so the check for an empty
          // record gives the answer. From {} to { b: 1 } only b is concerned; from { b: 1 } to {}
          // everybody is.
          moved: (...given) => diffEntries(...given) ?? !Object.keys(given[1]).length,
        },
        query: [],
      }),
      // Reads title, which selects doesn't name, so a new title concerns every row. The query is
      // not read, which is why its empty list does no harm.
      attrs: ({ highlighted, values, counts, title }, { key }) => ({
        title: [highlighted === key, values.includes(key), counts[key], Object.keys(counts).length > 0, title].join(),
      }),
    }),
  }),
})

const List = createParts(list, { item: 'i' })

it('a part of a list looks again only for what concerns it', () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  let rendered = ''
  flushSync(() =>
    root.render(
      <List.Root>
        {['a', 'b', 'c'].map((value) => (
          <Profiler key={value} id={value} onRender={() => void (rendered += value)}>
            <List.Item value={value} />
          </Profiler>
        ))}
      </List.Root>,
    ),
  )
  // flushSync finishes the rendering before it returns, so the string holds the rows of this patch
  // alone, in list order.
  const after = (patch: Partial<ListState>) => {
    rendered = ''
    flushSync(() => set(patch))
    return rendered
  }
  expect(after({ highlighted: 'a' })).toBe('a')
  expect(after({ highlighted: 'b' })).toBe('ab')
  expect(after({ highlighted: null })).toBe('b')
  expect(after({ values: ['c'] })).toBe('c')
  // The 'c' at the end of both lists is skipped as common, which leaves only 'a' to report.
  expect(after({ values: ['a', 'c'] })).toBe('a')
  expect(after({ query: 'x' })).toBe('')
  expect(after({ title: 'x' })).toBe('abc')
  expect(after({ counts: { b: 1 } })).toBe('b')
  expect(after({ title: 'y' })).toBe('abc')
  expect(after({ counts: {} })).toBe('abc')
  root.unmount()
})

// Entries of the old value come before those of the new. In the records, c is reported though its
// value is undefined, because the key itself is new.
it.each([
  ['two values', 'a', 'b', ['a', 'b']],
  ['nothing before', null, 'b', [null, 'b']],
  ['the middle of two lists', ['a', 'b', 'c'], ['a', 'x', 'y', 'c'], ['b', 'x', 'y']],
  ['a list that begins', undefined, ['a'], ['a']],
  ['records', { a: 1, b: 2 }, { b: 3, c: undefined }, ['a', 'b', 'c']],
  ['a record that ends', { a: 1 }, null, ['a']],
])('finds what differs between %s', (_, before, after, expected) => {
  const found: unknown[] = []
  diffEntries(before, after, (entry) => found.push(entry))
  expect(found).toEqual(expected)
})
