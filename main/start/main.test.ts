/*
 * Bundles the host's entry point once, then runs it as a process of its own and judges each run by
 * the files that it leaves behind. The first test closes the reader of its output; the other two
 * set up a program with an old version beside it, as after an update. Their hosts differ in what
 * happens to the old version: it takes the new one's place, or it stays aside. Each test works in
 * temporary folders of its own and shares only the bundle in `out`.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, existsSync, mkdirSync, mkdtempSync, openSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { claimSingleInstance } from '#desktop/system/singleInstance.ts'
import { createStandIn } from '#main/engine/testing/standIn.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { runToEnd } from '#main/run/run.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))
let out: string
beforeAll(async () => {
  mkdirSync(join(root, '.build'), { recursive: true })
  // The bundle leaves packages external, so Node looks for them in the `node_modules` of the
  // folders above it. That works only from inside the checkout. No `build.json` lies beside the
  // script, so `readBuild` takes it for a checkout, which follows the RIDAVUZ_ variables below.
  out = mkdtempSync(join(root, '.build/host-'))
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
  // `launch` reads this file without a catch, so a start that has found a browser would throw if
  // it were missing.
  writeFileSync(join(out, 'bridge.js'), '')
})
afterAll(() => rmSync(out, { recursive: true }))

test('a host whose words nobody reads takes that for no failure', async () => {
  // It has two things to say, the second with an Engine still to stop: no folder for its notes, and no browser.
  const userData = temporaryFolder()
  const browser = join(userData, 'none')
  // A plain file with this name keeps a folder of the same name from being made.
  writeFileSync(join(userData, 'engines'), '')
  // This browser fails only after a second. `launch` doesn't wait for it before it loads `run.ts`.
  writeFileSync(browser, '#!/bin/sh\nsleep 1\nexit 1\n', { mode: 0o755 })
  const environment = {
    PATH: process.env.PATH,
    HOME: userData,
    RIDAVUZ_USER_DATA: userData,
    RIDAVUZ_BROWSER: browser,
    RIDAVUZ_ENGINE_BIN: createStandIn().path,
  }
  // `$0` is Node, and `$@` is the script with a folder to open. `true` ends at once, so later
  // writes meet a closed pipe; without the listeners in `main.ts` that error would end the host.
  const unheard = ['-c', '"$0" "$@" 2>&1 | true', process.execPath, join(out, 'main.js'), temporaryFolder()]
  await runToEnd('/bin/sh', unheard, { environment, limitMs: 50_000 })
  expect(readdirSync(join(userData, 'diagnostics'))).toEqual(['problems.json'])
})

test('a new version that can’t begin makes room for the old one, though nobody waits for it any more', async () => {
  const folder = temporaryFolder()
  const program = join(folder, 'Ridavuz')
  writeFileSync(program, '')
  // `$0` is the path that the script was started under, so the marker's name tells from which
  // place it ran.
  writeFileSync(join(folder, '.Ridavuz.old'), '#!/bin/sh\n: >"$0.runs"\n', { mode: 0o755 })
  // In a checkout `runningProgram` accepts APPIMAGE only together with an update address. Without
  // both, `main.ts` would start no watcher.
  const environment = {
    PATH: process.env.PATH,
    APPIMAGE: program,
    RIDAVUZ_UPDATE_URL: 'https://a.example/',
    // No folder can be made there.
    RIDAVUZ_USER_DATA: join(program, 'x'),
    RIDAVUZ_BROWSER: join(folder, 'none'),
  }
  await runToEnd(process.execPath, [join(out, 'main.js')], { environment, limitMs: 50_000 })
  // The watcher is a separate process and may still be at work when the host has ended.
  await expect.poll(() => existsSync(`${program}.runs`), { timeout: 20_000 }).toBe(true)
  // The old file has moved to the program's name: its hidden name is gone.
  expect(readdirSync(folder)).toEqual(['Ridavuz', 'Ridavuz.runs'])
})

test('a start that finds the old version still ending says nothing against the new one', async () => {
  const [folder, userData] = [temporaryFolder(), temporaryFolder()]
  const [program, old, browser] = [join(folder, 'Ridavuz'), join(folder, '.Ridavuz.old'), join(userData, 'browser')]
  for (const file of [program, old, browser]) writeFileSync(file, '#!/bin/sh\n', { mode: 0o755 })
  // The test itself plays the old version, and holds the folder until the host has ended.
  const before = await claimSingleInstance({
    folder: userData,
    start: { arguments: [], folder },
    heard: () => {},
  })
  const environment = {
    PATH: process.env.PATH,
    HOME: userData,
    APPIMAGE: program,
    RIDAVUZ_UPDATE_URL: 'https://a.example/',
    RIDAVUZ_USER_DATA: userData,
    RIDAVUZ_BROWSER: browser,
  }
  // Opened before the start, so that it means this very file even if the name should move.
  const looks = openSync(old, 'r')
  await runToEnd(process.execPath, [join(out, 'main.js')], { environment, limitMs: 50_000 })
  if (before.kind === 'granted') before.release()
  // Whoever looks after the new version holds this until they have decided.
  await once(spawn('flock', ['0'], { stdio: [looks, 'ignore', 'ignore'] }), 'exit')
  // The lock that `flock` took belongs to the open file shared with this descriptor, so it ends
  // here.
  closeSync(looks)
  expect(readdirSync(folder)).toEqual(['.Ridavuz.old', 'Ridavuz'])
})
