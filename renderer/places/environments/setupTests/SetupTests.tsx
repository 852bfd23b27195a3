/** How an environment's setup has done in its tests, and the log of one of them. */
import { memo, type ReactNode, useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { formatClockTime, formatDuration, formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { FormBlock } from '#renderer/places/environments/sheet/FormBlock.tsx'
import type { SetupLogPage, SetupRun } from './client.ts'
import styles from './setupTests.module.css'
import type { SetupLog, SetupTests as Tests } from './setupTests.ts'

/**
 * From a run's state to the glyph's state; a failure and a timeout look alike here and differ only
 * in words.
 */
const marks = { running: 'running', succeeded: 'ready', failed: 'blocked', timed_out: 'blocked' } as const

const stateWord = (state: SetupRun['state']) =>
  translate(state === 'running' ? 'state.running' : `setup.history.state.${state}`)

/**
 * The end if there is one, otherwise the start; null when the platform told neither.
 */
const whenOf = ({ finishedAt, startedAt }: SetupRun) => finishedAt ?? startedAt

/**
 * Builds the one-line summary of a run. Parts that are null, false or empty drop out in the final
 * filter, so no separator is left standing alone. The exit code is compared with null because 0 is
 * worth showing: it becomes a text, which the filter keeps.
 */
function metaOf(run: SetupRun): string {
  const { revision, state, phase, exitCode, durationMs, reason, code } = run
  const parts = [
    `${translate('setup.history.revision')} ${revision}`,
    stateWord(state),
    phase?.replaceAll('_', ' '),
    exitCode != null && `${translate('setup.history.exit')} ${exitCode}`,
    formatRelativeTime(whenOf(run)) ?? formatClockTime(whenOf(run)),
    durationMs != null && formatDuration(durationMs),
    ...[reason, code],
  ]
  return parts.filter(Boolean).join(' · ')
}

/** How the latest one went. */
function healthOf(runs: readonly SetupRun[], isRunning: boolean) {
  // Copies before sorting, since sort would reorder the store's own array. The stamps are compared
  // as text, newest first; a run without a start counts as '' and goes last. With no runs `latest`
  // is undefined.
  const [latest] = [...runs].sort((a, b) => (b.startedAt ?? '').localeCompare(a.startedAt ?? ''))
  // The followed log may know of a running test before the list has been read again, so it takes
  // precedence over whatever the list says.
  if (isRunning || latest?.state === 'running') return { health: 'running', words: translate('setup.health.running') }
  if (!latest) return { health: 'none', words: translate('setup.health.none') }
  const { state, reason } = latest
  // Gives 'passed', 'failed' or 'timed_out', which also completes the text's key below.
  const health = state === 'succeeded' ? 'passed' : state
  const words = translate(`setup.health.${health}`, { when: formatRelativeTime(whenOf(latest)) ?? '' })
  // A reason is added only when the run didn't pass and the reason isn't empty.
  return { health, words: health === 'passed' || !reason ? words : translate('common.pair', { a: words, b: reason }) }
}

/**
 * Has no entry for 'failed' and 'timed_out': `Health` falls back to 'blocked' for both.
 */
const healthMarks: Record<string, string> = { running: 'running', none: 'none', passed: 'ready' }

function Health(props: { runs: readonly SetupRun[]; isRunning: boolean }) {
  const { health, words } = healthOf(props.runs, props.isRunning)
  return (
    <p className={styles.health} data-setup-health={health}>
      <StatusLine state={healthMarks[health] ?? 'blocked'} word={words} />
    </p>
  )
}

/**
 * Draws what the store holds and keeps no state of its own. `runs` has three shapes: null shows
 * the skeleton, 'failed' a notice with a retry, and an array the health line. An empty array still
 * gets that line, but no list. The log stands apart from these and shows even when the list
 * couldn't be read.
 */
export function SetupTests({ tests }: { tests: Tests }): ReactNode {
  const { runs, isPending, problem, log } = useStore(tests.store)
  return (
    <>
      <FormBlock title={translate('setup.history.title')} line={translate('setup.history.description')}>
        {runs === null && (
          <div role="status" aria-busy aria-label={translate('setup.guide.loading')} data-setup-history-loading="">
            <Skeleton height={28} />
          </div>
        )}
        {runs === 'failed' && (
          <div role="alert">
            <Notice
              tone="warning"
              announce={false}
              action={{ label: translate('setup.guide.retry'), onPress: () => void tests.list() }}
            >
              {translate('setup.history.failed')}
            </Notice>
          </div>
        )}
        {Array.isArray(runs) && <Health runs={runs} isRunning={log?.run?.state === 'running'} />}
        {Array.isArray(runs) && runs.length > 0 && (
          <ul className={styles.runs} aria-label={translate('setup.history.title')}>
            {(runs as readonly SetupRun[]).map((run) => (
              <li key={run.id} data-state={marks[run.state]}>
                <StateGlyph state={marks[run.state]} size={12} />
                <span className="cut" title={metaOf(run)} data-setup-history-meta={run.id}>
                  {metaOf(run)}
                </span>
                <Button
                  variant="ghost"
                  data-size="compact"
                  aria-label={translate('common.pair', { a: translate('setup.history.open'), b: run.id })}
                  disabled={isPending}
                  onClick={() => void tests.follow(run.id)}
                >
                  {translate('setup.history.open')}
                </Button>
              </li>
            ))}
          </ul>
        )}
        {isPending && (
          <div role="status" data-setup-start-pending="">
            <Notice announce={false}>{translate('setup.start.pending')}</Notice>
          </div>
        )}
        {problem && (
          <div role="alert">
            <Notice tone="warning" announce={false}>
              {problem}
            </Notice>
          </div>
        )}
      </FormBlock>
      {log && <LogBlock log={log} />}
    </>
  )
}

/**
 * Turns a log into its status line. The order of the checks matters, because a broken-off log has
 * its run set to null and would otherwise pass for a running one.
 */
function standingOf({ run, problem }: SetupLog): { state: string; words: string } {
  const failed = (what: string) => ({
    state: 'blocked',
    words: translate('state.with', { state: translate('state.blocked'), what }),
  })
  // Comes first also for 'limit', where the run may well be going on although its log is no longer
  // followed.
  if (problem) return failed(translate(`setup.history.${problem}`))
  // Before the first page has come there is no run yet, and that counts as running.
  if (!run || run.state === 'running') return { state: 'running', words: translate('state.running') }
  // Not `??`: an empty reason must give way to the general text as well.
  if (run.state !== 'succeeded') return failed(run.reason || translate('environments.test_failed'))
  // A duration of null or 0 says nothing useful, so the general text stands in for it.
  const what = run.durationMs ? formatDuration(run.durationMs) : translate('environments.test_ok')
  return { state: 'ready', words: translate('state.with', { state: translate('state.ready'), what }) }
}

/**
 * Shows one log and scrolls it by two effects: one brings the block into view when the first lines
 * come, the other keeps the end visible as pages are added.
 */
function LogBlock({ log }: { log: SetupLog }) {
  const box = useRef<HTMLElement>(null)
  /** Until the person goes back to read. */
  const follows = useRef(true)
  const { state, words } = standingOf(log)
  // Counts pages, not lines. `follow` adds no empty page, so this grows only when there are new
  // lines.
  const count = log.pages.length
  // biome-ignore lint/correctness/useExhaustiveDependencies: it grows with the first lines
  useEffect(() => void box.current?.scrollIntoView({ block: 'nearest' }), [count > 0])
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever there is more
  useEffect(() => {
    // Effects run once the new lines are in the document, so `scrollHeight` already includes them.
    if (follows.current) box.current?.scrollTo({ top: box.current.scrollHeight })
  }, [count])
  return (
    <FormBlock
      title={translate('environments.setup_log')}
      line={
        <span role="status" data-environment-test-state={state}>
          <StatusLine state={state} word={words} multiline />
        </span>
      }
    >
      <section
        ref={box}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard
        tabIndex={0}
        aria-label={translate('environments.setup_log')}
        className={styles.log}
        data-environment-log=""
        onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
          // Within 24 pixels of the end still counts as the end. With a height of 1000 and 300
          // visible, 676 or more keeps following, while 675 stops it. Scrolling back down starts
          // it again.
          follows.current = scrollTop + clientHeight >= scrollHeight - 24
        }}
      >
        {log.pages.map((lines) => (
          <LogLines key={lines[0]?.n} lines={lines} />
        ))}
      </section>
    </FormBlock>
  )
}

/**
 * `follow` copies the list of pages but keeps each page's array as it is, so memo lets earlier
 * pages skip rendering and a long log costs only its newest page.
 */
const LogLines = memo(({ lines }: { lines: SetupLogPage['lines'] }) => (
  <div className={styles.page}>
    {lines.map(({ n, text, stream }) => (
      <span key={n} data-error={stream === 'err' ? '' : undefined}>
        {text}
      </span>
    ))}
  </div>
))
