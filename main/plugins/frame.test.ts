/** An interface in the browser itself, with the files of an Engine. */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { startTestShell, type TestShell } from '#desktop/chromium/testShell.ts'
import type { ShellWindow } from '#desktop/shell.ts'
import { createWeb } from '#main/web/web.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createPluginUis } from './plugins.ts'
import { plugin, type PluginEngine, startPluginEngine } from './testing/engine.ts'

let desktop: TestShell
let engine: PluginEngine
let window: ShellWindow
let context: WindowContext
const problems: string[] = []

beforeAll(async () => {
  engine = await startPluginEngine({
    '/ui/entry.js': { headers: { 'content-type': 'text/javascript' }, body: `loaded('entry')` },
  })
  const pageFolder = mkdtempSync(join(tmpdir(), 'pages-'))
  writeFileSync(join(pageFolder, 'index.html'), '<!doctype html><title>Page</title>')
  writeFileSync(
    join(pageFolder, 'plugin-host.html'),
    '<!doctype html><title>Interface</title><script src="/host.js"></script>',
  )
  writeFileSync(
    join(pageFolder, 'host.js'),
    `
    const loaded = (what) => parent.postMessage(what, '*')
    addEventListener('message', ({ data: source }) => eval(source))
  `,
  )
  desktop = await startTestShell({})
  const { shell } = desktop
  const plugins = createPluginUis({
    clock: systemClock,
    fetch,
    random: randomBytes,
    accountEngineFor: () => null,
    account: { accountIdOf: () => null, isAccountKnown: () => true },
    services: { noteProblem: (_, detail) => void problems.push(detail) },
  })
  const web = createWeb({ shell, fetch, environment: {}, packaged: false, pageFolder, plugins })
  web.hardenDefaultPartition()
  web.serveAppProtocol()
  for (const [name, answer] of Object.entries(plugins.handlers)) {
    shell.bridge.handle(name, (_, ...values) => (answer as (...values: unknown[]) => unknown)(context, ...values))
  }
  await shell.app.start()
  window = await desktop.open({
    prepare(made) {
      context = { window: made, engine: engine.supervisor, folder: null } as WindowContext
    },
  })
}, 60_000)
afterAll(async () => {
  await desktop.end()
  await engine.stop()
})

test('race', async () => {
  const out = await window.page.call(
    `async (plugin) => {
    const results = []
    const one = async () => {
      const { mount } = await port.invoke('vl:plugin-ui-prepare', plugin, 'workpane.panel')
      const frame = document.createElement('iframe')
      frame.name = 'vl-plugin-' + mount.id
      frame.sandbox = 'allow-scripts'
      const url = new URL('plugin-host.html', location.href)
      url.searchParams.set('base', mount.base)
      url.searchParams.set('entry', mount.entry)
      frame.src = url.href
      const there = new Promise((done) => (frame.onload = done))
      document.body.append(frame)
      await there
      results.push(await port.invoke('vl:plugin-ui-bind', mount.id))
      await port.invoke('vl:plugin-ui-release', mount.id)
      frame.remove()
    }
    for (let i = 0; i < 40; i++) await Promise.all([one(), one(), one(), one(), one()])
    return results.filter((one) => !one).length + ' of ' + results.length
  }`,
    [plugin],
  )
  console.log(out, problems, window.page.frames().length)
}, 100000)
