// biome-ignore lint/style/noRestrictedImports: it starts the Engine itself, as a host does
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { createClient, type EngineClient } from './client.ts'

export const token = 'a-token-of-a-test-that-nobody-else-knows'

export interface TestEngine extends EngineClient {
  readonly process: ChildProcess
  readonly pid: number
  /** The system ends it at once, wherever it is. */
  kill(): Promise<void>
  /** It is asked to end. Answers its exit code. */
  stop(): Promise<number | null>
}

/**
 * Real Engines on one store of their own, with a provider that does what a test tells it (echo.ts). `end` stops what
 * still runs and removes everything. Another `source` makes other Engines.
 */
export async function createEngines(source = 'engine/testing/engine.ts') {
  const root = fileURLToPath(new URL('../..', import.meta.url))
  // Inside the project, where the bundle finds the packages that it leaves outside.
  const bundle = join(root, '.build', `engine-${process.pid}-${Math.random().toString(36).slice(2)}`)
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-engines-'))
  const program = join(bundle, 'engine.mjs')
  const settings = join(folder, 'config.toml')
  writeFileSync(settings, 'provider = "echo"\n')
  await build({
    entryPoints: [join(root, source)],
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    target: 'node20',
    logLevel: 'warning',
    absWorkingDir: root,
  })
  const started = new Set<ChildProcess>()

  /** Starts the program and nothing more. `inside` stands before it. */
  function launch(words: string[], environment: Record<string, string> = {}, inside: string[] = []) {
    const [file, ...rest] = [...inside, process.execPath, program, ...words]
    const child = spawn(file!, rest, {
      cwd: folder,
      env: {
        ...process.env,
        RIDAVUZ_RUNTIME_DIR: join(folder, 'runtime'),
        RIDAVUZ_CONFIG_PATH: settings,
        ...environment,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    started.add(child)
    child.on('exit', () => started.delete(child))
    return child
  }

  async function start(environment: Record<string, string> = {}, inside: string[] = []): Promise<TestEngine> {
    const words = ['app-server', '--http', '--host', '127.0.0.1', '--port', '0']
    const child = launch(words, { RIDAVUZ_RUNTIME_TOKEN: token, ...environment }, inside)
    const url = await new Promise<string>((done, failed) => {
      let said = ''
      const hear = (chunk: Buffer) => {
        said += chunk
        const found = /listening on (\S+)/.exec(said)
        if (found?.[1]) done(found[1])
      }
      child.stdout.on('data', hear)
      child.stderr.on('data', hear)
      child.on('exit', (code) => failed(new Error(`The Engine ended with ${code}: ${said}`)))
    })
    const gone = once(child, 'exit')
    const end = async (signal: NodeJS.Signals) => {
      if (child.exitCode === null && child.signalCode === null) child.kill(signal)
      await gone
    }
    return {
      ...createClient(url, token),
      process: child,
      pid: child.pid ?? 0,
      kill: () => end('SIGKILL'),
      async stop() {
        await end('SIGTERM')
        return child.exitCode
      },
    }
  }

  return {
    folder,
    launch,
    start,
    async end() {
      await Promise.all(
        [...started].map((child) => {
          const gone = once(child, 'exit')
          child.kill('SIGKILL')
          return gone
        }),
      )
      for (const path of [bundle, folder]) rmSync(path, { recursive: true, force: true })
    },
  }
}
