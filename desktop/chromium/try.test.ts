/*
 * Drives one shell from start to exit and prints timings, answers and its log for someone to read,
 * so only a step that throws or runs out of time fails it.
 */
import { writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { startTestShell } from './testShell.ts'

test('try', async () => {
  const t0 = Date.now()
  const t = await startTestShell({
    '/': '<!doctype html><title>Hi</title><body>hello<script>port.invoke("x", 1, "ab").then(v => port.send("y", v))</script>',
  })
  // Both ends are registered before the window opens, since the page calls `x` while it loads.
  // What `y` brings back is that answer: `values` as `[1, "ab"]`, with the caller's address.
  const said = new Promise((done) => void t.shell.bridge.listen('y', (caller, value) => done([caller.url, value])))
  t.shell.bridge.handle('x', (caller, ...values) => ({ values, url: caller.url }))
  const t1 = Date.now()
  console.log(t1 - t0, await t.shell.app.start())
  const t2 = Date.now()
  const w = await t.open()
  console.log('start', t2 - t1, 'window', Date.now() - t2, w.page.url, w.normalBounds)
  console.log(await said, t.log)
  writeFileSync('/tmp/core/try.png', await w.page.picture())
  console.log(await w.page.call('() => document.title'), await w.page.call('() => typeof globalThis.port', [], 'apart'))
  const t3 = Date.now()
  await t.end()
  console.log('end', Date.now() - t3, t.ending, t.log)
})
