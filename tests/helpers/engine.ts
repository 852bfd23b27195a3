/** Talks to an Engine as the host does, and starts one without a host. */
import { spawn } from 'node:child_process'
import { randomBytes, randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { EngineEvent, ThreadSnapshot, ThreadSummary } from '#engine/records.ts'
import type { Place } from './place.ts'
import { until } from './processes.ts'

export const engineProgram = fileURLToPath(new URL('../../dist/host/ridavuz', import.meta.url))

export type Engine = ReturnType<typeof engineAt>

export function engineAt(endpoint: string, token: string) {
  const call = (method: string, path: string, body?: unknown, signal?: AbortSignal) =>
    fetch(new URL(path, endpoint), {
      method,
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
      ...(signal ? { signal } : {}),
    })

  async function request<T>(method: string, path: string, body?: unknown): Promise<T> {
    const answer = await call(method, path, body)
    const text = await answer.text()
    if (!answer.ok) throw new Error(`${method} ${path}: ${answer.status} ${text}`)
    return JSON.parse(text) as T
  }

  return {
    endpoint,
    token,
    request,
    threads: () => request<ThreadSummary[]>('GET', '/v1/threads/summary?limit=100'),
    thread: (id: string) => request<ThreadSnapshot>('GET', `/v1/threads/${id}`),
    /** Begins a conversation in which the agent may do everything without asking, and answers its id. */
    async begin(workspace: string) {
      const made = await request<{ thread: { id: string } }>('POST', '/v1/threads', {
        operation_key: `vl-${randomUUID()}`,
        workspace,
        permission_posture: 'full_access',
      })
      // In a folder that nobody trusts it would ask all the same.
      await request('POST', `/v1/workspace/trust?thread_id=${made.thread.id}`, { trusted: true })
      return made.thread.id
    },
    async say(thread: string, prompt: string) {
      const body = { prompt, operation_key: `vl-${randomUUID()}`, client: 'desktop' }
      return (await request<{ turn: { id: string } }>('POST', `/v1/threads/${thread}/turns`, body)).turn.id
    },
    /** All events from the first on, each told once, until `enough` says so. */
    async events(thread: string, enough: (event: EngineEvent) => boolean) {
      const ended = new AbortController()
      const answer = await call('GET', `/v1/threads/${thread}/events?since_seq=0`, undefined, ended.signal)
      const events: EngineEvent[] = []
      let rest = ''
      for await (const part of answer.body!.pipeThrough(new TextDecoderStream())) {
        const lines = (rest + part).split('\n')
        rest = lines.pop()!
        for (const line of lines) {
          if (!line.startsWith('data:')) continue
          const event = JSON.parse(line.slice(5)) as EngineEvent
          events.push(event)
          if (!enough(event)) continue
          ended.abort()
          return events
        }
      }
      throw new Error(`The events of ${thread} ended early`)
    },
  }
}

/** A program that the host takes for the Engine's: it runs these lines of a shell script, then becomes the real one. */
export function engineAfterLines({ root }: Place, lines: string) {
  const program = join(root, 'ridavuz')
  writeFileSync(program, `#!/bin/sh\n${lines}\nexec '${engineProgram}' "$@"\n`, { mode: 0o755 })
  return { RIDAVUZ_ENGINE_BIN: program }
}

/** Starts an Engine on a folder, in a place that several can share. */
export async function startEngine(place: Place, folder: string) {
  const port = await freePort()
  const token = randomBytes(32).toString('base64url')
  const child = spawn(engineProgram, ['app-server', '--http', '--host', '127.0.0.1', '--port', String(port)], {
    cwd: folder,
    env: { ...place.environment, RIDAVUZ_RUNTIME_TOKEN: token },
    stdio: ['ignore', 'ignore', 'inherit'],
    detached: true,
    ...place.user,
  })
  const engine = engineAt(`http://127.0.0.1:${port}/`, token)
  await until('the Engine answers', () => engine.threads().catch(() => null))
  return { ...engine, pid: child.pid! }
}

function freePort() {
  return new Promise<number>((found) => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = server.address() as { port: number }
      server.close(() => found(port))
    })
  })
}
