/*
 * Checks how plugins arrive from elsewhere: as an archive, as a package and as a repository.
 * Downloads go to a fake fetch that answers from a table of addresses, which each test fills
 * before it installs. Git runs for real, and its settings in the home folder turn web addresses
 * into a local repository. A host has to be allowed before anything comes from it, so most tests
 * do that first, or check the refusal that comes without it.
 */
import { createHash } from 'node:crypto'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { packTar } from 'modern-tar'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createWorld, type World } from './testing/world.ts'

type Entry = Parameters<typeof packTar>[0][number]

/**
 * The size is counted in characters but a tar header wants bytes, so bodies here have to be plain
 * ASCII.
 */
const file = (name: string, body: string): Entry => ({ header: { name, size: body.length, type: 'file' }, body })
const archive = async (...entries: Entry[]) => gzipSync(await packTar(entries))

let world: World
/** What there is elsewhere, by its address. */
let there: Record<string, Uint8Array | string>
let asked: string[]
beforeEach(() => {
  there = {}
  asked = []
  world = createWorld({
    fetch: async (url) => {
      asked.push(`${url}`)
      const found = there[`${url}`]
      // A text that starts with “https:” is a redirect to that address; other content is the body,
      // and an address without an entry gives 404.
      if (typeof found === 'string' && found.startsWith('https:')) {
        return new Response(null, { status: 302, headers: { location: found } })
      }
      return new Response(found as BodyInit, { status: found ? 200 : 404 })
    },
  })
})
afterEach(() => world.end())

const install = (source: string) => world.ask('POST plugins/install', { source })
const allow = (host: string) => world.ask('POST /v1/network/allow', { host })

it('asks about every host on the way, and remembers the answer', async () => {
  there['https://one.example/pad.tgz'] = 'https://two.example/pad.tgz'
  there['https://two.example/pad.tgz'] = await archive(file('pad-main/plugin.json', '{"name":"pad"}'))
  // The first round stops at one.example. With that allowed, the second follows the redirect and
  // stops at two.example, so a yes to one host doesn't cover the next.
  for (const host of ['one.example', 'two.example']) {
    expect(await install('https://one.example/pad.tgz')).toMatchObject({
      ...{ status: 403, body: { error: { code: 'network_approval_required', host } } },
    })
    expect(await allow(host)).toMatchObject({ status: 200 })
  }
  expect(await install('https://one.example/pad.tgz')).toMatchObject({ body: { name: 'pad', outcome: 'installed' } })
  expect(await allow('one.example/pad')).toMatchObject({ status: 400 })
  // The host is allowed by now, so it is the missing encryption that gets this refused.
  expect(await install('http://one.example/pad.tgz')).toMatchObject({ status: 400 })
})

it('unpacks a package as its registry has it, and runs nothing of it', async () => {
  // The slash in a scoped name has to be encoded, or the registry's address would have one part
  // too many.
  const about = 'https://registry.npmjs.org/@me%2Fpad/1.0.0'
  const tarball = 'https://registry.npmjs.org/pad.tgz'
  // Would leave a file in the home folder if the install script ever ran; its absence is checked
  // below.
  const scripts = JSON.stringify({ scripts: { install: `touch ${world.at.home}/ran` } })
  const packed = await archive(file('package/plugin.json', '{"name":"pad"}'), file('package/package.json', scripts))
  const integrity = `sha512-${createHash('sha512').update(packed).digest('base64')}`
  there[tarball] = packed
  there[about] = JSON.stringify({ dist: { tarball, integrity } })
  await allow('registry.npmjs.org')
  expect(await install('npm:@me/pad@1.0.0')).toMatchObject({ status: 200, body: { name: 'pad' } })
  expect(existsSync(join(world.at.home, 'ran'))).toBe(false)
  // The archive changes while the registry still gives the sum of the old one, so the package
  // counts as damaged.
  there[tarball] = await archive(file('package/plugin.json', '{"name":"pad","version":"2"}'))
  expect(await install('npm:@me/pad@1.0.0')).toMatchObject({ status: 502 })
})

it.each<[string, Entry]>([
  ['a way out', file('../../../../out', 'x')],
  ['a full path', file('/var/tmp/ridavuz-test-out', 'x')],
  ['a link', { header: { name: 'a', size: 0, type: 'symlink', linkname: '/etc' } }],
])('refuses an archive with %s', async (_, entry) => {
  // The manifest is in order, so the other entry alone has to get the whole archive refused.
  there['https://one.example/bad.tgz'] = await archive(file('plugin.json', '{"name":"bad"}'), entry)
  await allow('one.example')
  expect(await install('https://one.example/bad.tgz')).toMatchObject({ status: 422 })
  expect((await world.ask('GET plugins')).body).toEqual({ plugins: [] })
  expect(existsSync('/var/tmp/ridavuz-test-out')).toBe(false)
})

it('clones a repository, without its history, links or modules', async () => {
  const { git, write, home, folder } = world.at
  write('plugin.json', '{"name":"pad"}')
  await git('init')
  await git('add', '.')
  await git('commit', '-m', 'First')
  // Git reads this address from the local folder, yet the install below is first refused: the host
  // is asked about before git starts.
  writeFileSync(join(home, '.gitconfig'), `[url "${folder}"]\ninsteadOf = https://github.com/me/pad.git\n`)
  expect(await install('github:me/pad')).toMatchObject({ status: 403, body: { error: { host: 'github.com' } } })
  await allow('github.com')
  expect(await install('github:me/pad')).toMatchObject({ status: 200, body: { name: 'pad' } })
  const { path } = (await world.ask('GET plugins/pad')).body
  expect([existsSync(join(path, 'plugin.json')), existsSync(join(path, '.git'))]).toEqual([true, false])
  // Another spelling of the same repository brings the same files, so nothing is installed twice.
  expect(await install('https://github.com/me/pad')).toMatchObject({ status: 200, body: { outcome: 'unchanged' } })
  expect(await install('github:me/other')).toMatchObject({ status: 502 })

  // The address git asks first. The redirect is looked up with this ending, which is then cut off
  // to get the repository's new place.
  const refs = '/info/refs?service=git-upload-pack'
  there[`https://github.com/me/moved.git${refs}`] = `https://two.example/pad.git${refs}`
  // Only the new place leads to the local repository now, so the clone works only if git is given
  // the address after the redirect.
  writeFileSync(join(home, '.gitconfig'), `[url "${folder}"]\ninsteadOf = https://two.example/pad.git\n`)
  expect(await install('github:me/moved')).toMatchObject({ status: 403, body: { error: { host: 'two.example' } } })
  await allow('two.example')
  // The files have come, but their manifest says “pad”, a name that the plugin from the other
  // address already holds.
  expect(await install('github:me/moved')).toMatchObject({ status: 409, body: { error: { code: 'name_taken' } } })
}, 90_000)
