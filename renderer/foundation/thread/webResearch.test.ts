/*
 * Feeds made-up engine items through extractWebResearch and checks what comes out, then does the
 * same for two results joined by mergeWebResearch. Items pass through the EngineItem schema first,
 * so the extraction sees them in parsed form. The cases cover metadata, plain and JSON answers,
 * input that must bring nothing, and the precedence between an older and a newer copy.
 */
import { expect, test } from 'vitest'
import { EngineItem } from '#core/engine/conversation.ts'
import { itemOf } from './testing/story.ts'
import { extractWebResearch, mergeWebResearch } from './webResearch.ts'

/**
 * The fields come after the status, so a test can replace 'completed' with its own.
 */
const find = (fields: object) => extractWebResearch(EngineItem.parse(itemOf('i1', { status: 'completed', ...fields })))
const location = (url: string, more = {}) => ({ type: 'web_search_result_location', url, ...more })

test('What a model searched, read and cited is gathered from wherever it stands', () => {
  const found = find({
    kind: 'agent_message',
    detail: 'Words',
    metadata: {
      tool_name: 'web_search',
      tool_input: { query: 'Cats', queries: ['cats', { q: 'dogs' }], action: { query: 'birds' } },
      content_blocks: [
        location('https://a.dev', { title: 'A', cited_text: ' some \n text ' }),
        location('https://a.dev/', { title: 'Again', site_name: 'A.dev' }),
        location('ftp://b.dev', { title: 'B' }),
        { type: 'web_fetch_tool_result', content: { url: 'https://c.dev', content: { markdown: 'x'.repeat(300) } } },
        { type: 'server_tool_use', name: 'Read_URL', input: { url: 'https://d.dev' } },
        { type: 'citations_delta', citation: location('https://e.dev') },
        { type: 'refusal', text: 'No' },
      ],
      files: [{ id: 'f1', bytes: -1 }, { id: 'f1', filename: 'a.pdf', bytes: 5 }, { purpose: 'none' }],
    },
  })
  // 'cats' is dropped because 'Cats' came first and case doesn't count. The query inside the
  // action comes last.
  expect(found?.queries).toEqual(['Cats', 'dogs', 'birds'])
  // Both spellings of a.dev become one address: the first title stays, and the second entry only
  // fills in the site name. The ftp address is left out.
  expect(found?.sources).toEqual([
    { url: 'https://a.dev/', title: 'A', snippet: 'some text', siteName: 'A.dev' },
    { url: 'https://e.dev/', title: null, snippet: null, siteName: null },
  ])
  // 300 letters are cut to 240 characters, the ellipsis included. 'Read_URL' counts as a fetch
  // although its case differs.
  expect(found?.pages).toEqual([
    { url: 'https://c.dev/', title: null, excerpt: `${'x'.repeat(239)}…` },
    { url: 'https://d.dev/', title: null, excerpt: null },
  ])
  // The size of -1 is read as unknown, so the second entry with the same id can fill it. The entry
  // with neither id nor name is dropped.
  expect(found?.files).toEqual([{ fileId: 'f1', filename: 'a.pdf', purpose: null, bytes: 5, status: null }])
  expect(found?.refusal).toEqual({ reason: 'refusal', message: 'No' })
})

test('A page that was fetched shows its words, or what its answer says', () => {
  const fetched = { metadata: { tool_name: 'fetch_url', tool_input: '{"url":"https://a.dev"}' } }
  const page = (detail: string, status = 'completed') => find({ ...fetched, detail, status })?.pages
  expect(page('Hello  you')).toEqual([{ url: 'https://a.dev/', title: null, excerpt: 'Hello you' }])
  // What a failed fetch returned is no page text, but the address is still kept.
  expect(page('Hello', 'failed')).toEqual([{ url: 'https://a.dev/', title: null, excerpt: null }])
  expect(page('{"url":"https://a.dev","title":"A","text":"Hi"}')).toEqual([
    { url: 'https://a.dev/', title: 'A', excerpt: 'Hi' },
  ])
})

test('Plain words, broken answers and endless nesting bring nothing', () => {
  // 20,000 levels are far more than the 50 that the walk follows.
  const deep = `${'['.repeat(20_000)}${']'.repeat(20_000)}`
  for (const detail of ['Words', '{broken', '{}', deep])
    expect(find({ detail, metadata: {} }), detail.slice(0, 9)).toBeNull()
})

test('A newer copy adds to the older one and fills its gaps', () => {
  const older = find({ metadata: { blocks: [location('https://a.dev', { title: 'Old' }), { type: 'refusal' }] } })
  const newer = find({
    metadata: { blocks: [location('https://a.dev', { title: 'New', snippet: 'S' })], refusal: 'No' },
  })
  // The older title stays and the newer snippet fills the gap. The refusal comes from the newer
  // copy; its reason is the fallback for metadata that gives none.
  expect(mergeWebResearch(older, newer)).toMatchObject({
    sources: [{ title: 'Old', snippet: 'S' }],
    refusal: { reason: 'content_filter', message: 'No' },
  })
  // With only one side filled, that very object comes back, not a copy.
  expect(mergeWebResearch(older, null)).toBe(older)
  expect(mergeWebResearch(undefined, newer)).toBe(newer)
  expect(mergeWebResearch(null, null)).toBeNull()
})
