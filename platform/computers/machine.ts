/**
 * A cloud computer is an Engine in a sandbox: it sees the system's programs and a home of its own, and nothing of whose
 * computer this is. Its model servers are those of the settings file that the platform was started with.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import { basename, dirname, join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { redactSecrets } from '#core/secrets/redact.ts'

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

export type Launch = (disk: Disk) => Promise<Machine>

/** As the computer itself sees them. */
const machineHome = '/home/user'
const machineProject = `${machineHome}/project`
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

/** So that it gets out of an office. */
const passed = /^((HTTPS?|ALL|NO)_PROXY|NODE_EXTRA_CA_CERTS|SSL_CERT_(FILE|DIR)|LANG|TZ)$/i

/** Null where there is no sandbox to put one into: then nothing would keep it from the rest of this computer. */
export async function createLaunch(needs: LaunchNeeds): Promise<Launch | null> {
  if (process.platform !== 'linux') return null
  const trial = spawn('bwrap', ['--ro-bind', '/', '/', '--proc', '/proc', '--unshare-pid', '/bin/true'], {
    stdio: 'ignore',
  })
  const code = await new Promise((done) => trial.once('error', () => done(null)).once('exit', done))
  return code === 0 ? launchWith(needs) : null
}

function launchWith({ program, settings, environment, clock, log }: LaunchNeeds): Launch {
  const modules = dirname(dirname(createRequire(program).resolve('libsql')))
  const isOfSystem = process.execPath.startsWith('/usr/')
  const node = isOfSystem ? process.execPath : '/opt/node/bin/node'
  const inside = (disk: Disk) => [
    ...['--die-with-parent', '--unshare-pid', '--unshare-ipc', '--unshare-uts', '--hostname', 'cloud'],
    ...['--ro-bind', '/usr', '/usr', '--ro-bind', '/etc', '/etc'],
    ...['bin', 'sbin', 'lib', 'lib64'].flatMap((name) =>
      existsSync(`/${name}`) ? ['--symlink', `usr/${name}`, `/${name}`] : [],
    ),
    ...['--ro-bind-try', '/run/systemd/resolve', '/run/systemd/resolve'],
    ...['--proc', '/proc', '--dev', '/dev', '--tmpfs', '/tmp'],
    ...(isOfSystem ? [] : ['--ro-bind', dirname(dirname(process.execPath)), '/opt/node']),
    ...['--ro-bind', dirname(program), '/opt/ridavuz/host', '--ro-bind', modules, '/opt/ridavuz/node_modules'],
    ...['--bind', disk.home, machineHome, '--bind', disk.engine, engineFolder],
    ...['--ro-bind', disk.files, machineFiles],
    ...(settings && existsSync(settings) ? ['--ro-bind', settings, '/opt/ridavuz/config.toml'] : []),
    ...['--chdir', machineHome, '--', node, `/opt/ridavuz/host/${basename(program)}`],
  ]

  return async function launch(disk) {
    // Whatever lies in a home by now is the agent's, and may lead anywhere.
    if (!existsSync(disk.home)) mkdirSync(join(disk.home, basename(machineProject)), { recursive: true, mode: 0o700 })
    for (const folder of [disk.engine, disk.files]) mkdirSync(folder, { recursive: true, mode: 0o700 })
    const token = randomBytes(32).toString('base64url')
    const words = ['app-server', '--http', '--host', '127.0.0.1', '--port', '0']
    const child = spawn('bwrap', [...inside(disk), ...words], {
      env: {
        ...Object.fromEntries(Object.entries(environment).filter(([name]) => passed.test(name))),
        PATH: [...new Set([dirname(node), '/usr/local/bin', '/usr/bin', '/bin'])].join(':'),
        HOME: machineHome,
        USER: 'user',
        RIDAVUZ_HOME: join(engineFolder, 'own'),
        RIDAVUZ_RUNTIME_DIR: join(engineFolder, 'runtime'),
        RIDAVUZ_CONFIG_PATH: '/opt/ridavuz/config.toml',
        RIDAVUZ_PLACE: 'cloud',
        // Arguments show in the list of processes.
        RIDAVUZ_RUNTIME_TOKEN: token,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
      // In a group of its own, it can be made to stand still.
      detached: true,
    })
    const ended = new Promise<void>((done) => {
      child.once('error', () => done())
      child.once('exit', () => done())
    })
    const url = await address(child, ended)
    child.stdout.resume()
    const signal = (name: NodeJS.Signals) => {
      if (child.exitCode === null && child.signalCode === null) process.kill(-child.pid!, name)
    }
    return {
      url,
      token,
      project: machineProject,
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
