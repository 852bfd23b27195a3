import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { openStore } from './store.ts'

it('tells that another Engine has deleted a conversation in which nothing had happened yet', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-changes-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const clock = createTestClock()
  const [own, other] = [await openStore({ folder, clock }), await openStore({ folder, clock })]
  const woken = vi.fn()
  const after = async (change: string) => {
    woken.mockClear()
    await other.write((sql) => sql.run(change))
    await clock.advance(20_000)
    return woken.mock.calls.length
  }
  await after("insert into threads (id, json, updated_at) values ('a', '{}', '')")
  own.changes.follow('a', woken)
  await after("insert into threads (id, json, updated_at) values ('b', '{}', '')")
  expect(await after("delete from threads where id = 'b'")).toBe(0)
  expect(await after("delete from threads where id = 'a'")).toBe(1)
  for (const store of [own, other]) store.stop()
})
