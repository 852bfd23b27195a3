/*
 * Starts a whole platform in a temporary folder and speaks to it over HTTP, as a page would, for
 * all tests but the last, which gives text straight to `createLog`. Set-ups go on after the
 * request that began them has been answered, so the tests poll until a line or a state appears.
 * The long first test depends on its order: each step builds on the runs, the computer and the
 * kept copy that the steps before it left. What is expected is often a count of runs, because a
 * new run shows that a home was made anew and not copied.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { askGit } from '#platform/codeHost/git.ts'
import { createRunTask } from '#platform/computers/sandbox.ts'
import { startPlatform } from '#platform/platform.ts'
import { callerFor } from '#platform/testing/person.ts'
import { testCloud } from '#tests/helpers/cloud.ts'
import { createLog, type Line } from './log.ts'

/**
 * Goes in as a secret variable, and is later looked for in the log and in the files of the
 * database.
 */
const secret = 'swordfish-under-the-pier'

test('a script of 200 lines fails in line 120: its log says so, it is mended, and the next computer is ready', async () => {
  const cloud = await testCloud()
  const { url } = await cloud.start()
  const ada = await callerFor('Ada', url)
  const lines = Array.from({ length: 200 }, (_, at) => `echo step ${at + 1}`)
  lines[4] = 'test -f lights.js && echo "$TOKEN" > token'
  lines[9] = 'echo "the token is $TOKEN"'
  const wrong = lines.with(119, 'if ! cat nothing; then exit 7; fi')
  // Joined with `\r\n`, which the set-up has to turn into `\n`; otherwise bash would take the `\r`
  // as part of each line.
  const form = (script: string[]) => ({
    ...{ name: 'Harbour', repositories: [{ repo: 'ada/harbour-lights' }], setup: { script: script.join('\r\n') } },
    variables: { set: { TOKEN: { value: secret, secret: true } }, clear: [] },
  })
  await ada('GET', '/api/integrations/github/bindings')
  const { environment } = await ada('POST', '/api/environments', form(wrong))
  const tests = `/api/environments/${environment.id}/setup-tests`
  /** As a page reads it: until it has ended and nothing more comes. */
  async function logOf(run: string) {
    const all: (Line & { n: number })[] = []
    for (let next = 0; ; ) {
      const page = await ada('GET', `${tests}/${run}?after=${next}`)
      all.push(...page.lines)
      next = page.next
      // An empty page alone proves nothing while the run goes on, and a run that has ended may
      // have more lines than one page holds. Only both together are the end.
      if (page.lines.length === 0 && page.run.state !== 'running') return { run: page.run, lines: all }
    }
  }

  const key = { 'idempotency-key': 'the-first-test' }
  const body = { ...form(wrong), euComputeOptIn: true }
  const { run, status } = await ada('POST', tests, body, key)
  expect([status, run.state, run.revision]).toEqual([202, 'running', 1])
  // The same body without the key is a new test and is refused, as the first is still running.
  // With the key, the next line gets the first run back.
  expect(await ada('POST', tests, body)).toMatchObject({ error: { code: 'environment_setup_test_running' } })
  expect((await ada('GET', tests, undefined, key)).run.id).toBe(run.id)
  const failed = await logOf(run.id)
  const reason = 'The setup script stopped in line 120 with exit code 7.'
  expect(failed.run).toMatchObject({ state: 'failed', exitCode: 7, phase: 'setup_script', reason })
  const words = failed.lines.map(({ text }) => text)
  // The reason is not only a field of the run but also the last line of its log.
  expect(words.at(-1)).toBe(reason)
  // `step 119` shows that the script went on up to the line before the wrong one, and the message
  // of `cat` that errors are logged too.
  const told = ['the token is [redacted]', 'step 119', 'cat: nothing: No such file or directory']
  expect(words).toEqual(expect.arrayContaining(told))

  // A computer that was to be set up like this doesn't begin, and its log is there as well.
  const { id, computerId } = await ada('POST', '/v1/threads', { computer: { environmentId: environment.id } })
  const start = () => ada('POST', `/api/computers/${computerId}/start`, {})
  expect(await start()).toMatchObject({ status: 500, error: { code: 'computer_vm_setup_failed' } })
  // Two runs with the same reason: the test, and the start of the computer, which ran the script
  // again because a failed test leaves no copy.
  expect((await ada('GET', tests)).runs.map((one: { reason: string }) => one.reason)).toEqual([reason, reason])

  // Saves the script without the mistake; `if-match` names revision 1, the one that the tests
  // above ran with.
  await ada('PATCH', `/api/environments/${environment.id}`, form(lines), { 'if-match': '"1"' })
  // The same computer as before. Its failed start left no home, so this one sets it up from the
  // beginning.
  expect(await start()).toMatchObject({ status: 200 })
  const home = join(cloud.folder, 'computers', computerId, 'home')
  // In the home stands the real value, with the line break of `echo`; only the log hides it.
  expect(readFileSync(join(home, 'project/harbour-lights/token'), 'utf8')).toBe(`${secret}\n`)
  const turn = { kind: 'turn', request: { prompt: 'hello', operation_key: 'one' } }
  await ada('POST', `/v1/threads/${id}/computer`, { operation: turn })
  // A turn is answered later than the request that asks for it. Its workspace is the checkout
  // itself, as there is just one repository.
  await vi.waitFor(async () => {
    const { result } = await ada('GET', `/v1/threads/${id}/computer`)
    expect([result.thread.workspace, result.items.at(-1)?.detail]).toEqual([
      join(home, 'project/harbour-lights'),
      'You said: hello',
    ])
  })

  // The next one begins where this one began, until somebody pushes.
  const next = async () => {
    const { computerId } = await ada('POST', '/v1/threads', { computer: { environmentId: environment.id } })
    expect(await ada('POST', `/api/computers/${computerId}/start`, {})).toEqual({ status: 200 })
    const checkout = join(cloud.folder, 'computers', computerId, 'home/project/harbour-lights')
    // The token shows that the home is complete, and the number of runs whether the script had to
    // run for it.
    return [readFileSync(join(checkout, 'token'), 'utf8'), (await ada('GET', tests)).runs.length]
  }
  const outlook = async () => {
    const { environments } = await ada('GET', '/api/environments')
    return environments.find(({ id }: { id: string }) => id === environment.id).warmStart.state
  }
  // Three runs: two that failed and the one that succeeded. This computer adds none, because it
  // began with a copy. The outlook is asked before the computer starts, since both are awaited in
  // this order.
  expect([await outlook(), await next()]).toEqual(['ready', [`${secret}\n`, 3]])
  const code = join(cloud.folder, 'repositories/ada/harbour-lights.git')
  // A commit on top of `main` that changes no file. The new hash alone has to make the kept copy
  // stale.
  const commit = 'commit refs/heads/main\ncommitter A <a@b> 1 +0000\ndata 1\nx\nfrom refs/heads/main^0\n'
  expect(await askGit(code, ['fast-import', '--quiet'], commit)).not.toBeNull()
  // The copy no longer fits, so the script runs a fourth time.
  expect([await outlook(), await next()]).toEqual(['stale', [`${secret}\n`, 4]])

  // Takes in whatever files SQLite keeps beside the database under the same beginning of the name.
  // As `latin1` each byte is one character, so the secret would be found in the midst of binary
  // data.
  const kept = readdirSync(cloud.folder).filter((name) => name.startsWith('platform.db'))
  for (const name of kept) expect(readFileSync(join(cloud.folder, name), 'latin1')).not.toContain(secret)
}, 60_000)

test('a set-up ends when it takes too long, and with the platform', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // With this clock half an hour passes at once, while the script itself really sleeps.
  const clock = createTestClock(Date.now())
  const run = await createRunTask(process.env)
  // Both starts use the same folder, so the second platform finds what the first one stored.
  const start = () => startPlatform({ folder, run, clock, accessMs: 86_400_000 })
  const first = await start()
  const ada = await callerFor('Ada', first.url)
  const { environment } = await ada('POST', '/api/environments', { name: 'Long' })
  const tests = `/api/environments/${environment.id}/setup-tests`
  const begin = async () => {
    const { run } = await ada('POST', tests, { setup: { script: 'echo begun\nsleep 1000000' } })
    // Waits until the script has written something. Otherwise the clock or the stop could come
    // before it runs at all.
    await expect.poll(async () => JSON.stringify(await ada('GET', `${tests}/${run.id}`))).toContain('begun')
  }
  const last = async (who = ada) => (await who('GET', tests)).runs[0]
  await begin()
  // One minute more than the thirty that a set-up may take.
  await clock.advance(31 * 60_000)
  const reason = 'It took longer than half an hour.'
  await expect.poll(last).toMatchObject({ state: 'timed_out', reason })
  expect((await ada('GET', `${tests}/${(await last()).id}`)).lines.at(-1).text).toBe(reason)
  await begin()
  await first.stop()
  const second = await start()
  onTestFinished(() => second.stop())
  const again = await callerFor('Ada', second.url)
  // These words come both from a set-up that is stopped with the platform and from a run that is
  // found unfinished at the next start.
  expect(await last(again)).toMatchObject({ state: 'failed', reason: 'It was cut off.' })
})

test('of an environment that is deleted while its setup is tried nothing stays', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const platform = await startPlatform({ folder, run: await createRunTask(process.env) })
  onTestFinished(() => platform.stop())
  const ada = await callerFor('Ada', platform.url)
  const variables = { set: { TOKEN: { value: secret, secret: true } }, clear: [] }
  const { environment } = await ada('POST', '/api/environments', { name: 'Short', variables })
  const path = `/api/environments/${environment.id}`
  const { run } = await ada('POST', `${path}/setup-tests`, { setup: { script: 'echo begun\nsleep 1000000' } })
  await expect.poll(async () => JSON.stringify(await ada('GET', `${path}/setup-tests/${run.id}`))).toContain('begun')
  expect(await ada('POST', `${path}/archive`)).toMatchObject({ environment: { variables: [], setup: { script: '' } } })
  // The home of a test lies in `setups` under the id of its run. It goes only once the script has
  // been stopped, hence the poll.
  await expect.poll(() => readdirSync(join(folder, 'setups'))).toEqual([])
  // Neither the run nor lines that its script wrote at the end may come back.
  expect(await ada('GET', `${path}/setup-tests`)).toMatchObject({ runs: [] })
})

test('a repository says how a computer is made ready for it, the same each time', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const platform = await startPlatform({ folder })
  onTestFinished(() => platform.stop())
  const ada = await callerFor('Ada', platform.url)
  await ada('GET', '/api/integrations/github/bindings')
  const ask = (query: string) => ada('GET', `/api/environments/setup-proposal?repo=ada/harbour-lights${query}`)
  // The asked repository is also among the selected ones. The other has a different last name, so
  // the checkout needs no owner in its path.
  const { proposal } = await ask('&selectedRepo=ada/harbour-lights&selectedRepo=ada/other')
  expect(proposal).toMatchObject({
    ...{ repo: 'ada/harbour-lights', branch: 'main', commitSha: expect.stringMatching(/^[0-9a-f]{40}$/) },
    checkoutPath: '/home/user/project/harbour-lights',
    commands: [{ phase: 'initialize', command: 'npm ci', source: 'package-lock.json' }],
  })
  expect(await ask('&branch=main')).toEqual({ status: 200, proposal })
  // Has to be looked up as the name of a branch and not reach git as an option.
  expect(await ask('&branch=--all')).toMatchObject({ status: 404 })

  const path = join(folder, 'repositories/ada/harbour-lights.git')
  const files = {
    'go.mod': '',
    '.ridavuz/worktrees.toml': 'setup = ["make ready"]',
    'package.json': '{"scripts":{"build":"x"}}',
  }
  // `data` wants the number of bytes; `text.length` is the same here because the contents are
  // plain ASCII.
  const entries = Object.entries(files).map(([name, text]) => `M 100644 inline ${name}\ndata ${text.length}\n${text}\n`)
  // Without a `from` the branch has no parent, so these three files are all that it holds, and no
  // lock file.
  const commit = `commit refs/heads/own\ncommitter A <a@b> 1 +0000\ndata 1\nx\n${entries.join('')}`
  expect(await askGit(path, ['fast-import', '--quiet'], commit)).not.toBeNull()
  const own = (await ask('&branch=own&selectedRepo=ben/harbour-lights')).proposal
  // Two repositories called `harbour-lights` need the owner in the path. `make ready` takes the
  // place of `npm install` and `go mod download`, but both checks stay.
  expect([own.checkoutPath, own.commands.map(({ command }: { command: string }) => command)]).toEqual([
    '/home/user/project/ada/harbour-lights',
    ['make ready', 'npm run build', 'go build ./...'],
  ])
})

test('a log keeps its beginning and its end, whole lines, and no secret that comes in two pieces', () => {
  const kept: string[] = []
  const log = createLog((lines) => kept.push(...lines.map(({ text }) => text)), [secret])
  // Ends after `swordfish`, without a line break, so nothing may be kept yet: hiding works on
  // whole lines.
  log.write(`a ${secret.slice(0, 9)}`, false)
  // The other stream has its own unfinished line. This one is whole and comes first, and doesn't
  // end up inside the secret.
  log.write('trouble\n', true)
  log.write(`${secret.slice(9)}\r\n10 %\r90 %\n\u{1b}[31mred\u{1b}[0m\n`, false)
  expect(kept).toEqual(['trouble', 'a [redacted]', '90 %', 'red'])
  log.write('x\n'.repeat(60_000), false)
  log.write('the end', false)
  log.end('It stopped.')
  expect(kept.slice(-3)).toEqual(['x', 'the end', 'It stopped.'])
  // 4 + 60,000 + 2 lines make 60,006. The first 40,000 and the last 500 are kept, with one line
  // between them that tells of the other 19,506: 40,501 in all.
  expect([kept.length, kept.at(-501)]).toEqual([40_501, '… 19506 lines are left out here …'])
})
