/*
 * Starts a whole platform in a temporary folder and works on it with the real git command over
 * HTTP, as two people with keys of their own. Ada clones her first repository, pushes its commit
 * to a name that doesn't exist yet, and finds the new repository among the bindings. Then Ben and
 * unknown keys try the same places and must fail. The steps build on each other: the last count
 * holds only if the refused pushes created nothing.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { startPlatform } from '#platform/platform.ts'
import { callerFor, signInAs } from '#platform/testing/person.ts'
import { gitKey } from '#core/git/key.ts'

const run = promisify(execFile)

test('whatever somebody pushes under their own name is theirs alone, and an environment can have it', async () => {
  const own = mkdtempSync(join(tmpdir(), 'code-host-'))
  onTestFinished(() => rmSync(own, { recursive: true }))
  const platform = await startPlatform({ folder: join(own, 'platform') })
  onTestFinished(() => platform.stop())
  const { url } = platform
  // Runs git with one person's key and rejects when git fails. `HOME` lies in the temporary folder
  // to keep out the settings of whoever runs the test, and without a prompt a refused key fails at
  // once instead of waiting for a password.
  const git = async (key: string, folder: string, ...args: string[]) => {
    const env = { ...process.env, GIT_TERMINAL_PROMPT: '0', HOME: own, ...gitKey(url, key) }
    const { stdout } = await run('git', ['-C', folder, ...args], { env })
    return stdout.trim()
  }
  const [ada, ben] = [await signInAs('Ada', url), await signInAs('Ben', url)].map(({ accessToken }) => accessToken)
  const asAda = await callerFor('Ada', url)
  const bound = async () => (await asAda('GET', '/api/integrations/github/bindings')).bindings
  expect(await bound()).toEqual([{ repo: 'ada/harbour-lights', installationId: 'ada', account: 'ada' }])

  await git(ada!, own, 'clone', '-q', `${url}/git/ada/harbour-lights.git`, 'copy')
  const copy = join(own, 'copy')
  // Only this branch is pushed to the new repository, so the later clone can't find a `main` there
  // and has to begin with `deep`.
  await git(ada!, copy, 'switch', '-qc', 'deep')
  writeFileSync(join(copy, 'big'), Buffer.alloc(3_000_000, 'a long line\n'))
  await git(ada!, copy, 'add', '.')
  await git(ada!, copy, '-c', 'user.name=Ada', '-c', 'user.email=a@b', 'commit', '-qm', 'Add')
  // The push itself creates `Mine`. The second target lies outside the branches and has to be
  // accepted too.
  await git(ada!, copy, 'push', '-q', `${url}/git/ada/Mine.git`, 'HEAD:deep', 'HEAD:refs/moves/one')
  expect((await bound()).map(({ repo }: { repo: string }) => repo)).toEqual(['ada/Mine', 'ada/harbour-lights'])
  // Spelled with other capitals than the repository, which must be found all the same and answered
  // under its own name.
  const body = { installationId: 'ada', repo: 'Ada/mine' }
  expect((await asAda('POST', '/api/integrations/github/bindings', body)).binding.repo).toBe('ada/Mine')
  // Nobody has named the branch that it begins with.
  await git(ada!, own, 'clone', '-q', `${url}/git/ada/Mine.git`, 'again')
  expect(await git(ada!, join(own, 'again'), 'branch', '--show-current')).toBe('deep')

  const mine = `${url}/git/ada/Mine.git`
  for (const key of [ben!, 'nobody', '']) await expect(git(key, copy, 'ls-remote', mine)).rejects.toThrow()
  await expect(git(ben!, copy, 'push', '-q', `${url}/git/ada/other.git`, 'deep')).rejects.toThrow()
  // The encoded slash keeps `..%2fada` one segment, so three names stand before `.git` where the
  // server's pattern takes two.
  await expect(git(ben!, copy, 'push', '-q', `${url}/git/ben/..%2fada/Mine.git`, 'deep')).rejects.toThrow()
  expect((await bound()).length).toBe(2)
})
