/*
 * Runs the application against a local platform that can be made to fail, then searches what the
 * host wrote and showed for the ends of each secret it handled. A proxy in front of the platform
 * collects secrets from the traffic into one shared map, and the test adds the Engine's keys to
 * the same map. Failures are armed one at a time, before the request that should meet them. The
 * files are read only after the host has quit, whereas page states and the diagnostics dialog must
 * be read before that. The closing checks show that the search can find a key and that the
 * failures left their traces.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { startPlatform } from '#platform/platform.ts'
import { signIn, withPlatform } from './helpers/account.ts'
import { engineAfterLines } from './helpers/engine.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import { until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'

/** Each secret, with what it is. */
type Secrets = Map<string, string>

const modelKey = 'sk-onlyforthistest0123456789'
const password = 'correct-horse-battery'
/**
 * Only values of at least 20 characters count, so a plain `"state":"unavailable"` is not taken for
 * a secret. The g flag is required by `matchAll`.
 */
const secretFields = /"(accessToken|refreshToken|codeVerifier|attemptId|state|nonce|code)":"([^"]{20,})"/g

/** The local platform behind a door that notes every secret that passes, and that fails when it is told to. */
async function watchedPlatform(secrets: Secrets) {
  const platform = await startPlatform()
  const failures = new Map<string, number | 'hang up'>()
  // Hands the body back unchanged, so that it can be wrapped around a text in passing. The map is
  // keyed by the value: a secret seen twice stays one entry, under the name it had last.
  const note = (body: string) => {
    for (const [, name, value] of body.matchAll(secretFields)) secrets.set(value!, name!)
    return body
  }
  const door = createServer(async (request, response) => {
    const { method, url = '', headers } = request
    const body = note(await text(request))
    const failure = failures.get(url)
    // Taken out before it is acted on, so a failure meets one request and the next to the same
    // address goes through.
    failures.delete(url)
    if (failure === 'hang up') return void response.destroy()
    // A careless service repeats what it was sent.
    if (failure) return void response.writeHead(failure).end(JSON.stringify({ error: { message: `No: ${body}` } }))
    // Only the authorization header is passed on from the request. An empty body becomes
    // undefined, because `fetch` refuses a body on a GET.
    const answer = await fetch(platform.url + url, {
      method,
      headers: { 'content-type': 'application/json', authorization: headers.authorization ?? '' },
      body: body || undefined,
    })
    // The answer is noted before it is sent, so a new token is in the map before the host can
    // write it anywhere.
    response.writeHead(answer.status, { 'content-type': 'application/json' }).end(note(await answer.text()))
  })
  await new Promise<void>((ready) => door.listen(0, '127.0.0.1', ready))
  onTestFinished(async () => {
    door.closeAllConnections()
    door.close()
    await platform.stop()
  })
  // `set` needs its map as `this`, hence the bind. The key is the path as requested, with any
  // query.
  return { url: `http://127.0.0.1:${(door.address() as AddressInfo).port}`, failOnce: failures.set.bind(failures) }
}

function filesIn(folder: string) {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' })
  // A file may vanish between the listing and this look at it; it then counts as no file instead
  // of throwing.
  const files = names.filter((name) => statSync(join(folder, name), { throwIfNoEntry: false })?.isFile())
  // Latin-1 turns each byte into one character, so databases and other binary files can be
  // searched for ASCII text too.
  return Object.fromEntries(files.map((name) => [name, readFileSync(join(folder, name), 'latin1')]))
}

/** Looks for the ends: a text that was cut, or only partly cleaned, still gives too much away. */
const leaks = (secrets: Secrets, written: Record<string, string>) =>
  Object.entries(written).flatMap(([where, all]) =>
    [...secrets].flatMap(([secret, what]) =>
      [secret.slice(0, 24), secret.slice(-16)].some((end) => all.includes(end)) ? [`${what} in ${where}`] : [],
    ),
  )

test('whatever fails, nothing that the host writes or tells holds a key, a token or a password', async () => {
  const secrets: Secrets = new Map([
    [modelKey, 'model key'],
    [password, 'password'],
  ])
  const place = placeForTest()
  const platform = await watchedPlatform(secrets)
  const [keys, broken] = [join(place.root, 'keys'), join(place.root, 'broken')]
  // At each start these lines add the Engine's token to one file, blurt secrets on stderr, and end
  // with 1 once the other file exists. That last line lets the test forbid a restart later.
  const talkativeEngine = engineAfterLines(
    place,
    `echo "$RIDAVUZ_RUNTIME_TOKEN" >> '${keys}'
    echo "Error: blurted $RIDAVUZ_RUNTIME_TOKEN and ${modelKey} at postgres://ada:${password}@db" >&2
    if [ -e '${broken}' ]; then exit 1; fi`,
  )
  const application = await startForTest(place, {
    environment: { ...withPlatform(place, platform.url), ...talkativeEngine },
  })
  const { page } = application
  const host = await page.evaluateHandle(() => (globalThis as unknown as PageGlobals).ridavuz)
  // The array stays in the page and the handle points to it, so states pushed later are in it when
  // it is read near the end.
  const pushed = await host.evaluateHandle((host) => {
    const states: HostState[] = []
    host.onState((state) => states.push(state))
    return states
  })
  const window = windowOf(page)
  await window.trust()
  await window.talk('list')

  // A sign-in that fails at its last step, and one that works.
  platform.failOnce('/api/desktop/auth/token', 400)
  expect(await signIn(page, place, 'Ada')).toMatchObject({ signedIn: false })
  expect(await signIn(page, place, 'Ada')).toMatchObject({ signedIn: true })

  // A key that is refused and renewed, and a request that gets no answer.
  const answers: unknown[] = []
  // The 401 is used up by the first try, so a repeated request can end in 200. A connection that
  // is cut comes back to the page as 503.
  for (const [failure, status] of [
    [401, 200],
    ['hang up', 503],
  ] as const) {
    platform.failOnce('/api/me', failure)
    const answer = await host.evaluate((host) => host.request({ target: 'platform', method: 'GET', path: '/api/me' }))
    expect(answer.status).toBe(status)
    answers.push(answer)
  }

  // A page tells of failures in whose words all of them stand.
  const engine = await application.engine()
  secrets.set(engine.token, 'Engine key')
  // Picks `accessToken` and `refreshToken` values by their last word. The failed sign-in was
  // answered at the door and brought none, so the second sign-in and the renewal make two pairs,
  // four in all.
  const platformKeys = [...secrets].flatMap(([secret, what]) => (what.endsWith('Token') ? [secret] : []))
  expect(platformKeys, 'two pairs').toHaveLength(4)
  await host.evaluate(
    async (host, words) => {
      console.error(`[ridavuz] page logged ${words}`)
      await host.noteFailure('turn', `page noted ${words}`)
    },
    [engine.token, modelKey, `password=${password}`, ...platformKeys].join(' '),
  )

  // The Engine dies, and no other one starts.
  const inRecord = leaks(secrets, filesIn(join(place.userData, 'engines')))
  // The file must be there before the kill, or the next Engine would start as usual.
  writeFileSync(broken, '')
  process.kill(engine.pid, 'SIGKILL')
  await until('the host gives up', () =>
    host.evaluate(async (host) => (await host.state()).engine.state === 'unavailable'),
  )
  // Each attempt to start left its token here, so the keys of Engines that never came up are
  // searched for as well.
  for (const key of readFileSync(keys, 'utf8').trim().split('\n')) secrets.set(key, 'Engine key')

  await host.evaluate((host) => void host.copyDiagnostics())
  const dialog = await application.dialog('message')
  await dialog.getByText('Ridavuz diagnostics').waitFor()
  const diagnostics = (await dialog.locator('body').textContent())!
  const states = JSON.stringify(await pushed.jsonValue())
  // Quitting comes before the files are read, so what is written on the way out is searched too.
  expect(await application.quit()).toBe(0)

  const files = filesIn(place.userData)
  const output = application.output()
  expect(leaks(secrets, { ...files, output, states, diagnostics, answers: JSON.stringify(answers) })).toEqual([])

  // The search means something: it finds a key where one belongs, and each place was reached by its failure.
  expect(inRecord).toEqual([expect.stringMatching(/^Engine key in engine-/)])
  expect([...secrets.values()]).toEqual(expect.arrayContaining(['code', 'codeVerifier', 'state', 'nonce']))
  const reports = Object.keys(files).filter((name) => name.startsWith('diagnostics/reports/'))
  expect(reports.map((name) => files[name]).join()).toContain('blurted')
  expect(states).toContain('"state":"unavailable"')
  for (const words of ['sign-in exchange', 'platform GET /api/me']) expect(output).toContain(words)
  for (const words of ['blurted', 'page logged', 'page noted']) {
    expect(files['diagnostics/problems.json']).toContain(words)
    expect(diagnostics).toContain(words)
  }
})
