/*
 * Follows one picture through a running engine: a tool returns it, it is read in part, its
 * conversation is forked and then deleted. The steps build on each other, as the copy must exist
 * before the original goes.
 */
import { expect, it } from 'vitest'
import type { ItemRecord } from '#engine/records.ts'
import { engineForFile } from '#engine/testing/engineForFile.ts'

const engine = await engineForFile()
/**
 * Eight bytes of signature and 100 of filling make 108. In latin1 `\x89` stays a single byte,
 * where UTF-8 would make two of it.
 */
const picture = Buffer.from(`\x89PNG\r\n\x1a\n${'x'.repeat(100)}`, 'latin1')

const find = async (thread: string): Promise<ItemRecord | undefined> =>
  (await engine.snapshot(thread)).items.find(({ kind }) => kind === 'tool_call')

const read = (thread: string, item: ItemRecord, query = '') =>
  engine.ask<object>('GET', `/v1/threads/${thread}/turns/${item.turn_id}/artifacts/${item.artifacts?.[0]?.id}${query}`)

it('pictures that a tool returns are kept, go with their conversation and stay with its copy', async () => {
  const thread = await engine.createThread()
  // The SVG goes along to show that it isn't kept: the item is expected to have one artifact only.
  await engine.run(thread, `picture ${[picture, Buffer.from('<svg/>')].map((one) => one.toString('base64')).join(' ')}`)
  const item = (await find(thread))!
  const revision = item.artifacts?.[0]?.revision
  expect(item.artifacts).toEqual([
    {
      ...{ id: `art_image_${revision}`, path: `artifacts/art_image_${revision}.image`, revision },
      ...{ item_id: item.id, kind: 'media', source: 'tool_media', content_type: 'image/png', size: picture.length },
    },
  ])

  // Skips the signature and takes ten bytes, up to 18 of 108, so more is left to read.
  const part = await read(thread, item, `?revision=${revision}&offset=8&limit=10`)
  const content = picture.subarray(8, 18).toString('base64')
  expect(part.body).toMatchObject({ ...{ content, revision }, size: 108, offset: 8, bytes: 10, truncated: true })
  expect((await read(thread, item, `?revision=${'0'.repeat(64)}`)).status).toBe(404)

  const copy = (await engine.ask<{ thread: { id: string } }>('POST', `/v1/threads/${thread}/fork`, {})).body.thread.id
  expect((await engine.ask('DELETE', `/v1/threads/${thread}`)).status).toBeLessThan(300)
  expect((await read(thread, item)).status).toBe(404)
  const copied = (await find(copy))!
  // The copied picture has to name the item of the copy, not the one it came from.
  expect(copied.artifacts).toMatchObject([{ item_id: copied.id }])
  expect((await read(copy, copied)).body).toMatchObject({ content: picture.toString('base64'), truncated: false })
})
