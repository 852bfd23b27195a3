/*
 * Checks how raw conversion data turns into a preview and how that preview is sorted for display.
 * The first two tests feed plain objects to `normalizeBmhPreview`, and the second passes the
 * result on to `bmhPreviewBands`. The last starts from a parsed plugin detail without a
 * conversion, so its preview has to come from the review. The tests share only `detailOf`, which
 * builds a new detail at each call.
 */
import { expect, it } from 'vitest'
import { PluginDetail } from '#core/engine/plugins.ts'
import { read } from '#core/records/open.ts'
import { bmhCompatibility, bmhPreviewBands, normalizeBmhPreview, pluginBmhPreview } from './bmh.ts'

/**
 * `more` is spread last and replaces whole top-level fields, so a test that passes its own
 * `review` has to give the token again.
 */
const detailOf = (more: object) =>
  read(PluginDetail, { id: 'a', name: 'maps', version: '1.2', content_hash: 'h', review: { token: 't' }, ...more })!

it('reads a conversion as far as it makes sense, and takes nothing else for one', () => {
  const look = (raw: unknown) => normalizeBmhPreview(raw, 'maps', '1.2', 'h')
  // Network hosts alone don't mark a conversion, neither at the top nor nested under `conversion`.
  expect([null, 'x', { network_hosts: ['a'] }, { conversion: { network_hosts: ['a'] } }].map(look)).toEqual(
    Array(4).fill(null),
  )
  // A `plugin_name` is enough to count as a conversion. The 'true' is a string and so reads as
  // false, and the 3 falls out of the skills.
  const { install_source, content_hash, conversion } = look({
    plugin_name: 'Maps',
    requires_node: 'true',
    skills: ['a', 3],
  })!
  expect([
    install_source,
    content_hash,
    conversion.source_version,
    conversion.requires_node,
    conversion.skills,
  ]).toEqual([...['bmh:maps', 'h', '1.2', false, ['a']]])
})

it('sorts it into what works, what that needs and what stays behind', () => {
  const outcome = (row: string, outcome = 'skipped') => ({ row, kind: 'hook', outcome, reason: ' No such event ' })
  const preview = normalizeBmhPreview(
    {
      ...{ skills: ['tides'], remote_servers: ['sea'], requires_npm_install: true, requires_node: true },
      outcomes: [outcome('Before'), outcome('before'), outcome('after', 'converted')],
    },
    ...(['maps', null, ''] as const),
  )!
  // 'Before' and 'before' share one key, so the first spelling stays; the converted row is no
  // skipped one. The npm requirement stands in for the node one.
  const { ready, requirements, skipped } = bmhPreviewBands(preview)
  expect(ready.map(({ items }) => items)).toEqual([['tides'], ['sea']])
  expect(requirements).toEqual([{ kind: 'npm', items: [] }])
  expect(skipped).toEqual([{ label: 'Before · hook', reason: 'No such event' }])
})

it('tells of an installed one what its review does', () => {
  expect(pluginBmhPreview(detailOf({}))).toBeNull()
  // No conversion is given here: the two native parts alone make it count as a bmh plugin.
  const detail = detailOf({
    inventory: { native: 2 },
    compatibility: 'partial',
    review: {
      ...{ token: 't', unsupported_capabilities: ['lsp'] },
      mcp_servers: [{ name: 'here' }, { name: 'there', kind: 'remote' }],
    },
  })
  const preview = pluginBmhPreview(detail)!
  // The server without a kind lands among the local ones.
  expect(preview.conversion).toMatchObject({
    ...{ native_rows: ['2 native'], local_servers: ['here'], remote_servers: ['there'], requires_native: true },
  })
  expect(bmhPreviewBands(preview).skipped).toEqual([{ label: 'lsp · capability', reason: 'Not supported in Ridavuz' }])
  expect(bmhCompatibility(detail)).toBe('partial')
})
