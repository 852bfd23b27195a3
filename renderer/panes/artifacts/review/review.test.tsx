/*
 * Checks how an artifact's text is cut into sections and how words about it reach the agent or the
 * draft. The first two tests call plain functions. The next three go through `ask`, which shows a
 * request form against an engine that refuses each turn, so the words have to take the way through
 * the draft. The last one shows the sections themselves and takes one away while somebody is
 * typing.
 */
import { useState } from 'react'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import type { ArtifactItem } from '#renderer/panes/artifacts/model/artifacts.ts'
import type { PendingReviewComment } from '#renderer/review/comments/pending.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { reviewBlocks } from './blocks.ts'
import { ChangeRequest } from './ChangeRequest.tsx'
import { reviewFeedbackMessage } from './messages.ts'
import { ReviewBlocks } from './ReviewBlocks.tsx'
import { useSaying } from './useSaying.ts'

it('cuts a text where its reader would', () => {
  // The inner run of three backticks is shorter than the opening four, so it doesn't close the
  // fence, and the `#` line and empty line inside cut nothing. `after` follows the fence without
  // an empty line and stays in its block.
  const markdown = '# Title\nwords\n\n````md\n# no heading\n\n```\n````\nafter\n## Next\r\n\r\nend'
  expect(reviewBlocks(markdown, 'markdown').map(({ excerpt }) => excerpt)).toEqual(['Title', '````md', 'Next', 'end'])
  const lines = Array.from({ length: 60 }, (_, at) => `line ${at}`).join('\n')
  expect(reviewBlocks(lines, 'code').map(({ text }) => text.split('\n').length)).toEqual([24, 24, 12])
  expect(reviewBlocks('{"a":1}', 'json')[0]!.text).toBe('{\n  "a": 1\n}')
})

it('says all comments in the order of the text', () => {
  const about = (startLine: number, snippet: string, text: string) =>
    ({ startLine, endLine: startLine, snippet, text }) as PendingReviewComment
  // Given as 3 and 1 to show the sorting. The blank title falls back to `Artifact`, the empty
  // snippet leaves out the brackets, and the backticks in the other one call for a double fence.
  expect(reviewFeedbackMessage(' ', [about(3, 'Use `x`', 'Why?'), about(1, '', 'Shorter.')])).toBe(
    'Review feedback on "Artifact":\n\n- **Section 1**: Shorter.\n- **Section 3** (`` Use `x` ``): Why?',
  )
})

const artifact: ArtifactItem = {
  ...{ id: 'thr:file:a.md', kind: 'document', title: 'a.md', detail: 'a.md', editedAt: null },
  target: { path: 'a.md' },
}

function Request({ thread }: { thread: string }) {
  useOpened(thread)
  // Null while no conversation is open, and then no form is drawn.
  const saying = useSaying()
  return saying && <ChangeRequest artifact={artifact} saying={saying} onClose={() => {}} />
}

/** An Engine that takes no message; `knows`: it can say that none has arrived. */
async function ask(thread: string, draft: string, knows: boolean) {
  const world = createWorld()
  world.thread(thread, {}, [message('m', 'Go')])
  const keys: string[] = []
  world.answer = (line, { method, body }) => {
    // The lookup of an operation: 404 says that the message never arrived, 503 leaves it unknown.
    if (line.includes('/turn-operations/')) return knows ? refusal(404) : refusal(503)
    if (method !== 'POST' || !line.endsWith('/turns')) return undefined
    // Kept so that a test can compare the key of the attempt with the one in the draft.
    keys.push((body as { operation_key: string }).operation_key)
    return knows ? refusal(403) : refusal(503)
  }
  // `useSaying` builds the same scope from a null person and this thread, so the test and the form
  // share one draft.
  const store = composerStore(draftScope(null, thread))
  store.setState({ text: draft })
  showInWindow(<Request thread={thread} />, { world })
  await world.settle()
  await page.getByRole('textbox').fill('Shorter')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  const settle = () => world.settle(30_000)
  return { store, keys, settle }
}

const words = 'Please update "a.md" (a.md):\n\nShorter'

it('asks before a draft makes room for a request that can’t be sent', async () => {
  const { store, settle } = await ask('r1', 'Half a thought', true)
  const replace = page.getByRole('button', { name: 'Replace draft' })
  // Each poll settles the world again before it looks, because sending, looking up and writing the
  // draft follow one another.
  await expect.poll(() => settle().then(() => replace.query())).not.toBeNull()
  expect(store.getState().text).toBe('Half a thought')
  await replace.click()
  await expect.poll(() => settle().then(() => store.getState().text)).toBe(words)
})

it('gives words that may have arrived to an empty draft, under their own key', async () => {
  const { store, keys, settle } = await ask('r2', '', false)
  await expect.poll(() => settle().then(() => store.getState().text)).toBe(words)
  // The draft must carry the key of the failed attempt, so that sending it can't deliver the same
  // words twice.
  expect(keys).toContain(store.getState().operationKey)
})

it('joins such words with no others', async () => {
  const { store, settle } = await ask('r3', 'Half a thought', false)
  await expect.poll(() => settle().then(() => page.getByRole('alert').query())).not.toBeNull()
  // Joined with other words the request would lose its key, so the draft stays untouched and an
  // alert tells of it.
  expect(store.getState().text).toBe('Half a thought')
})

function Paper({ text }: { text: string }) {
  // Sections count from 1, so this opens the one that says `Two`.
  const [open, setOpen] = useState<number | null>(2)
  const about = { isMarkdown: true, title: 'a.md', scope: 'paper', comments: [] }
  return <ReviewBlocks {...about} blocks={reviewBlocks(text, 'markdown')} open={open} onOpen={setOpen} />
}

it('lets somebody write on about a section that the agent takes away', async () => {
  const { show } = showInWindow(<Paper text={'One\n\nTwo'} />)
  // Nothing is clicked first: the keys go wherever the focus is, so the open field must have it,
  // and keep it after the section is gone.
  await userEvent.keyboard('Why')
  show(<Paper text="One" />)
  await userEvent.keyboard(' two?')
  await expect.element(page.getByRole('textbox')).toHaveValue('Why two?')
})
