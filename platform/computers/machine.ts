/**
 * A cloud computer is an Engine in a sandbox. Its model servers are those of the settings file that the platform was
 * started with.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import { basename, dirname, join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { CHECKOUTS_FOLDER } from '#core/records/environments.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import { environmentIn, hasSandbox, machineNode, sandboxAround, tellVariables, type Variables } from './sandbox.ts'

export interface Machine {
  url: string
  token: string
  /** Where it works, and where it finds what messages have brought along: as it sees them itself. */
  project: string
  files: string
  /** Completes when it is gone, whoever ended it. */
  ended: Promise<void>
  /** It stands still, with all that it holds, until it is woken. */
  sleep(): void
  wake(): void
  /** Ends it at once. An Engine has written down all that it has told. */
  stop(): Promise<void>
}

/** Where a computer keeps its things, from outside. */
export interface Disk {
  /** The home that the agent works in. */
  home: string
  /** What the Engine knows. */
  engine: string
  /** What messages have brought along. It can only be read there. */
  files: string
}

export type Launch = (disk: Disk, variables?: Variables) => Promise<Machine>

/** As the computer itself sees them. */
const machineFiles = '/files'
const engineFolder = '/var/lib/ridavuz'

export interface LaunchNeeds {
  /** The Engine's executable. */
  program: string
  /** The settings file of whoever has started the platform. */
  settings: string | null
  environment: Readonly<Record<string, string | undefined>>
  clock: Clock
  log(line: string): void
}

/** With the port that it listens on, once it does. */
const listens = /listening on (http:\S+)/
const startMs = 60_000

/** Null where there is no sandbox to put one into: then nothing would keep it from the rest of this computer. */
export async function createLaunch(needs: LaunchNeeds): Promise<Launch | null> {
  return (await hasSandbox()) ? launchWith(needs) : null
}

function launchWith({ program, settings, environment, clock, log }: LaunchNeeds): Launch {
  const modules = dirname(dirname(createRequire(program).resolve('libsql')))
  const inside = (disk: Disk) => [
    ...sandboxAround(disk.home),
    ...['--ro-bind', dirname(program), '/opt/ridavuz/host', '--ro-bind', modules, '/opt/ridavuz/node_modules'],
    ...['--bind', disk.engine, engineFolder, '--ro-bind', disk.files, machineFiles],
    ...(settings && existsSync(settings) ? ['--ro-bind', settings, '/opt/ridavuz/config.toml'] : []),
    ...['--', machineNode, `/opt/ridavuz/host/${basename(program)}`],
    ...['app-server', '--http', '--host', '127.0.0.1', '--port', '0'],
  ]

  return async function launch(disk, variables = {}) {
    // Whatever lies in a home by now is the agent's, and may lead anywhere.
    if (!existsSync(disk.home)) mkdirSync(join(disk.home, basename(CHECKOUTS_FOLDER)), { recursive: true, mode: 0o700 })
    for (const folder of [disk.engine, disk.files]) mkdirSync(folder, { recursive: true, mode: 0o700 })
    const token = randomBytes(32).toString('base64url')
    const [sandbox, ...words] = inside(disk)
    const child = spawn(sandbox!, words, {
      env: {
        ...environmentIn(environment),
        RIDAVUZ_HOME: join(engineFolder, 'own'),
        RIDAVUZ_RUNTIME_DIR: join(engineFolder, 'runtime'),
        RIDAVUZ_CONFIG_PATH: '/opt/ridavuz/config.toml',
        RIDAVUZ_PLACE: 'cloud',
        // Arguments show in the list of processes.
        RIDAVUZ_RUNTIME_TOKEN: token,
      },
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
      // In a group of its own, it can be made to stand still.
      detached: true,
    })
    tellVariables(child, variables)
    const ended = new Promise<void>((done) => {
      child.once('error', () => done())
      child.once('exit', () => done())
    })
    const url = await address(child, ended)
    child.stdout!.resume()
    const signal = (name: NodeJS.Signals) => {
      if (child.exitCode === null && child.signalCode === null) process.kill(-child.pid!, name)
    }
    return {
      url,
      token,
      project: CHECKOUTS_FOLDER,
      files: machineFiles,
      ended,
      sleep: () => signal('SIGSTOP'),
      wake: () => signal('SIGCONT'),
      async stop() {
        signal('SIGKILL')
        await ended
      },
    }
  }

  function address(child: ChildProcess, ended: Promise<void>) {
    let said = ''
    let complaints = ''
    return new Promise<string>((found, failed) => {
      const late = clock.after(startMs, () => child.kill('SIGKILL'))
      child.stdout!.setEncoding('utf8').on('data', (text) => {
        if (said.length < 10_000) said += text
        const url = listens.exec(said)?.[1]
        if (!url) return
        late()
        found(url)
      })
      child.stderr!.setEncoding('utf8').on('data', (text: string) => {
        if (complaints.length < 10_000) complaints += text
      })
      void ended.then(() => {
        late()
        if (complaints) log(`A cloud computer has ended: ${redactSecrets(complaints.trim())}`)
        failed(new Error('The cloud computer did not start.'))
      })
    })
  }
}
