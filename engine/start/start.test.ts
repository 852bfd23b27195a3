import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, realpathSync, writeFileSync } from 'node:fs'
import { createServer as createHttpServer, request } from 'node:http'
import { type AddressInfo, connect, createServer, type Server } from 'node:net'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { createEngines, token } from '#engine/testing/engines.ts'

const portOf = (server: Server) => (server.address() as AddressInfo).port

let engines: Awaited<ReturnType<typeof createEngines>>
beforeAll(async () => {
  engines = await createEngines()
})
afterAll(() => engines.end())

const secret = { RIDAVUZ_RUNTIME_TOKEN: token }
const server = ['app-server', '--http']

async function outcome(words: string[], environment: Record<string, string>, inside?: string[]) {
  const child = engines.launch(words, environment, inside)
  const [out, err] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'exit')])
  return { code: child.exitCode, out, err }
}

it('says its version on one line', async () => {
  expect(await outcome(['--version'], {})).toMatchObject({
    code: 0,
    out: expect.stringMatching(/^ridavuz \d+\.\d+\.\d+ \((dev|[0-9a-f]{7,40})\)\n$/),
  })
})

it.each([
  ['without a token', [...server, '--host', '127.0.0.1', '--port', '0'], { RIDAVUZ_RUNTIME_TOKEN: ' ' }, /token/],
  ['for the whole network', [...server, '--host', '0.0.0.0', '--port', '0'], secret, /this computer only/],
  ['on a name', [...server, '--host', 'localhost', '--port', '0'], secret, /this computer only/],
  ['on no port', [...server, '--port', 'x'], secret, /port/],
])('does not start %s', async (_, words, environment, why) => {
  expect(await outcome(words, environment)).toMatchObject({ code: 1, err: expect.stringMatching(why) })
})

it('goes nowhere else when its port is taken', async () => {
  const other = createServer().listen(0, '127.0.0.1')
  await once(other, 'listening')
  const { port } = other.address() as { port: number }
  const ended = await outcome([...server, '--host', '127.0.0.1', '--port', String(port)], secret)
  expect(ended).toEqual({ code: 1, out: '', err: `Port ${port} is taken.\n` })
  other.close()
})

it('answers the handshake, and nobody without the token', async () => {
  const engine = await engines.start()
  const { port } = new URL(engine.url)
  expect((await engine.ask('GET', '/v1/runtime/info')).body).toMatchObject({
    service: 'ridavuz-runtime-api',
    runtime_api_version: '1.0',
    auth_required: true,
    bind_host: '127.0.0.1',
    port: Number(port),
    capabilities: { threads: true, turns: true, event_replay: true, turn_operation_idempotency: true },
  })
  expect((await fetch(`${engine.url}/health`)).status).toBe(200)
  for (const authorization of ['', 'Bearer ', `Bearer ${token}x`, token]) {
    const reply = await fetch(`${engine.url}/v1/threads?limit=1`, { headers: { authorization } })
    expect([reply.status, await reply.json()]).toMatchObject([401, { error: { code: 'unauthorized' } }])
  }
  expect(await engine.ask('GET', '/v1/voice')).toMatchObject({ status: 404, body: { error: { code: 'not_found' } } })
})

it('goes out through a proxy, but not back to this computer', async () => {
  const asked: string[] = []
  const target = createHttpServer((request, response) => response.end(`${request.headers.host} answers`))
  const proxy = createHttpServer().on('connect', (request, socket) => {
    asked.push(request.url!)
    socket.write('HTTP/1.1 200 OK\r\n\r\n')
    socket.pipe(connect(portOf(target), '127.0.0.1')).pipe(socket)
  })
  for (const server of [target, proxy]) await once(server.listen(0, '127.0.0.1'), 'listening')
  const engine = await engines.start({ http_proxy: `127.0.0.1:${portOf(proxy)}`, no_proxy: 'inside.test' })
  const thread = await engine.createThread()
  for (const host of ['outside.invalid', `127.0.0.1:${portOf(target)}`]) {
    await engine.run(thread, `get http://${host}/`)
    expect((await engine.snapshot(thread)).items.at(-1)?.detail).toBe(`${host} answers`)
  }
  expect(asked).toEqual(['outside.invalid:80'])
  for (const server of [target, proxy]) server.close()
})

it('doesn’t start with a mistake in the settings file, and says where it is', async () => {
  const file = join(engines.folder, 'broken.toml')
  writeFileSync(file, 'provider = "one"\nmodel = = 2\n')
  const started = engines.start({ RIDAVUZ_CONFIG_PATH: file })
  await expect(started).rejects.toThrow(`failed to parse config at "${file}" (line 2, `)
})

it('says that the disk can only be read, at its start and when it has something to write', async () => {
  const { folder } = engines
  const readOnly = ['bwrap', '--dev-bind', '/', '/', '--ro-bind', folder, folder, '--die-with-parent']
  const elsewhere = { RIDAVUZ_RUNTIME_DIR: join(folder, 'never/made') }
  await expect(engines.start(elsewhere, readOnly)).rejects.toThrow('read-only file system')
  await (await engines.start()).stop()
  const refused = { body: { error: { code: 'disk_read_only' } } }
  const engine = await engines.start({}, readOnly)
  expect(await engine.ask('POST', '/v1/threads', {})).toMatchObject(refused)

  const atWork = await engines.start()
  await atWork.createThread()
  // As with a disk that has a fault by now, its open files take nothing more.
  execFileSync('prlimit', ['--fsize=0', '--pid', String(atWork.pid)])
  expect(await atWork.ask('POST', '/v1/threads', {})).toMatchObject(refused)
})

it('hears what is said in a folder where pipes lie in place of files', async () => {
  const real = await createEngines('engine/start/engine.ts')
  onTestFinished(real.end)
  const { folder } = real
  execFileSync('git', ['init', '--quiet', folder])
  // Four would keep the whole Engine from ever opening a file again.
  const skills = ['a', 'b', 'c', 'd'].map((name) => `.ridavuz/skills/${name}/SKILL.md`)
  for (const name of [...skills, '.ridavuz/hooks.toml', '.git/MERGE_HEAD']) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    execFileSync('mkfifo', [join(folder, name)])
  }
  const engine = await real.start({ RIDAVUZ_HOME: join(folder, 'own'), RIDAVUZ_CONFIG_PATH: join(folder, 'none.toml') })
  expect((await engine.ask('GET', '/v1/git')).body).toMatchObject({ git_repo: true, merging: false })
  expect((await engine.ask('GET', '/v1/skills')).body.warnings).toHaveLength(skills.length)
  expect((await engine.run(await engine.createThread(), 'Hello')).at(-1)?.event).toBe('turn.completed')
}, 30_000)

it('tells a program that it started who a running Engine is, and answers at a socket of its own', async () => {
  const engine = await engines.start()
  const folder = realpathSync(engines.folder)
  const describe = (params: object) => {
    const given = { contract_version: 1, workspace: folder, expected_pid: engine.pid, config_path: null }
    const asked = { ...given, expected_data_dir: join(folder, 'runtime'), ...params }
    const question = { jsonrpc: '2.0', id: 'chrome-describe-1', method: 'runtime/describe-target', params: asked }
    const words = ['app-server', '--stdio', '--attach-only', '--native-runtime', '--describe-target']
    return outcome(words, {}, ['sh', '-c', `printf '%s\\n' '${JSON.stringify(question)}' | "$0" "$@"`])
  }
  const { code, out } = await describe({})
  expect([code, out.indexOf('\n')]).toEqual([0, out.length - 1])
  const { workspace, expect_owner: owner } = JSON.parse(out).result
  expect([workspace, owner.pid, owner.data_dir]).toEqual([folder, engine.pid, join(folder, 'runtime')])

  const ask = async (headers: Record<string, string>) => {
    const asked = request({ socketPath: owner.socket_path, path: '/v1/runtime/info', headers }).end()
    const [answer] = await once(asked, 'response')
    answer.resume()
    return answer.statusCode
  }
  expect([await ask({}), await ask({ authorization: `Bearer ${token}` })]).toEqual([401, 200])
  expect(await describe({ workspace: '/' })).toMatchObject({ code: 1, out: '' })

  await engine.kill()
  expect(await describe({})).toMatchObject({ code: 1, out: '' })
  const next = await engines.start()
  expect(readdirSync(join(folder, 'runtime/sockets'))).not.toContain(String(engine.pid))
  expect(await next.stop()).toBe(0)
  expect(existsSync(join(folder, 'runtime/sockets', String(next.pid)))).toBe(false)
})
