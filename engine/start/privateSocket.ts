/**
 * Beside its port, an Engine answers at a socket that only this person's programs can reach. What lies there tells who it
 * is, so that a program finds the Engine of a process and can tell it from any that takes its place.
 */
import { mkdirSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { request, type Server } from 'node:http'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { type ChromeTargetAnswer, ChromeTargetDescription, ChromeTargetQuestion } from '#core/records/chromeTarget.ts'
import { runs } from '#engine/run/temporary.ts'

const placesIn = (runtime: string) => join(runtime, 'sockets')
const placeOf = (runtime: string, pid: number) => join(placesIn(runtime), String(pid))
const noteIn = (place: string) => join(place, 'engine.json')

/** The system takes no longer name of a socket. */
const longestPath = 100

export interface PrivateSocketNeeds {
  /** It gets the connections as if they had come to its port. */
  server: Server
  runtime: string
  workspace: string
  /** This Engine's name in the store. */
  id: string
  log(line: string): void
}

/** Answers what closes it. An Engine that can't have one works without. */
export function openPrivateSocket({ server, runtime, workspace, id, log }: PrivateSocketNeeds): () => void {
  const folder = realpathSync(runtime)
  const place = placeOf(folder, process.pid)
  const path = join(place, 'socket')
  if (process.platform === 'win32' || Buffer.byteLength(path) >= longestPath) return () => {}
  const fail = (error: unknown) => log(`No other program finds this Engine: ${String(error)}`)
  const socket = createServer({ allowHalfOpen: true }, (connection) => server.emit('connection', connection))
  socket.on('error', fail)
  try {
    const description: ChromeTargetDescription = {
      contract_version: 1,
      workspace: realpathSync(workspace),
      expect_owner: {
        version: 1,
        data_dir: folder,
        execution_scope: 'local',
        lease_generation: id,
        process_start: new Date(performance.timeOrigin).toISOString(),
        principal: `uid:${process.getuid?.()}`,
        socket_path: path,
        pid: process.pid,
        config_path: null,
      },
      capabilities: ['native_runtime_v1'],
    }
    rmSync(place, { recursive: true, force: true })
    mkdirSync(place, { recursive: true, mode: 0o700 })
    // Killed Engines leave theirs.
    for (const pid of readdirSync(placesIn(folder))) {
      if (!runs(Number(pid))) rmSync(join(placesIn(folder), pid), { recursive: true, force: true })
    }
    writeFileSync(noteIn(place), JSON.stringify(description), { mode: 0o600 })
    socket.listen(path)
  } catch (error) {
    fail(error)
  }
  return () => {
    socket.close()
    try {
      rmSync(place, { recursive: true, force: true })
    } catch {
      // The next Engine sees to it.
    }
  }
}

/** Answers a question about a running Engine by a line of JSON. Throws when it isn't the one that is meant. */
export async function describeTarget(question: string, runtime: string): Promise<string> {
  const { id, jsonrpc, params } = ChromeTargetQuestion.parse(JSON.parse(question))
  const folder = realpathSync(runtime)
  const result = ChromeTargetDescription.parse(
    JSON.parse(readFileSync(noteIn(placeOf(folder, params.expected_pid)), 'utf8')),
  )
  if (folder !== params.expected_data_dir || result.workspace !== params.workspace)
    throw new Error('It is another one.')
  await answers(result.expect_owner.socket_path)
  return `${JSON.stringify({ jsonrpc, id, result } satisfies ChromeTargetAnswer)}\n`
}

/** What a killed Engine has left lies there all the same. */
const answers = (socketPath: string) =>
  new Promise<void>((done, failed) => {
    const asked = request({ socketPath, path: '/health', agent: false }, (answer) => {
      answer.resume()
      if (answer.statusCode === 200) done()
      else failed(new Error(`It answers ${answer.statusCode}.`))
    })
    asked.on('error', failed).end()
  })
