import { expect, it } from 'vitest'
import { nameTools } from './names.ts'

const namesOf = (...tools: [server: string, name: string][]) => [
  ...nameTools(tools.map(([server, name]) => ({ server, name }))).values(),
]

it('gives each tool a name of its own, which tells the server', () => {
  expect(namesOf(['a_b', 'c'], ['a', 'b_c'], ['docs.de', 'read.all'])).toEqual([
    'mcp_a-b_c',
    'mcp_a_b_c',
    'mcp_docs-de_read_all',
  ])
  // A tool of ours has that name.
  expect(namesOf(['read', 'resource'])).toEqual([expect.stringMatching(/^mcp_read-[0-9a-f]{8}_resource$/)])
})

it('tells two apart that would be equal, whatever else there is', () => {
  const both = namesOf(['a_b', 'c'], ['a-b', 'c'])
  expect(new Set(both).size).toBe(2)
  expect(namesOf(['x', 'y'], ['a-b', 'c'], ['a_b', 'c']).slice(1).reverse()).toEqual(both)
  for (const name of both) expect(name).toMatch(/^mcp_a-b-[0-9a-f]{8}_c$/)
})

it('keeps to the length that models’ interfaces take', () => {
  const long = 'x'.repeat(80)
  const all = namesOf([long, `${long}1`], [long, `${long}2`], [`${long}s`, 'short'])
  expect(new Set(all).size).toBe(3)
  for (const name of all) expect(name).toMatch(/^mcp_[^_]+_[\w-]+$/)
  for (const name of all) expect(name.length).toBeLessThanOrEqual(64)
})
