/**
 * A program that behaves like an Engine towards its host, and badly where a test wants it to. It is a script in a
 * folder of its own, started by its name as the real one is.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '#main/files/testing.ts'

export interface Manners {
  /** Ends at once, after writing the first of these; the next start writes the next. */
  fails?: string[]
  /** What it says about itself beside the truth. */
  info?: Record<string, unknown>
  /** Listens on another port than it was given, and says so. */
  elsewhere?: boolean
  /** Doesn't answer before this time is up. */
  slowMs?: number
  /** Starts a program that outlives it, and writes its number into this file. */
  child?: string
  running?: number
  automations?: { id: string; status: string }[]
}

export function createStandIn(manners: Manners = {}) {
  const folder = temporaryFolder()
  const path = join(folder, 'ridavuz')
  const settings = join(folder, 'manners.json')
  const behave = (next: Manners) => writeFileSync(settings, JSON.stringify(next))
  behave(manners)
  writeFileSync(path, `#!/usr/bin/env node\n(${standIn})(${JSON.stringify(folder)})\n`)
  chmodSync(path, 0o755)
  return {
    path,
    folder,
    /** From now on, for running ones too where that can be. */
    behave,
    /** The processes that were started, in order, with what they got. */
    starts(): { pid: number; cwd: string; env: Record<string, string> }[] {
      try {
        return readFileSync(join(folder, 'starts'), 'utf8')
          .trim()
          .split('\n')
          .map((line) => JSON.parse(line))
      } catch {
        return []
      }
    },
  }
}

/** Runs in a process of its own, as plain script text: it may use nothing from outside. */
const standIn = String.raw`async (folder) => {
  const { appendFileSync, readFileSync, writeFileSync } = await import('node:fs')
  const { createServer } = await import('node:http')
  const { spawn } = await import('node:child_process')
  const manners = () => JSON.parse(readFileSync(folder + '/manners.json', 'utf8'))
  const first = manners()
  if (process.argv[2] === '--version') return console.log('ridavuz 0.10.5 (dev)')
  appendFileSync(folder + '/starts', JSON.stringify({ pid: process.pid, cwd: process.cwd(), env: process.env }) + '\n')
  if (first.fails?.length) {
    process.stderr.write(first.fails.shift())
    writeFileSync(folder + '/manners.json', JSON.stringify(first))
    process.exitCode = 3
    return
  }
  if (first.child) {
    const child = spawn('sleep', ['600'], { stdio: 'ignore' })
    writeFileSync(first.child, String(child.pid))
  }
  const token = process.env.RIDAVUZ_RUNTIME_TOKEN
  const server = createServer((request, response) => {
    const now = manners()
    const send = (status, body) => {
      response.writeHead(status, { 'content-type': 'application/json' })
      response.end(JSON.stringify(body))
    }
    if (request.url === '/health') return send(200, { status: 'ok', service: 'ridavuz-runtime-api' })
    if (request.headers.authorization !== 'Bearer ' + token) return send(401, {})
    if (request.url === '/v1/runtime/info') {
      return send(200, {
        service: 'ridavuz-runtime-api', runtime_api_version: '1.0', ridavuz_version: '0.10.5', ridavuz_commit: 'abcdef1',
        auth_required: true, bind_host: '127.0.0.1', port: server.address().port,
        capabilities: { threads: true, turns: true, event_replay: true, turn_operation_idempotency: true }, ...now.info,
      })
    }
    if (request.url === '/v1/threads/running') return send(200, { threads: Array(now.running ?? 0).fill({}) })
    if (request.url === '/v1/automations') return send(200, now.automations ?? [])
    if (request.url.startsWith('/v1/threads')) return send(200, [])
    send(404, {})
  })
  const port = Number(process.argv[process.argv.indexOf('--port') + 1])
  setTimeout(() => server.listen(first.elsewhere ? 0 : port, '127.0.0.1', () => {
    console.log('Runtime API listening on http://127.0.0.1:' + server.address().port)
  }), first.slowMs ?? 0)
}`
