import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { expect, onTestFinished, test } from 'vitest'
import { createStandIn } from '#main/engine/testing/standIn.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { runToEnd } from '#main/run/run.ts'

test('a host whose words nobody reads takes that for no failure', async () => {
  const root = fileURLToPath(new URL('../..', import.meta.url))
  mkdirSync(join(root, '.build'), { recursive: true })
  const out = mkdtempSync(join(root, '.build/host-'))
  onTestFinished(() => rmSync(out, { recursive: true }))
  await build({
    absWorkingDir: root,
    entryPoints: { main: 'main/start/main.ts' },
    outdir: out,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    target: 'node20',
  })
  writeFileSync(join(out, 'bridge.js'), '')

  // It has two things to say, the second with an Engine still to stop: no folder for its notes, and no browser.
  const userData = temporaryFolder()
  const browser = join(userData, 'none')
  writeFileSync(join(userData, 'engines'), '')
  writeFileSync(browser, '#!/bin/sh\nsleep 1\nexit 1\n', { mode: 0o755 })
  const environment = {
    PATH: process.env.PATH,
    HOME: userData,
    RIDAVUZ_USER_DATA: userData,
    RIDAVUZ_BROWSER: browser,
    RIDAVUZ_ENGINE_BIN: createStandIn().path,
  }
  const unheard = ['-c', '"$0" "$@" 2>&1 | true', process.execPath, join(out, 'main.js'), temporaryFolder()]
  await runToEnd('/bin/sh', unheard, { environment, limitMs: 50_000 })
  expect(readdirSync(join(userData, 'diagnostics'))).toEqual(['problems.json'])
})
