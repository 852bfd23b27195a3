/*
 * Browser tests for notice rows, provider problems and retry notices, and for the functions that
 * read a wait, a caption or a need off a conversation. Components are drawn with `showInWindow`,
 * whose `show` draws something else in the same window, and are then checked through their data
 * attributes and texts. The reading functions are called directly, on a story built up event by
 * event or on a parsed retry line. Cases vary the shared `failure` row by spreading over it, so a
 * change to it reaches several tests.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { fill } from '#renderer/foundation/slots.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { createStory, timeOf } from '#renderer/foundation/thread/testing/story.ts'
import type { NoticeRow as Notice } from '#renderer/foundation/thread/types.ts'
import { threadView } from '#renderer/foundation/thread/view.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { parseRetryLine } from '#renderer/transcript/cells/statusLines.ts'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { one, textsOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { NoticeRow } from './NoticeRow.tsx'
import { ProviderProblemRow, RetryNotice } from './ProviderProblems.tsx'
import { needsYouSummary, retryWaitText, turnCaption } from './readings.ts'

/**
 * The part between backticks is what the row offers as a command. Tone and id both count: the
 * first test changes one at a time and the command is gone.
 */
const failure: Notice = { kind: 'notice', id: 'notice:turn:1', tone: 'error', text: 'Run `gh auth login`', time: '' }
/**
 * Parses to a wait of 30 000 ms with a known cause, which the countdown cases below calculate
 * with.
 */
const limited = 'Retry attempt: HTTP 429, waiting 30s'
const onRetry = async () => null

test('only the error of a failed turn offers the command that it names', () => {
  const { show } = showInWindow(null)
  const offered = (more: Partial<Notice>) => {
    show(<NoticeRow row={{ ...failure, ...more }} />)
    return one('[data-refusal-command]')?.textContent ?? null
  }
  // Each of these breaks one condition: the tone isn't an error, the id isn't that of a turn, or
  // the notice carries a refusal.
  const others = [{ tone: 'info' }, { id: 'other' }, { refusal: {} }] as Partial<Notice>[]
  expect([{}, ...others].map(offered)).toEqual(['gh auth login', null, null, null])
})

test('a card shakes once: when it arrives, or when it turns into an error', () => {
  const { show } = showInWindow(null)
  const shakes = (id: string, liveShake: boolean) => {
    // Emptying the window first makes the next row a new one, so whatever keeps 'new' from shaking
    // twice has to outlive the component.
    show(null)
    show(<NoticeRow row={{ ...failure, id: `notice:turn:${id}` }} liveShake={liveShake} />)
    return one('[data-shake]') !== null
  }
  expect([shakes('old', false), shakes('new', true), shakes('new', true)]).toEqual([false, true, false])
  show(<NoticeRow row={{ ...failure, tone: 'info' }} />)
  show(null)
  // Nothing empties the window between the two tones, so the same row stays and sees its tone
  // change. `liveShake` isn't passed: the change alone must be enough.
  for (const tone of ['info', 'error'] as const) show(<NoticeRow row={{ ...failure, tone }} />)
  return expect.poll(() => one('[data-shake]')).toBeTruthy()
})

test('an action is busy while it runs, and what it has to say becomes a toast', async () => {
  let finish = (_: string) => {}
  // The promise stays open until the test calls `finish`, which holds the action in its busy state
  // for as long as the checks need.
  const run = vi.fn(() => new Promise<string>((done) => (finish = done)))
  showInWindow(<NoticeRow row={{ ...failure, id: 'stop' }} action={{ label: 'Continue', run }} />)
  // `force` skips the wait for a button that can be clicked, so the second click comes even though
  // the first has made it busy. One call to `run` is then proof that it was ignored.
  await page.getByRole('button', { name: 'Continue' }).dblClick({ force: true })
  expect([run.mock.calls.length, one('[data-notice-action]')?.ariaBusy]).toEqual([1, 'true'])
  finish('Still at work.')
  await expect.element(page.getByText('Still at work.').first()).toBeVisible()
})

test('a provider’s problem offers first what helps most, and the models only where there is such a page', () => {
  const { show } = showInWindow(<ProviderProblemRow trouble="key" detail={`Bad key sk-${'a'.repeat(20)}`} />)
  const actions = () => textsOf('[data-provider-action]').join()
  // This has to come before `SettingsSlot` is filled: without a settings page there is no action
  // at all. The made-up key in the detail must not reach the screen.
  expect([actions(), one('[data-provider-problem="key"] pre')?.textContent]).toEqual(['', 'Bad key [redacted]'])
  fill(SettingsSlot, () => null)
  const retry = (line: string, gaveUp: boolean) => (
    <RetryNotice {...{ gaveUp, onRetry }} lines={[line]} latest={parseRetryLine(line)} at={null} />
  )
  // The joined texts check the order too. A retry that is still going offers no "Try again"
  // although `onRetry` is given; only one that gave up does.
  const cases = [
    [<ProviderProblemRow key="1" trouble="access" detail="" onRetry={onRetry} />, 'Open models,Try again'],
    [<ProviderProblemRow key="2" trouble="dropped" detail="" onRetry={onRetry} />, 'Continue,Open models'],
    [retry('Retry attempt: stream reset', false), ''],
    [retry(limited, false), 'Open models'],
    [retry('Retry exhaustion: HTTP upstream 503', true), 'Try again,Open models'],
  ] as const
  for (const [row, expected] of cases) {
    show(row)
    expect(actions()).toBe(expected)
  }
  // Reads the row that the last case left in the window.
  expect(one('[data-retry="gave-up"]')?.textContent).toContain('Couldn’t reach')
})

function InTheCloud() {
  // The id has to match the group that the test puts into its world.
  useOpened('g')
  return (
    <>
      <ProviderProblemRow trouble="no_key" detail="" />
      <ProviderProblemRow trouble="key" detail="" onRetry={onRetry} />
      <RetryNotice gaveUp={false} lines={[limited]} latest={parseRetryLine(limited)} at={null} />
    </>
  )
}

test('in the cloud nothing leads to the keys of this computer, and a refused key isn’t called a missing one', async () => {
  fill(SettingsSlot, () => null)
  const world = createWorld()
  world.groups = [{ id: 'g', role: 'owner' }]
  showInWindow(<InTheCloud />, { world, state: hostState({}, 'ann') })
  // The settings page is there, yet no action leads to it. Settling again at each poll lets the
  // world's answers arrive before the texts are read.
  await expect.poll(() => world.settle().then(() => textsOf('[data-provider-action]'))).toEqual(['Try again'])
  expect(textsOf('[data-provider-problem] p')).toEqual([
    expect.stringContaining('The cloud computer has no API key'),
    expect.stringContaining('didn’t accept the cloud computer’s API key'),
  ])
})

// 30 000 − 12 200 leaves 17 800 ms, which rounds up to 18 s. After 31 000 ms the rest is negative
// and is held at 0.
test.each([
  [12_200, 'in 18 s'],
  [31_000, 'in 0 s'],
])('%i ms into a wait of 30 s the next try is %s', (passed, text) => {
  expect(retryWaitText(parseRetryLine(limited)!, timeOf(0), Date.parse(timeOf(0)) + passed)).toContain(text)
})

test('what the turn is at, and what it needs', () => {
  const story = createStory()
  // Both read `story.state` anew at each call, so they follow the story as it goes on.
  const caption = () => turnCaption(threadView(story.state), story.state.activeTurnId)
  const need = () => needsYouSummary(threadView(story.state), story.state)
  story.start()
  story.item('retry', { kind: 'status', status: 'completed', summary: limited, started_at: timeOf(0) }, 'completed')
  expect([caption(), need()], 'the transcript counts down').toEqual([null, null])
  story.item('read', { metadata: { tool_name: 'read_file', tool_input: '{"path":"a.md"}' } })
  expect(caption()).toBe('Reading a.md…')
  story.tell('user_input.required', { input_id: 'q', request: { questions: [{ id: 'q', question: 'Which?' }] } })
  expect(need()).toMatchObject({ kind: 'answer', what: 'answer a question', since: Date.parse(timeOf(4)) })
  // The question is still unanswered here, so this also shows that an approval goes before a
  // question.
  story.tell('approval.required', { approval_id: 'a', tool_name: 'exec_shell', input: { command: 'ls' } })
  expect(need()).toMatchObject({ kind: 'approval', what: 'approve a command' })
  story.end('completed')
  expect(caption()).toBeNull()
})
