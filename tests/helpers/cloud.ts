/** Platforms with cloud computers, which are Engines. */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createEngines, token } from '#engine/testing/engines.ts'
import { createLaunch, type Launch } from '#platform/computers/machine.ts'
import { createRunTask } from '#platform/computers/sandbox.ts'
import { type PlatformOptions, startPlatform } from '#platform/platform.ts'
import { engineProgram } from './engine.ts'
import type { Place } from './place.ts'

/**
 * Computers as real as can be: Engines in sandboxes, which know the models of this settings file. A platform that starts
 * after another one finds what that has left, at the same address.
 */
export async function sandboxCloud(settings: string, options: PlatformOptions = {}) {
  const { log = console.error } = options
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-cloud-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  const launch = await createLaunch({
    ...{ program: engineProgram, settings, environment: process.env, clock: systemClock, log },
  })
  const run = await createRunTask(process.env)
  let port = 0
  async function start() {
    const platform = await startPlatform({ folder, launch, run, port, ...options })
    port = Number(new URL(platform.url).port)
    onTestFinished(platform.stop)
    return platform
  }
  return { folder, start }
}

/** Its computers know the models that are known at this place. */
export const cloudOf = ({ environment }: Place, options?: PlatformOptions) =>
  sandboxCloud(join(environment['RIDAVUZ_HOME']!, 'config.toml'), options)

/**
 * Computers whose Engines do what a test tells them (engine/testing/echo.ts), or come from another `source`. `kill` ends the
 * one that runs, as a lack of power would.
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
