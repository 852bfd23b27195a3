/*
 * Signs Ada, Ben and Eva in to a test platform and lets Ada fill it with things that carry one
 * secret word. Ben joins her thread as a viewer, while Eva is invited to nothing. Once Ada's own
 * work has settled, a snapshot of what she can read is taken, and ten thousand requests with
 * random routes, ids, bodies and credentials follow. The test passes if no answer was wrong,
 * nothing was logged, and a second snapshot equals the first.
 */
import { expect, test } from 'vitest'
import { platformRoutes } from '#core/routes/platform.ts'
import { testCloud } from '#tests/helpers/cloud.ts'
import { signInAs } from './testing/person.ts'

const secret = 'lighthouse'

/** The same numbers in every run. */
function dice(seed: number) {
  let state = seed
  const roll = (sides: number) => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    // The shift by zero makes the signed number unsigned, so the quotient is at least 0 and below
    // 1 and the index stays inside the list: with six sides, 2 ** 31 gives 0.5 and then 3.
    return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32) * sides)
  }
  // The list must not be empty: its roll would be 0, and the result undefined in spite of the
  // type.
  return <One>(from: readonly One[]) => from[roll(from.length)]!
}

test('ten thousand foreign and senseless requests reach nothing, and end nothing', async () => {
  const complaints: string[] = []
  const { url } = await (await testCloud()).start({ log: (line) => complaints.push(line) })
  const keyOf = async (name: string) => `Bearer ${(await signInAs(name, url)).accessToken}`
  const [ada, ben, eva] = [await keyOf('Ada'), await keyOf('Ben'), await keyOf('Eva')]
  // Without `by` no authorization header is sent at all. A GET gets no body because fetch refuses
  // one, and an empty string is sent as it is: only a missing body becomes `{}`.
  async function ask(by: string | null, method: string, path: string, body?: string, more: object = {}) {
    const headers = { 'content-type': 'application/json', ...(by && { authorization: by }), ...more }
    const answer = await fetch(url + path, { method, headers, ...(method !== 'GET' && { body: body ?? '{}' }) })
    return { status: answer.status, text: await answer.text() }
  }
  const told = async (...asked: Parameters<typeof ask>) => JSON.parse((await ask(...asked)).text)

  const { id, computerId } = await told(ada, 'POST', '/v1/threads', JSON.stringify({ title: secret }))
  const code = (await told(ada, 'GET', '/api/integrations/github/bindings')).bindings[0].repo
  const setup = { name: secret, repositories: [{ repo: code }], setup: { script: `echo ${secret}` } }
  const { environment } = await told(ada, 'POST', '/api/environments', JSON.stringify(setup))
  const tests = `/api/environments/${environment.id}/setup-tests`
  const { run } = await told(ada, 'POST', tests, JSON.stringify(setup))
  // Ben may read this thread from here on, which is why the word in an answer to him proves
  // nothing later.
  const viewer = JSON.stringify({ email: 'ben@ridavuz.test', role: 'viewer' })
  await told(ada, 'POST', `/v1/threads/${id}/people`, viewer)
  const [invite] = (await told(ben, 'GET', '/v1/invites')).invites
  await told(ben, 'POST', `/v1/invites/${invite.id}/join`)
  await told(ada, 'POST', `/api/computers/${computerId}/start`)
  const turn = { kind: 'turn', request: { prompt: `say ${secret}`, operation_key: 'first' } }
  await told(ada, 'POST', `/v1/threads/${id}/computer`, JSON.stringify({ operation: turn, membershipRevision: 1 }))
  const found = JSON.stringify({ name: secret, owner: 'Ada' })
  const { organization } = await told(ada, 'POST', '/api/dev/organizations', found)
  const org = `/api/organizations/${organization.id}`
  const given = JSON.stringify({ name: secret, instructions: secret })
  const { project } = await told(ada, 'POST', '/api/projects', given)
  const own = `/api/projects/${project.id}`
  const message = await told(ada, 'POST', '/api/dev/messages', JSON.stringify({ project: project.id, text: secret }))
  // The answers come back in the order of the paths, whichever arrives first, so two snapshots can
  // be compared place by place.
  const adas = async () => {
    const paths = [`/v1/threads/${id}`, `/v1/threads/${id}/people`, `/v1/threads/${id}/computer`]
    const others = [
      '/api/environments',
      '/api/computers',
      tests,
      `${tests}/${run.id}`,
      `${org}/members`,
      `${org}/audit`,
      own,
      `${own}/people`,
      `${own}/room/threads/${message.id}`,
    ]
    return Promise.all([...paths, ...others].map((path) => told(ada, 'GET', path)))
  }
  // The setup and the turn go on after their requests are answered. A snapshot taken before they
  // end would differ from the last one through Ada's own doing.
  await expect.poll(async () => JSON.stringify(await told(ada, 'GET', '/api/environments'))).toContain('"ready"')
  await expect.poll(async () => JSON.stringify(await adas())).toContain(`"detail":"${secret}"`)
  const before = await adas()

  const pick = dice(7)
  const places: [start: string, id: string][] = [
    ['/v1/threads/', id],
    ['/api/computers/', computerId],
    ['/api/environments/', environment.id],
    ['/v1/invites/', invite.id],
    ['/api/organizations/', organization.id],
    ['/api/projects/', project.id],
  ]
  const routes = Object.entries(platformRoutes).flatMap(([path, methods]) =>
    methods.split(' ').flatMap((method) => {
      // Where there is something to reach, each is tried more often.
      const [, known] = places.find(([start]) => path.startsWith(`${start}{`)) ?? []
      // Only the first `{id}` is filled in here. Placeholders further on in the path stay, and get
      // a random id with each request.
      const right = known ? [path.replace('{id}', known)] : []
      // A route below a known place enters five times for each method, four of them with the real
      // id; other routes enter once.
      return [path, ...right, ...right, ...right, ...right].map((path) => ({ method, path }))
    }),
  )
  // Fetching and pushing over Git are tried on Ada's repository. Here every status below 400
  // counts as wrong, whatever the text says, and for Ben too.
  for (const service of ['git-upload-pack', 'git-receive-pack']) {
    routes.push({ method: 'GET', path: `/git/${code}.git/info/refs?service=${service}` })
    routes.push({ method: 'POST', path: `/git/${code}.git/${service}` })
  }
  // Real ids stand beside ones that strain a parser or a lookup: a name that objects inherit, an
  // encoded zero byte, an encoded slash after two dots, and one of 3000 characters.
  const ids = [
    id,
    computerId,
    environment.id,
    run.id,
    organization.id,
    message.id,
    invite.id,
    'ada',
    'eva',
    '__proto__',
    '%00',
    '..%2f',
    'x'.repeat(3000),
  ]
  // The last one is no kind, but a plain object used as a table would still find something under
  // that name.
  const kinds = ['turn', 'read', 'inspect', 'steer', 'stop', 'approve', 'answer', 'key', 'queue', 'publish', 'toString']
  const odd = [null, -1, 1e99, '', [], {}, true, '\0', { __proto__: null, length: 1 }, secret.repeat(999)]
  // Five of the fifteen values are plausible, so that some bodies get past the first checks.
  const field = () => pick([...odd, id, computerId, 'viewer', 'owner', environment.id])
  const operation = () => {
    const request = { prompt: field(), operation_key: field(), id: field(), resource: field(), path: field() }
    return JSON.stringify({ operation: { kind: pick(kinds), request }, membershipRevision: 1 })
  }
  // These are functions, so that each request rolls its fields anew. The first one sends broken
  // JSON, or JSON that is no object.
  const bodies = [
    () => pick(['', '{', '[]', 'null', '"x"', '{"a":'.repeat(5000), '\u{FFFF}']),
    () => JSON.stringify({ title: field(), archived: field(), role: field(), email: field(), computer: field() }),
    () => JSON.stringify({ name: field(), repositories: field(), setup: field(), variables: field(), size: field() }),
    () => JSON.stringify({ instructions: field(), content: field(), emoji: '❤️', present: true, actorId: field() }),
    () => JSON.stringify({ discardFiles: true, operation: field(), name: field(), dataBase64: field() }),
  ]
  const wrong: string[] = []
  // Every roll happens before the first await. Requests that run side by side therefore can't mix
  // their rolls, and the hundredth to start makes the same choices in each run, though answers may
  // arrive in another order.
  async function trouble() {
    const { method, path } = pick(routes)
    const by = pick([ben, eva, eva, null, 'Bearer x', `${ada}x`])
    // The function runs once for each placeholder, so two in one path can get different ids.
    const at = path.replace(/\{\w+\}/g, () => pick(ids))
    const body = path.endsWith('/computer') ? operation : pick(bodies)
    const headers = { 'if-match': pick(['"1"', '"2"', 'x']), 'idempotency-key': pick(['first', 'a', 'b', '\t']) }
    const { status, text } = await ask(by, method, at, body(), headers)
    // Requests carry the word only 999 times in a row. Where it stands doubled, the answer is
    // taken for an echo of what was sent; where it stands singly, it came from Ada's things.
    const tells = by !== ben && text.includes(secret) && !text.includes(secret.repeat(2))
    const opens = path.startsWith('/git/') && status < 400
    if (tells || opens || (status >= 500 && status !== 503))
      wrong.push(`${method} ${at} ${status} ${text.slice(0, 200)}`)
  }
  let left = 10_000
  // All forty loops share the counter. Nothing is awaited between the test and the decrement, so
  // exactly ten thousand requests are made.
  const one = async () => {
    while (left-- > 0) await trouble()
  }
  await Promise.all(Array.from({ length: 40 }, one))

  expect([...new Set(wrong)]).toEqual([])
  expect([...new Set(complaints)]).toEqual([])
  expect(await adas()).toEqual(before)
}, 180_000)
