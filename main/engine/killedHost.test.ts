import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createProcesses } from '#main/run/processes.ts'
import { type Program, startProgram } from '#main/run/run.ts'
import { createRealWorld } from './testing/world.ts'

// The real Engine and a small host, each built into a program of its own, so that the host can be killed.
const root = fileURLToPath(new URL('../..', import.meta.url))
mkdirSync(join(root, '.build'), { recursive: true })
const out = mkdtempSync(join(root, '.build/engine-'))
afterAll(() => rmSync(out, { recursive: true }))
await build({
  absWorkingDir: root,
  entryPoints: { host: 'main/engine/testing/host.ts', engine: 'engine/start/engine.ts' },
  outdir: out,
  bundle: true,
  platform: 'node',
  format: 'esm',
  packages: 'external',
  target: 'node20',
})
const executable = join(out, 'ridavuz')
writeFileSync(executable, "#!/usr/bin/env node\nimport('./engine.js')\n")
chmodSync(executable, 0o755)

const { isProcessAlive, stopProcess, killEngineChild } = createProcesses({ clock: systemClock })

function start(userData: string, folder: string, home: string) {
  const environment = { PATH: process.env.PATH, HOME: home, RIDAVUZ_ENGINE_BIN: executable }
  const host = startProgram(process.execPath, [join(out, 'host.js'), userData, folder], { environment, group: true })
  const lines: Record<string, unknown>[] = []
  let rest = ''
  host.onOutput((chunk) => {
    const parts = (rest + Buffer.from(chunk)).split('\n')
    rest = parts.pop()!
    lines.push(...parts.map((line) => JSON.parse(line)))
  })
  onTestFinished(async () => {
    await killEngineChild(host)
    for (const { pid } of lines) if (pid) await stopProcess(pid as number)
  })
  /** The Engine as it is once it is ready. */
  const ready = () =>
    vi.waitFor(
      () => {
        const last = lines.at(-1)
        if (last?.state !== 'ready') throw new Error(`The Engine is ${JSON.stringify(last)}`)
        return last
      },
      { timeout: 15_000 },
    )
  return { host, ready }
}

const ends = (host: Program) => vi.waitFor(() => expect(host.exit).not.toBeNull())

test('the Engine outlives a killed host; the next one takes it over and ends it when it ends', async () => {
  const { userData, folder, home } = createRealWorld('')
  const first = start(userData, folder, home)
  const { pid, at } = await first.ready()
  process.kill(first.host.pid!, 'SIGKILL')
  await ends(first.host)
  expect(isProcessAlive(pid as number)).toBe(true)

  const second = start(userData, folder, home)
  expect(await second.ready()).toMatchObject({ source: 'adopted', pid, at })
  process.kill(second.host.pid!, 'SIGTERM')
  await ends(second.host)
  expect(second.host.exit).toEqual({ code: 0, signal: null })
  expect(isProcessAlive(pid as number)).toBe(false)
  expect(readdirSync(join(userData, 'engines'))).toEqual([])
})

test('a host killed at any moment of its start leaves no Engine that the next one doesn’t find', async () => {
  const { userData, folder, home } = createRealWorld('')
  const begun = () => readdirSync('/proc').filter((name) => commandOf(name).includes(`${executable}\0app-server`))
  onTestFinished(async () => {
    for (const pid of begun()) await stopProcess(Number(pid))
  })
  for (const wait of [150, 250, 300, 350, 450]) {
    const { host } = start(userData, folder, home)
    await new Promise((next) => setTimeout(next, wait))
    process.kill(host.pid!, 'SIGKILL')
    await ends(host)
  }
  const last = start(userData, folder, home)
  const { pid } = await last.ready()
  // One that nobody has noted ends by itself, as soon as it has started far enough to see that.
  await expect.poll(begun).toEqual([String(pid)])
  process.kill(last.host.pid!, 'SIGTERM')
  await ends(last.host)
  expect(begun()).toEqual([])
})

test('an Engine whose record could not be written ends when its host is gone', async () => {
  const { userData, folder, home } = createRealWorld('')
  writeFileSync(join(userData, 'engines'), '')
  const { host, ready } = start(userData, folder, home)
  const { pid } = await ready()
  process.kill(host.pid!, 'SIGKILL')
  await expect.poll(() => isProcessAlive(pid as number), { timeout: 40_000 }).toBe(false)
})

function commandOf(pid: string) {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
  } catch {
    return ''
  }
}
