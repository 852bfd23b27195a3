/*
 * Runs conversations through one engine that the whole file shares and checks which title each
 * has, and which a fork of it has. A title is found in the background after a reply, so the checks
 * wait for its event, poll for it, or first run further turns.
 */
import { expect, it } from 'vitest'
import type { ThreadSummary } from '#engine/records.ts'
import { engineForFile } from '#engine/testing/engineForFile.ts'

const engine = await engineForFile()

const titleOf = async (thread: string) => (await engine.snapshot(thread)).thread.title

async function copyOf(thread: string) {
  const { body } = await engine.ask<{ thread: ThreadSummary }>('POST', `/v1/threads/${thread}/fork`, {})
  return body.thread.id
}

/** The last words come after any name that the first ones would have led to. */
async function talk(thread: string, name: string) {
  await engine.run(thread, `name ${name}`)
  await engine.run(thread, 'say more')
}

it('names a conversation after its first reply, and a copy after its own', async () => {
  const thread = await engine.createThread()
  await engine.run(thread, 'name Harbour')
  // The name is sought once the turn has ended, so the end of the run doesn't yet mean that this
  // event is there.
  const told = await engine.eventsUntil(thread, ({ event }) => event === 'conversation_title', 0)
  expect(told.at(-1)).toMatchObject({ payload: { title: 'Harbour' } })
  await talk(thread, 'Another')
  expect(await titleOf(thread)).toBe('Harbour')

  const copy = await copyOf(thread)
  expect(await titleOf(copy)).toBe('Harbour')
  await engine.run(copy, 'name Pier')
  // The title a copy brings along doesn't count as its own, so it reads Harbour until the new one
  // is found.
  await expect.poll(() => titleOf(copy)).toBe('Pier, not Harbour')
})

it('leaves the name that somebody has given, also in copies', async () => {
  const thread = await engine.createThread({ title: 'Plans' })
  await talk(thread, 'Harbour')
  const copy = await copyOf(thread)
  await talk(copy, 'Pier')
  expect([await titleOf(thread), await titleOf(copy)]).toEqual(['Plans', 'Plans'])

  const renamed = await engine.createThread()
  await engine.run(renamed, 'name Harbour')
  // Renamed any sooner, it would never have had a found name to replace.
  await expect.poll(() => titleOf(renamed)).toBe('Harbour')
  await engine.ask('PATCH', `/v1/threads/${renamed}`, { title: 'Mine' })
  const other = await copyOf(renamed)
  await talk(other, 'Pier')
  expect(await titleOf(other)).toBe('Mine')
})
