import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createRun, type ProgramEnded, type ProgramStart } from '#engine/run/run.ts'
import { findProgram } from '#engine/run/programs.ts'
import { startPlatform } from '#platform/platform.ts'
import { signInAs } from '#platform/testing/person.ts'
import { createBox } from './box.ts'
import { accountRoutes, openAccount } from './routes.ts'

/** What these tests read of an answer themselves. */
interface Said {
  revision: string
  state: string
  committedRevision?: string
  accessToken?: string
}

function temporaryFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-account-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** A platform and any number of Engines that share one account. */
async function createWorld({ backend = 'file' } = {}) {
  const folder = temporaryFolder()
  const clock = createTestClock(Date.now())
  const platform = await startPlatform({ clock })
  onTestFinished(() => platform.stop())
  const settings = join(folder, 'config.toml')
  writeFileSync(settings, `platform_url = "${platform.url}" # here\n[other]\nplatform_url = "https://other.test"\n`)
  const log: string[] = []
  const place = join(folder, 'runtime', 'account')
  const note = (line: string) => log.push(line)

  function engine(environment: Record<string, string> = {}) {
    const account = openAccount({
      environment: { RIDAVUZ_CONFIG_PATH: settings, ...environment },
      folder: place,
      box: createBox({
        run: createRun({ environment: { PATH: process.env.PATH }, keys: [], hidden: [] }),
        clock,
        folder: place,
        asFile: backend === 'file',
      }),
      log: note,
      clock,
    })
    const routes = accountRoutes(account, note)
    return async (method: string, path: string, body?: unknown) => {
      const route = routes.find((one) => one.method === method && one.path === `/v1/account/${path}`)!
      const asked = {
        params: {},
        query: new URLSearchParams(),
        headers: {},
        body,
        signal: new AbortController().signal,
      }
      const answer = route.handle(asked)
      // Whoever waits for a lock does so by this clock.
      const turning = setInterval(() => void clock.advance(10), 1)
      const { status, body: said } = await Promise.resolve(answer).finally(() => clearInterval(turning))
      return { status, ...(said as Said) }
    }
  }

  const signIn = (name: string) => signInAs(name, platform.url)
  return { folder, clock, platform, settings, log, engine, signIn }
}

type Ask = ReturnType<Awaited<ReturnType<typeof createWorld>>['engine']>

async function importAccount(ask: Ask, auth: unknown) {
  const { revision } = await ask('POST', 'claim', { expectedRevision: (await ask('GET', 'status')).revision })
  return ask('POST', 'import', { expectedRevision: revision, auth, replaceExisting: true })
}

test('an account that one Engine was given is that of all, until one gives it up', async () => {
  const { engine, signIn, folder, platform, settings } = await createWorld()
  const [one, two] = [engine(), engine()]
  expect(await one('GET', 'status')).toMatchObject({ apiBase: platform.url, profile: 'default', state: 'signed_out' })
  const auth = await signIn('Ada')
  const imported = await importAccount(one, auth)
  expect(imported).toMatchObject({ status: 200, state: 'authenticated', accountId: 'ada', displayName: 'Ada' })
  expect(imported.committedRevision).toBe((await two('GET', 'status')).revision)
  expect(await two('POST', 'lease', {})).toMatchObject({ sessionId: auth.session.id, accessToken: auth.accessToken })

  const files = join(folder, 'runtime', 'account')
  for (const name of readdirSync(files)) expect(statSync(join(files, name)).mode & 0o777).toBe(0o600)
  expect(await engine({ RIDAVUZ_PROFILE: 'work' })('GET', 'status')).toMatchObject({
    state: 'signed_out',
    profile: 'work',
  })

  const { revision } = imported
  expect(await two('DELETE', 'session', { expectedRevision: 'old' })).toMatchObject({ status: 409 })
  expect(await two('DELETE', 'session', { expectedRevision: revision })).toMatchObject({ state: 'signed_out' })
  const left = await one('POST', 'lease', {})
  expect(left).toMatchObject({ state: 'signed_out' })
  expect(left).not.toHaveProperty('accessToken')
  expect(
    readdirSync(files)
      .map((name) => readFileSync(join(files, name), 'utf8'))
      .join(),
  ).not.toContain('ridavuz_')
  // The platform has heard of it too.
  await vi.waitFor(async () => {
    const me = await fetch(`${platform.url}/api/me`, { headers: { authorization: `Bearer ${auth.accessToken}` } })
    expect(me.status).toBe(401)
  })
  writeFileSync(settings, 'platform_url = "https://elsewhere.test/path"')
  expect(await one('GET', 'status')).toMatchObject({ apiBase: 'https://elsewhere.test' })
})

test.each(['', '{"revision":"1","cl', '{}', null])(
  'an account file in which %j is read says nothing of who is signed in, until somebody signs in again',
  async (content) => {
    const { engine, signIn, folder } = await createWorld()
    await importAccount(engine(), await signIn('Ada'))
    const files = join(folder, 'runtime', 'account')
    const file = join(files, readdirSync(files).find((name) => name.startsWith('account-'))!)
    rmSync(file)
    expect(await engine()('GET', 'status')).toMatchObject({ state: 'signed_out' })
    // It leads to itself, and so can't be read by anybody.
    if (content === null) symlinkSync(file, file)
    else writeFileSync(file, content)

    const [one, two] = [engine(), engine()]
    const { revision, state } = await one('GET', 'status')
    expect([state, (await two('POST', 'lease', {})).state]).toEqual(['unknown', 'unknown'])
    // Whoever only begins to sign in hasn't signed out before.
    const claimed = await one('POST', 'claim', { expectedRevision: revision })
    expect(claimed).toMatchObject({ state: 'unknown', importAllowed: true })
    await one('DELETE', 'claim', { expectedRevision: claimed.revision })
    expect(await two('GET', 'status')).toMatchObject({ state: 'unknown', importAllowed: false })
    expect(await importAccount(two, await signIn('Ben'))).toMatchObject({ state: 'authenticated', accountId: 'ben' })
  },
)

test('only the sign-in that began last brings its account', async () => {
  const { engine, signIn } = await createWorld()
  const [one, two] = [engine(), engine()]
  const auth = await signIn('Ada')
  const claim = async (ask: Ask) =>
    (await ask('POST', 'claim', { expectedRevision: (await ask('GET', 'status')).revision })).revision
  const first = await claim(one)
  const second = await claim(two)
  expect(await one('DELETE', 'claim', { expectedRevision: first })).toMatchObject({
    cancelled: false,
    importAllowed: true,
  })
  expect(await one('POST', 'import', { expectedRevision: first, auth })).toMatchObject({
    status: 409,
    error: { code: 'account_import_superseded' },
  })
  expect(await two('POST', 'import', { expectedRevision: second, auth: { ...auth, user: {} } })).toMatchObject({
    status: 422,
  })
  expect(await two('POST', 'import', { expectedRevision: second, auth })).toMatchObject({ status: 200 })

  const third = await claim(one)
  const other = await signIn('Ben')
  expect(await one('POST', 'import', { expectedRevision: third, auth: other })).toMatchObject({
    error: { code: 'account_exists' },
  })
  expect(await one('DELETE', 'claim', { expectedRevision: third })).toMatchObject({
    cancelled: true,
    displayName: 'Ada',
  })
})

test('keys are renewed once for all Engines, also when the answer gets lost', async () => {
  const { engine, signIn, clock } = await createWorld()
  const auth = await signIn('Ada')
  const { revision } = await importAccount(engine(), auth)
  const real = globalThis.fetch
  let renewals = 0
  let lost = 1
  const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, options) => {
    const answer = await real(url, options)
    if (`${url}`.endsWith('/api/auth/refresh')) {
      renewals++
      if (lost-- > 0) throw new Error('connection lost')
    }
    return answer
  })
  onTestFinished(() => spy.mockRestore())

  await clock.advance(900_000)
  const engines = [engine(), engine(), engine()]
  expect(await engines[0]!('POST', 'lease', {})).not.toHaveProperty('accessToken')
  expect(await engines[0]!('GET', 'status')).toMatchObject({ state: 'offline_cached', accountId: 'ada' })
  await clock.advance(5_000)
  const leases = await Promise.all(engines.map((ask) => ask('POST', 'lease', {})))
  expect(renewals).toBe(2)
  expect(new Set(leases.map(({ accessToken }) => accessToken)).size).toBe(1)
  expect(leases[0]).toMatchObject({ state: 'authenticated', revision })

  // One that the platform refuses is no good, however long it should last.
  const { accessToken } = leases[0]!
  const renewed = await Promise.all(engines.map((ask) => ask('POST', 'lease', { rejectedAccessToken: accessToken })))
  expect(renewals).toBe(3)
  expect(new Set(renewed.map((lease) => lease.accessToken)).size).toBe(1)
  expect(renewed[0]!.accessToken).not.toBe(accessToken)
})

test('a session that the platform has ended is over for all, and its keys are gone', async () => {
  const { engine, signIn, platform, log } = await createWorld()
  const auth = await signIn('Ada')
  const { revision } = await importAccount(engine(), auth)
  await fetch(`${platform.url}/api/auth/logout`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ refreshToken: auth.refreshToken }),
  })
  await engine()('POST', 'lease', { rejectedAccessToken: auth.accessToken })
  const status = await engine()('GET', 'status')
  expect(status).toMatchObject({ state: 'revoked', accountId: 'ada' })
  expect(status.revision).not.toBe(revision)
  expect(log.join()).toContain('ended')
  expect(log.join()).not.toContain('ridavuz_')
})

test.each([400, 403, 404, 410])('an answer of %i from somebody in between ends no session', async (status) => {
  const { engine, signIn, clock } = await createWorld()
  const { revision } = await importAccount(engine(), await signIn('Ada'))
  await clock.advance(900_000)
  const spy = vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(new Response('<h1>Not here</h1>', { status }))
  onTestFinished(() => spy.mockRestore())
  const ask = engine()
  const lease = await ask('POST', 'lease', {})
  expect(lease).toMatchObject({ state: 'offline_cached', revision })
  expect(lease).not.toHaveProperty('accessToken')
  await clock.advance(5_000)
  expect(await ask('POST', 'lease', {})).toMatchObject({ state: 'authenticated', accessToken: expect.any(String) })
})

test('a session that ends while its person signs in again doesn’t end that sign-in', async () => {
  const { engine, signIn, platform } = await createWorld()
  const ask = engine()
  const old = await signIn('Ada')
  const { revision } = await importAccount(ask, old)
  const claim = await ask('POST', 'claim', { expectedRevision: revision })
  await fetch(`${platform.url}/api/auth/logout`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ refreshToken: old.refreshToken }),
  })
  await ask('POST', 'lease', { rejectedAccessToken: old.accessToken })
  expect(await ask('GET', 'status')).toMatchObject({ state: 'revoked', importAllowed: true })
  const auth = await signIn('Ada')
  const imported = await ask('POST', 'import', { expectedRevision: claim.revision, auth, replaceExisting: true })
  expect(imported).toMatchObject({ status: 200, state: 'authenticated' })
})

test('the keyring’s password is asked for once, and after a refusal only when somebody signs in', async () => {
  const folder = temporaryFolder()
  const clock = createTestClock()
  const questions: { timeLimit?: number; answer(said: { output?: string; errors?: string }): void }[] = []
  const program = ({ timeLimit }: ProgramStart) =>
    new Promise<ProgramEnded>((done) => {
      const answer = ({ output = '', errors = '' }) => done({ output: Buffer.from(output), errors } as ProgramEnded)
      questions.push({ timeLimit, answer })
    })
  const box = () => createBox({ run: { program }, clock, folder, asFile: false })
  const asked = (times: number) =>
    vi.waitFor(async () => {
      await clock.advance(250)
      expect(questions).toHaveLength(times)
    })
  const [one, two] = [box(), box()]

  // Not there yet: it may come later.
  const early = one.open('sealed')
  await asked(1)
  questions[0]!.answer({ errors: 'Error: Platform failure: DBus error: nobody' })
  expect(await early).toBe(null)
  expect(await one.open('sealed')).toBe(null)
  // Whoever puts the clock right holds nothing up.
  clock.set(clock.now() - 7_200_000)
  await clock.advance(10_000)

  const opened = [one.open('sealed'), one.open('sealed'), two.open('sealed')]
  await asked(2)
  await clock.advance(300_000)
  expect([questions.length, questions[1]!.timeLimit]).toEqual([2, 600_000])
  questions[1]!.answer({ errors: 'Error: Couldn’t access platform storage: unlock prompt was dismissed' })
  // The other Engine, which waits for its turn, doesn't ask after that.
  const turning = setInterval(() => void clock.advance(250), 1)
  expect(await Promise.all(opened)).toEqual([null, null, null])
  clearInterval(turning)
  await clock.advance(3_600_000)
  expect([await one.open('sealed'), await two.open('sealed'), questions.length]).toEqual([null, null, 2])
  // Who comes later asks once more.
  clock.set(clock.now() - 7_200_000)
  const late = box().open('sealed')
  await asked(3)
  questions[2]!.answer({ errors: 'Error: Couldn’t access platform storage: unlock prompt was dismissed' })
  expect(await late).toBe(null)

  const kept = two.seal('kept', true)
  await asked(4)
  questions[3]!.answer({ output: randomBytes(32).toString('base64') })
  expect(await two.open(await kept)).toBe('kept')
  // Unlocked for one, unlocked for all.
  void one.open(await kept)
  await asked(5)
})

test('without a keyring nothing is kept but what opens only this computer', async () => {
  const { engine, signIn, settings } = await createWorld({ backend: '' })
  const auth = await signIn('Ada')
  expect(await importAccount(engine(), auth)).toMatchObject({ status: 200 })
  writeFileSync(settings, "platform_url = 'https://platform.test'")
  expect(await importAccount(engine(), auth)).toMatchObject({ status: 503, error: { code: 'no_keyring' } })
})

const has = (name: string) => findProgram(name, process.env.PATH ?? '')

test.skipIf(!(await has('gnome-keyring-daemon')) || !(await has('dbus-run-session')))(
  'the keyring locks what lies on the disk, for all Engines',
  async () => {
    const folder = temporaryFolder()
    mkdirSync(join(folder, 'run'), { mode: 0o700 })
    const places = { HOME: folder, XDG_DATA_HOME: join(folder, 'data'), XDG_RUNTIME_DIR: join(folder, 'run') }
    const script =
      'printf test | gnome-keyring-daemon --unlock --components=secrets >/dev/null 2>&1; echo "$DBUS_SESSION_BUS_ADDRESS"; read end'
    const session = spawn('dbus-run-session', ['--', 'sh', '-c', script], {
      env: { PATH: process.env.PATH, ...places },
      stdio: ['pipe', 'pipe', 'ignore'],
    })
    onTestFinished(() => void session.stdin.end())
    const address = await new Promise<string>((found) => session.stdout.once('data', (line) => found(`${line}`.trim())))
    const environment = { PATH: process.env.PATH, DBUS_SESSION_BUS_ADDRESS: address, ...places }
    const box = () =>
      createBox({
        run: createRun({ environment, keys: [], hidden: [] }),
        clock: createTestClock(),
        folder: join(folder, 'account'),
        asFile: false,
      })
    const sealed = await box().seal('kept', true)
    expect(Buffer.from(sealed, 'base64').toString('latin1')).not.toContain('kept')
    expect(await box().open(sealed)).toBe('kept')
    expect(await box().open(`${sealed.slice(0, -8)}AAAAAAAA`)).toBe(null)
  },
)
