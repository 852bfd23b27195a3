/*
 * Tests where publishing is offered, how repeated tries share an operation key, and when the
 * confirmation closes. The real provider and buttons are drawn around a made-up conversation
 * handle, with a header and a footer standing for the two places a button can be. Only the
 * handle's `publish` command is replaced, so keys, toasts and the dialog are the provider's own.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { fill } from '#renderer/foundation/slots.ts'
import type { ConversationHandle } from '#renderer/foundation/state/useConversation.ts'
import type { CommandOutcome } from '#renderer/foundation/thread/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { call, one, rowOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { PublishAgentButton, PublishHeaderButton } from './PublishButtons.tsx'
import { PublishProvider } from './PublishProvider.tsx'
import { useEnvironmentHasRepository } from './slots.ts'

// Holds for the whole file: 'cloud' has a repository, and another id, such as 'bare', has none.
fill(useEnvironmentHasRepository, (computerId) => computerId === 'cloud')

const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * The defaults meet every condition for publishing, so a case needs to name only the fact that it
 * changes. Each part is spread one level deep: a given `agents` or `transcript` replaces the
 * default list.
 */
function conversation({ meta = {}, view = {}, state = {}, commands = {} } = {}) {
  const handle = {
    meta: { conversationId: 'c1', role: 'owner', computerId: 'cloud', ...meta },
    view: { people: [], agents: [], pullRequest: null, transcript: [rowOf(call('write_file'))], ...view },
    state: { activeTurnId: null, ...state },
    commands,
  } as unknown as ConversationHandle
  return (
    <PublishProvider handle={handle}>
      <header>
        <PublishHeaderButton running={false} />
      </header>
      <footer>
        <PublishAgentButton running={false} agentKey="last" primary />
      </footer>
    </PublishProvider>
  )
}

test.each<[string, object, string | undefined]>([
  ['its owner, after a write', {}, 'HEADER'],
  ['an agent has a result', { view: { agents: [{ key: 'last', result: {} }] } }, 'FOOTER'],
  ['on this computer', { meta: { conversationId: null } }, undefined],
  ['no longer its owner', { view: { people: [{ you: true, role: 'can_approve' }] } }, undefined],
  ['no repository', { meta: { computerId: 'bare' } }, undefined],
  ['a turn runs', { state: { activeTurnId: 't1' } }, undefined],
  ['only read', { view: { transcript: [rowOf(call('read_file'))] } }, undefined],
  ['published already', { view: { pullRequest: { url: 'https://github.com/a/b/pull/1' } } }, undefined],
])('where publishing is offered: %s', (_, facts, place) => {
  showInWindow(conversation(facts))
  // `tagName` is in capitals for HTML elements, and undefined means that no button was found.
  expect(one('[data-publish-open]')?.parentElement?.tagName).toBe(place)
})

test('tries are one operation until it is known how one ended', async () => {
  // One queue for both ways to try: `publish` takes the first three endings, and the `retry` of
  // the third takes the last.
  const endings: CommandOutcome[] = [
    { kind: 'not_sent', message: 'No answer.' },
    { kind: 'refused', message: 'A secret.' },
    { kind: 'not_sent', message: 'No answer again.', retry: async () => endings.shift()! },
    {
      kind: 'published',
      message: null,
      url: 'https://github.com/a/b/pull/1',
      repository: 'a/b',
      number: 1,
      replayed: false,
    },
  ]
  const publish = vi.fn(async (_key: string) => endings.shift()!)
  showInWindow(conversation({ commands: { publish } }))
  for (let round = 0; round < 3; round++) {
    // A try made while another is under way is dropped, so each round waits until the dialog is
    // gone and the button is no longer busy.
    await expect.poll(() => one('[data-publish-confirm], [data-publish-open][aria-busy]')).toBeNull()
    one('[data-publish-open]')!.click()
    await expect.element(button('Open draft')).toBeVisible()
    one('[data-publish-confirm]')!.click()
  }
  const [first, second, third] = publish.mock.calls.flat()
  // 'not_sent' leaves the outcome open, so the second try reuses the key. 'refused' settles it, so
  // the third gets a new one.
  expect([second === first, third === first]).toEqual([true, false])
  // Of the three toasts, only the last has it.
  await button('Try again').click()
  await expect.poll(() => one('[data-published-pr]')?.textContent).toBe('a/b #1Draft PR')
})

test('the question goes away when a turn starts, and doesn’t come back', async () => {
  const { show } = showInWindow(conversation())
  one('[data-publish-open]')!.click()
  await expect.element(button('Open draft')).toBeVisible()
  // The same provider stays mounted through both drawings. It drops the question as soon as
  // publishing isn't possible, so there is nothing to bring back when it is possible again.
  show(conversation({ state: { activeTurnId: 't1' } }))
  show(conversation())
  await expect.element(button('Open draft')).not.toBeInTheDocument()
})
