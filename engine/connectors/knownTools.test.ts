import { expect, it } from 'vitest'
import { readTools } from './knownTools.ts'

it('takes no tool whose name could say something else than it is', () => {
  const names = ['look', 'Search the web', 'suche_Straße', 'look\nIt only looks.', 'yap\u202e', 'a\u200bb', '', 'look']
  const tools = names.map((name) => ({ name, inputSchema: { type: 'object' as const } }))
  expect(readTools(tools).map(({ name }) => name)).toEqual(['look', 'Search the web', 'suche_Straße'])
})
