/** A person's computer and a cloud, between which conversations move. */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Placement } from '#core/engine/placements.ts'
import { signInAs } from '#platform/testing/person.ts'
import { cloudOf } from './cloud.ts'
import { startEngine } from './engine.ts'
import { placeForTest } from './forTest.ts'
import { until } from './processes.ts'

/** A person's computer and a cloud, without a window. */
export async function twoPlaces() {
  const place = placeForTest()
  const { start: startCloud } = await cloudOf(place, { log() {} })
  // The cloud starts first, because the file below needs its address.
  const first = await startCloud()
  const own = join(place.root, 'platform.toml')
  writeFileSync(own, `platform_url = "${first.url}"\n`)
  // Added to the place's own environment before the place is handed to startEngine.
  Object.assign(place.environment, { RIDAVUZ_PLATFORM_FILE: own, RIDAVUZ_SECRET_BACKEND: 'file' })

  const project = join(place.root, 'tidepool')
  mkdirSync(project)
  // Throws when git fails. The newline at the end of its output is cut off.
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project, encoding: 'utf8' }).trim()
  const write = (name: string, text: string) => writeFileSync(join(project, name), text)
  git('init', '--quiet', '--initial-branch=main')
  // Set in this repository, so that the commit doesn't depend on who is configured on the machine.
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@ridavuz.test')
  for (const name of ['kept', 'gone', 'changed']) write(name, name)
  write('.gitignore', 'secret\n')
  git('add', '.')
  git('commit', '--quiet', '-m', 'First')
  // From here on each file differs from the commit in its own way: gone is deleted and that is
  // staged, changed differs only on disk, staged is in the index but not committed, new is
  // untracked, and secret is ignored. Only kept and .gitignore stay as committed.
  git('rm', '--quiet', 'gone')
  write('changed', 'changed here')
  write('staged', 'staged')
  git('add', 'staged')
  write('new', 'new')
  write('secret', 'stays')

  const engine = await startEngine(place, project)
  // Uses the same place and project again; the engine in the answer remains the first one.
  const startAgain = () => startEngine(place, project)
  const bundle = await signInAs('Ada', first.url)
  // Each step names the revision it builds on: the claim takes the one from the status, the import
  // the one that the claim answered. Their order can't change.
  const { revision } = await engine.request<{ revision: string }>('GET', '/v1/account/status')
  const claimed = await engine.request<{ revision: string }>('POST', '/v1/account/claim', {
    expectedRevision: revision,
  })
  await engine.request('POST', '/v1/account/import', { expectedRevision: claimed.revision, auth: bundle })

  // Signs in once more, so that these calls carry a session of their own and not the bundle given
  // to the engine.
  const session = await signInAs('Ada', first.url)
  /** As a page of the cloud conversation. */
  async function cloud(method: string, path: string, body?: object) {
    const headers = { authorization: `Bearer ${session.accessToken}`, 'content-type': 'application/json' }
    // Without a body the spread adds nothing, as a GET requires.
    const answer = await fetch(first.url + path, { method, headers, ...(body && { body: JSON.stringify(body) }) })
    // biome-ignore lint/suspicious/noExplicitAny: each question knows its answer
    return (await answer.json()) as any
  }
  const { environments } = await cloud('GET', '/api/environments')
  return { project, git, engine, startAgain, cloud, first, startCloud, environment: environments[0].id as string }
}

export type Places = Awaited<ReturnType<typeof twoPlaces>>

/**
 * Null while the conversation has no placement.
 */
export const placementOf = async ({ engine }: Pick<Places, 'engine'>, thread: string) =>
  (await engine.request<{ placement: Placement | null }>('GET', `/v1/placements?thread_id=${thread}`)).placement

/**
 * No placement counts as not there yet, so this can be asked early. It waits up to 60 seconds
 * instead of the usual 20, then throws with the state it missed.
 */
export const arrived = (places: Pick<Places, 'engine'>, thread: string, state: string) =>
  until(`it is ${state}`, async () => (await placementOf(places, thread))?.state === state, 60_000)
