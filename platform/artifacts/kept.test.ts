/*
 * Follows a made file from the end of a turn to its download, with a local HTTP server in the
 * place of the computer. The test changes the `files` record, tells `ended`, and waits until the
 * list shows the result, because the keeping runs in the background and gives nothing to await.
 * People, conversations and artifacts share one store, so that owners and a removed conversation
 * count in what the routes answer.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { createPeople } from '#platform/account/people.ts'
import type { Machine } from '#platform/computers/machine.ts'
import { createConversations } from '#platform/conversations/conversations.ts'
import type { Asked } from '#platform/http/route.ts'
import { openStore } from '#platform/store/store.ts'
import { createKeptArtifacts } from './kept.ts'

test('what a conversation has made is kept as it was last, for its owner alone, and goes with it', async () => {
  // The server reads this record anew for each request, so a changed entry is what the next turn
  // finds. `large.csv` is marked as truncated and must never appear in the list.
  const files: Record<string, { content: string; truncated?: boolean; at: string }> = {
    'docs/plan.md': { content: 'First', at: '2026-03-10T09:00:00Z' },
    'large.csv': { content: 'a,b', truncated: true, at: '2026-03-10T09:00:00Z' },
  }
  const computer = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://computer')
    const list = Object.entries(files).map(([path, { at }]) => ({ folder: '/project', path, changed_at: at }))
    // Any path other than the list is taken as a read of the file named in `path`.
    const body = pathname === '/v1/artifacts' ? { artifacts: list } : files[searchParams.get('path')!]
    response.end(JSON.stringify(body))
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void computer.close())
  // Port 0 lets the system choose one, and `address()` knows it only once the server listens.
  await vi.waitFor(() => expect(computer.listening).toBe(true))
  const machine = { url: `http://127.0.0.1:${(computer.address() as AddressInfo).port}`, token: '' } as Machine

  const store = openStore(null)
  onTestFinished(store.close)
  const people = createPeople(store)
  const conversations = createConversations({ store, people, clock: createTestClock(Date.now()) })
  const [ada, ben] = [people.named('Ada'), people.named('Ben')]
  const id = conversations.begin(ada, { title: 'Harbour', computer: 'computer-1' })
  const ended = createSignal<[string]>()
  const talk = { onTurnEnded: ended.on, wayTo: () => ({ machine, thread: 'thread-1' }) }
  const [recent, download] = createKeptArtifacts({ store, talk, log: console.error })
  // Calls a route's handler directly, without HTTP or a sign-in. By default Ada asks for the
  // recent list, and `more` replaces single parts of the request.
  const ask = (route = recent!, person = ada, more: Partial<Asked> = {}) =>
    // biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
    route.handle({ person, params: {}, query: new URLSearchParams(), headers: {}, ...more } as Asked) as any
  const names = () => ask().body.artifacts.map(({ name, runTitle }: Record<string, string>) => [name, runTitle])

  ended.tell(id)
  await vi.waitFor(() => expect(names()).toEqual([['plan.md', 'Harbour']]))
  // The time has to change with the content, since a file with a known time isn't read again.
  // "First" has 5 bytes and "Second" 6, so the size below tells that the new one has arrived.
  files['docs/plan.md'] = { content: 'Second', at: '2026-03-10T10:00:00Z' }
  ended.tell(id)
  await vi.waitFor(() => expect(ask().body.artifacts[0].size).toBe(6))
  const [artifact] = ask().body.artifacts
  const params = { id, artifact: artifact.id }
  const headers = { 'x-vlc-workspace-id': artifact.executionBinding.workspaceId }
  expect(ask(download, ada, { params, headers }).body.contentBase64).toBe(btoa('Second'))
  // Even the owner gets 404 without the header that names the computer.
  expect(ask(download, ada, { params }).status).toBe(404)
  // Ben sends the right header and ids, so only his not being the owner can turn him away.
  expect([ask(download, ben, { params, headers }).status, ask(recent, ben).body]).toEqual([404, { artifacts: [] }])
  conversations.remove(id)
  expect(names()).toEqual([])
})
