/** A platform whose cloud computers are Engines that do what a test tells them (engine/testing/echo.ts). */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { createEngines, token } from '#engine/testing/engines.ts'
import type { Launch } from '#platform/computers/machine.ts'
import { createRunTask } from '#platform/computers/sandbox.ts'
import { type PlatformOptions, startPlatform } from '#platform/platform.ts'

/**
 * Where platforms keep what lasts, and how their computers start. `kill` ends the one that runs, as a lack of power would.
 * Another `source` makes other Engines.
 */
export async function testCloud(source?: string) {
  const engines = await createEngines(source)
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  onTestFinished(async () => {
    await engines.end()
    rmSync(folder, { recursive: true, force: true })
  })
  const run = await createRunTask(process.env)
  const running = new Set<() => Promise<void>>()
  const launch: Launch = async (disk, variables) => {
    const project = join(disk.home, 'project')
    for (const one of [project, disk.engine, disk.files]) mkdirSync(one, { recursive: true })
    const engine = await engines.start({ ...variables, RIDAVUZ_RUNTIME_DIR: disk.engine })
    running.add(engine.kill)
    const ended = once(engine.process, 'exit').then(() => void running.delete(engine.kill))
    const { url, pid } = engine
    return {
      ...{ url, token, ended, project, files: disk.files, stop: engine.kill },
      sleep: () => void process.kill(pid, 'SIGSTOP'),
      wake: () => void process.kill(pid, 'SIGCONT'),
    }
  }
  return {
    folder,
    launch,
    kill: () => Promise.all([...running].map((end) => end())),
    async start(options: PlatformOptions = {}) {
      const platform = await startPlatform({ folder, launch, run, ...options })
      onTestFinished(() => platform.stop())
      return platform
    },
  }
}
