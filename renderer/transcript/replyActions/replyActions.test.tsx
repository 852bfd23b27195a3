/*
 * Checks what a reply's toolbar says and does. The two tables feed `turnUsageLine`,
 * `mergeLiveTurn` and `replyCachePercent` with plain values; the last test walks the rendered
 * `ReplyActions` by keyboard, from copying to the event that asks for the receipt.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ThreadTurn } from '#renderer/foundation/thread/types.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ThreadInfoContext } from '#renderer/transcript/threadInfo/threadInfo.ts'
import { parseTurnRecord, type TurnUsage } from '#renderer/transcript/threadInfo/turnUsage.ts'
import { ReplyActions } from './ReplyActions.tsx'
import { replyCachePercent, mergeLiveTurn, turnUsageLine } from './turnUsageLine.ts'
import { RECEIPT_EVENT } from './turnReceipt.ts'

/**
 * 1,000 in and 200 out make the 1,200 total; 840 of the 1,000 came from the cache, which is 84%.
 */
const usage = { input_tokens: 1000, output_tokens: 200, prompt_cache_hit_tokens: 840, first_token_ms: 640 }

// The speed is output over request time: 200 tokens in 4,000 ms are 50 a second, 5 in 2,000 ms are
// 2.5. A told zero counts as known, so a cost of 0 isn't replaced by the 2 that was heard, and is
// then left out of the line.
test.each<[told: object | null, heard: Partial<ThreadTurn> | null, line: string | null]>([
  [null, null, null],
  [
    { model: 'tern-3', usage: { ...usage, request_ms: 4000, duration_ms: 14_000, cost_usd: 0.0312 } },
    null,
    'tern-3 · Took 14 s · 1,200 total tokens · 84% from cache · 640ms ttft · 50 tok/s · $0.0312',
  ],
  // What runs on the person's own computer costs nothing, and needs no word about it.
  [{ first_token_ms: 1000, cost_usd: 0 }, { costUsd: 2 }, '1.0s ttft'],
  [{ duration_ms: 0 }, { durationMs: 900 }, null],
  [
    {},
    { durationMs: 900, latestCallOutput: { seq: 1, tokens: 5 }, requestMs: 2000 },
    'Took 1 s · Received · 5 tokens · 2.5 tok/s',
  ],
])('of a turn %j, heard as %j', (told, heard, line) => {
  const record = told && parseTurnRecord({ id: 't', ...told })
  expect(turnUsageLine(mergeLiveTurn(record, heard as ThreadTurn | null))).toBe(line)
})

// 1 of 1,000 would round to 0 and is raised to 1; 999 of 1,000 would round to 100 and is held at
// 99. Only a true none or all gives 0 or 100. Without misses or input there is no share to tell.
test.each<[Partial<TurnUsage>, number | null]>([
  [{ cacheHit: 1, cacheMiss: 999 }, 1],
  [{ cacheHit: 999, input: 1000 }, 99],
  [{ cacheHit: 5, cacheMiss: 0 }, 100],
  [{ cacheHit: 0, input: 5 }, 0],
  [{ cacheHit: 0, cacheMiss: 0 }, null],
  [{ cacheHit: 5 }, null],
])('of %j so much came from the cache: %s', (tokens, percent) => expect(replyCachePercent(tokens)).toBe(percent))

test('one stop for Tab holds what can be done with a reply, and what it took', async () => {
  const [onFork, onRetry] = [vi.fn(), vi.fn()]
  // Stands in for the browser's copy command and reports success, so the button turns to "Copied".
  const copy = vi.spyOn(document, 'execCommand').mockReturnValue(true)
  const record = parseTurnRecord({ id: 't', model: 'tern-3', duration_ms: 14_000 })!
  const info = { turns: new Map([['t', record]]), agent: null, context: null, turnOf: () => null }
  showInWindow(
    <ThreadInfoContext value={info}>
      <ReplyActions
        {...{
          text: ' So.\n',
          time: '10:42',
          threadId: 'c',
          turnId: 't',
          turn: null,
          hidesDuration: false,
          quiet: false,
        }}
        {...{ onFork, onRetry, onRetryWithModel: null }}
      />
    </ThreadInfoContext>,
  )
  const bar = page.getByRole('toolbar', { name: 'Actions for this message' })
  await userEvent.tab()
  holdTimers()
  await userEvent.keyboard('{Enter}')
  await expect.element(bar.getByRole('button', { name: 'Copied' })).toHaveFocus()
  // From the copy button the arrow leads straight to retry, then to fork, then to the duration: no
  // voice is set up here, so no read-aloud button stands between.
  await userEvent.keyboard('{ArrowRight}{Enter}{ArrowRight}{Enter}{ArrowRight}')
  expect([onRetry.mock.calls.length, onFork.mock.calls.length, copy.mock.calls.length]).toEqual([1, 1, 1])
  const took = bar.getByRole('button', { name: '10:42 · 14 s · What it did' })
  await expect.element(took).toHaveFocus()
  // The words about the receipt are in the accessible name alone; what is seen stays short.
  expect(took.element().textContent).toBe('10:42 · 14 s')
  await expect.element(page.getByText('tern-3 · Took 14 s').last()).toBeVisible()
  const asked = vi.fn()
  // `once` takes the listener off the window after the first event.
  addEventListener(RECEIPT_EVENT, (event) => asked((event as CustomEvent).detail), { once: true })
  await userEvent.keyboard('{Enter}')
  expect(asked).toHaveBeenCalledExactlyOnceWith({ threadId: 'c', turnId: 't' })
  copy.mockRestore()
})
