import { readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createBrowserPrefs, partitionPrefix } from './browserPrefs.ts'

const create = (world = createTestWindows()) => ({ ...world, prefs: createBrowserPrefs(world) })

test('the agent’s rules: what is denied stays so in every spelling, and a list of allowed sites is the whole world', async () => {
  const { prefs, open, userData } = create()
  const window = await open(null)
  const set = prefs.handlers['vl:browser-prefs-set']
  const allowed = (url: string) => prefs.checkAgentUrl(url)
  expect(allowed('http://localhost:3000/')).toEqual({ allowed: true, rule: null })
  await set(window, { agentRules: { allow: [], deny: [' example.com/admin* '] } })
  for (const path of ['admin', '%61dmin/x', '/admin', 'admin%0Ax'])
    expect(allowed(`https://example.com/${path}`)).toEqual({ allowed: false, rule: 'example.com/admin*' })
  await set(window, { agentRules: { allow: ['*.example.com'], deny: [] } })
  expect(allowed('https://a.example.com/')).toEqual({ allowed: true, rule: '*.example.com' })
  for (const url of ['https://other.org/', 'https://me:word@a.example.com/', 'file:///etc/passwd', 'nonsense'])
    expect(allowed(url)).toEqual({ allowed: false, rule: null })

  await expect(async () => set(window, { agentRules: { allow: ['a b'], deny: [] } })).rejects.toThrow(
    'Invalid URL pattern: a b',
  )
  expect(JSON.parse(readFileSync(join(userData, 'browser-prefs.json'), 'utf8')).agentRules.allow).toEqual([
    '*.example.com',
  ])
})

test('only what was downloaded, and still lies there, is shown in its folder', async () => {
  const { prefs, open, folder, shell, root } = create()
  const window = await open(null)
  const downloads = folder('downloads')
  shell.person.willAnswer(downloads)
  const chosen = prefs.handlers['vl:browser-choose-downloads'](window)
  await shell.clock.advance(10)
  expect((await chosen).downloadDir).toBe(downloads)
  const at = { there: join(downloads, 'a.txt'), link: join(downloads, 'b.txt'), outside: join(root, 'c.txt') }
  for (const path of [at.there, at.outside]) writeFileSync(path, 'x')
  symlinkSync(at.outside, at.link)
  for (const [id, path] of Object.entries(at)) prefs.rememberDownload(id, path)
  const reveal = prefs.handlers['vl:browser-download-reveal']
  expect(await Promise.all(['there', 'link', 'outside', 'other'].map((id) => reveal(window, id)))).toEqual([
    true,
    false,
    false,
    false,
  ])
})

test('clearing empties the side browser’s storages, and no other', async () => {
  const { prefs, shell } = create()
  const rules = { mayLoad: () => true, opened: () => true }
  for (const partition of [`${partitionPrefix}a`, 'other'])
    await shell.views.open({ partition, size: { width: 1, height: 1 }, rules })
  let told = 0
  prefs.onBrowserDataCleared(() => void told++)
  expect(await prefs.handlers['vl:browser-data-clear']()).toEqual({ cleared: true })
  expect([shell.seen.clearedPartitions, told]).toEqual([[`${partitionPrefix}a`], 1])
})
