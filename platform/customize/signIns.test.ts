/*
 * Signs a person in to a test service, withdraws what it gave, and checks what becomes of the kept
 * sign-in when its token is renewed. Every request goes through `reach`, which hands token
 * requests to a function that each test swaps, so a test chooses the answer to a renewal while the
 * rest reaches the service.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startService } from '#engine/connectors/testing/service.ts'
import { systemClock } from '#core/clock.ts'
import { createSeal } from '#platform/store/seal.ts'
import { openStore } from '#platform/store/store.ts'
import { toolsOfServer } from './serverTools.ts'
import { createSignIns } from './signIns.ts'

/** Somebody who has signed in to a service that takes their token no more. */
async function withOldToken() {
  const service = await startService()
  onTestFinished(service.end)
  const store = openStore(null)
  onTestFinished(store.close)
  // A sign-in is kept only for a connection that has a row here, so without this one `finish`
  // would store nothing.
  store.run(`insert into connections (id, person, app, json) values ('one', 'ada', 'service', '{}')`)
  const { url } = service
  const world = { giveToken: fetch }
  // Looks up `world.giveToken` at each request, so a test can swap it after the sign-ins were
  // created.
  const reach: typeof fetch = (address, init) =>
    (String(address).endsWith('/token') ? world.giveToken : fetch)(address, init)
  const origin = () => 'http://platform.test'
  const signIns = createSignIns({ store, seal: createSeal(null), clock: systemClock, origin, reach })

  async function signIn() {
    const { authorizationUrl } = await signIns.start({ connection: 'one', person: 'ada', url })
    const { headers } = await fetch(authorizationUrl, { redirect: 'manual' })
    await signIns.finish(new URL(headers.get('location')!).searchParams)
  }
  await signIn()
  service.revoke()
  return {
    ...{ world, signIn },
    isThere: () => signIns.isThere('one'),
    token: () => signIns.authFor('one', url).token(),
    use: () => toolsOfServer({ url, reach, auth: signIns.authFor('one', url) }),
  }
}

const refuse = async () => new Response('No', { status: 403 })

test.each<[string, typeof fetch, boolean]>([
  ['no answer', () => Promise.reject(new TypeError('Nobody is there')), true],
  ['too many questions', async () => new Response('', { status: 429 }), true],
  ['a service that is being mended', async () => new Response('', { status: 503 }), true],
  ['a no without a reason', refuse, false],
  ['a no to the question', async () => Response.json({ error: 'invalid_request' }, { status: 400 }), false],
])('a sign-in outlasts only a service that is away: %s', async (_, answer, isKept) => {
  const { world, use, isThere } = await withOldToken()
  world.giveToken = answer
  await expect(use()).rejects.toThrow()
  expect(isThere()).toBe(isKept)
})

test.each([
  ['renewed', fetch],
  ['refused', refuse],
])('whoever signs in anew stays signed in when the old sign-in is %s after that', async (_, answer) => {
  const { world, signIn, use, token } = await withOldToken()
  let own: string | undefined
  // Stands in the middle of a renewal: the person signs in anew before the old request gets its
  // answer. The renewal then finds another sealed text than it began with, and neither keeps nor
  // forgets anything.
  world.giveToken = async (...asked) => {
    // Goes first, as the new sign-in asks for a token too and would otherwise land here again.
    world.giveToken = fetch
    await signIn()
    own = await token()
    return answer(...asked)
  }
  expect(await use()).toHaveLength(3)
  expect(own).toBeTruthy()
  expect(await token()).toBe(own)
})
