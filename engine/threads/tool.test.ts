import { expect, it } from 'vitest'
import type { ItemRecord } from '#engine/records.ts'
import { engineForFile } from '#engine/testing/engineForFile.ts'

const engine = await engineForFile()

it('shows what a command writes while it runs, in the row that it began with', async () => {
  const thread = await engine.createThread()
  const events = await engine.run(thread, 'show one two')
  const items = events.flatMap(({ payload }) => (payload.item ? [payload.item as ItemRecord] : []))
  const rows = items.filter(({ kind }) => kind === 'command_execution')
  expect(rows.map(({ status, detail }) => [status, detail])).toEqual([
    ['in_progress', undefined],
    ['in_progress', 'one'],
    ['in_progress', 'two'],
    ['completed', 'one two'],
  ])
  expect(new Set(rows.map(({ id, started_at }) => `${id} ${started_at}`)).size).toBe(1)
})

it('does unasked what the person always allows, but changes nothing while it makes a plan', async () => {
  const use = async (mode: string) => {
    const events = await engine.run(await engine.createThread({ mode }), 'use pay')
    return events.flatMap(({ event }) => (/^(approval|item\.failed)/.test(event) ? [event] : []))
  }
  expect([await use('agent'), await use('plan')]).toEqual([[], ['item.failed']])
})
