/** The platform as a program of its own, as a start of the application brings it. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { callerFor, signInAs } from '#platform/testing/person.ts'
import { engineProgram } from './engine.ts'
import { commandOf, followProcesses, until } from './processes.ts'

const program = fileURLToPath(new URL('../../dist/platform/platform.js', import.meta.url))

export type PlatformProgram = Awaited<ReturnType<typeof startPlatformProgram>>

/** `settings` is the file that names the model servers of its computers. Without it there are no computers. */
export async function startPlatformProgram({ settings }: { settings?: string } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-platform-'))
  const processes = followProcesses(folder)
  let url = 'http://127.0.0.1:0'
  let output = ''
  let child: ChildProcess

  /** At the same address each time. */
  async function start() {
    const computers = settings ? ['--engine', engineProgram, '--settings', settings] : []
    const words = ['--port', new URL(url).port, '--folder', folder, ...computers]
    child = spawn(process.execPath, [program, ...words], { stdio: ['ignore', 'ignore', 'pipe', 'ipc'] })
    child.stderr!.setEncoding('utf8').on('data', (text) => (output += text))
    url = await new Promise<string>((listens, failed) => {
      child.once('message', (address) => listens(String(address)))
      child.once('exit', () => failed(new Error(`The platform ended while starting:\n${output}`)))
    })
  }
  async function end(signal: NodeJS.Signals) {
    const how = child.signalCode ?? child.exitCode
    if (how !== null) throw new Error(`The platform had ended by itself (${how}):\n${output}`)
    const ended = once(child, 'exit')
    child.kill(signal)
    await ended
  }

  await start()
  const entry = readFileSync(join(folder, 'entry'), 'utf8')
  return {
    url,
    /** What it has complained of. */
    output: () => output,
    /** For an application whose people sign in there. */
    environment: { RIDAVUZ_PLATFORM_ENTRY: entry },
    pid: () => child.pid!,
    callerFor: (name: string) => callerFor(name, url, entry),
    signInAs: (name: string) => signInAs(name, url, entry),
    /** As a lack of power would end it. It is there again afterwards. */
    async kill() {
      await end('SIGKILL')
      await start()
    },
    /** The Engine of the first cloud computer that runs. */
    computer: () => until('a cloud computer runs', () => processes().find(isEngine), 60_000),
    async end() {
      await end('SIGTERM')
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** Its sandbox is started with the same words. Another Engine only tells which models there are, and has other folders. */
function isEngine(pid: number) {
  const command = commandOf(pid)
  if (!command.includes(' app-server ') || command.startsWith('bwrap ')) return false
  try {
    return readFileSync(`/proc/${pid}/mountinfo`, 'utf8').includes('/computers/')
  } catch {
    return false
  }
}

/** Ada's conversation, in which Ben may write too. Its computer is on. */
export async function shareConversation({ callerFor }: PlatformProgram, title: string): Promise<string> {
  const [ada, ben] = [await callerFor('Ada'), await callerFor('Ben')]
  const { id, computerId } = await ada('POST', '/v1/threads', { title })
  await ada('POST', `/v1/threads/${id}/people`, { email: 'ben@ridavuz.test', role: 'member' })
  const [invite] = (await ben('GET', '/v1/invites')).invites
  await ben('POST', `/v1/invites/${invite.id}/join`)
  const started = await ada('POST', `/api/computers/${computerId}/start`)
  if (started.status !== 200) throw new Error(`The cloud computer did not start: ${JSON.stringify(started)}`)
  return id
}
