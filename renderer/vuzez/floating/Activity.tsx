/** The conversations that want attention most. Who waits for a yes or no gets it here, if all that it is about can be read. */
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import type { FloatingApi } from '#core/bridge/hostApi.ts'
import type { FloatingSnapshot } from '#core/records/floating.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useArmed } from '#renderer/kit/button/useArmed.ts'
import { arrowKeyStep, stepIndex } from '#renderer/kit/collection/navigation.ts'
import { useFocusPassedOn } from '#renderer/kit/layout/pieces/useFocusPassedOn.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { BAND_ARMING_MS } from '#renderer/transcript/approvals/useApprovalDecision.ts'
import { VuzezCaption } from '#renderer/vuzez/row/VuzezCaption.tsx'
import styles from './floating.module.css'

type Row = FloatingSnapshot['rows'][number]
type Decide = (row: Row, decision: 'allow' | 'deny') => void

/** So high it stands in the window together with its name and the buttons. */
const HIGHEST_SUBJECT = 300

/**
 * Turns the mark of a row into the state name that `StateGlyph` draws.
 */
const glyphs = { live: 'running', ready: 'ready', lantern: 'needs-you', danger: 'blocked' }

/**
 * Holds for the whole list which approval is being sent and what went wrong last. The rows come
 * from outside and aren't changed here, so an answered approval stays until `rows` brings
 * something else.
 */
export function Activity({ host, rows }: { host: FloatingApi | null; rows: readonly Row[] }): ReactNode {
  const list = useRef<HTMLUListElement>(null)
  const [deciding, setDeciding] = useState<string | null>(null)
  const [problem, setProblem] = useState<string | null>(null)

  const decide: Decide = async ({ id, approvalId }, decision) => {
    // One decision at a time for the whole list: while one is under way, a click in another row
    // sends nothing.
    if (!host || !approvalId || deciding) return
    setDeciding(approvalId)
    setProblem(null)
    // A rejected command is given the shape of a refused one, so both release the lock below and
    // show a problem.
    const { ok, message } = await host
      .command({ kind: 'approve', id, approvalId, decision })
      .catch(() => ({ ok: false, message: undefined }))
    setDeciding(null)
    // A message of nothing but spaces is trimmed to an empty string and gives way to the general
    // text.
    if (!ok) setProblem(message?.trim() || translate('work.approval_error'))
  }

  // Hears the keys of all rows, as they bubble up to the list. The rows are looked up in the page
  // at each key press, in the order they are shown.
  function move(event: KeyboardEvent) {
    const step = arrowKeyStep(event.key, 'vertical')
    const all = [...list.current!.querySelectorAll<HTMLElement>('[data-floating-row]')]
    const at = all.indexOf(event.target as HTMLElement)
    // The target has to be a row's own button: on Allow or Deny `at` is -1, and the arrow keeps
    // its usual effect.
    if (step === undefined || at < 0) return
    event.preventDefault()
    all[stepIndex(at, step, all.length, false)]!.focus()
  }

  if (rows.length === 0) {
    return (
      <div className={styles.below}>
        <p className={styles.told}>{translate('floating.quiet')}</p>
      </div>
    )
  }
  return (
    <div className={styles.below}>
      <ul
        ref={list}
        className={`${styles.sessions} scroll`}
        aria-label={translate('floating.activity')}
        onKeyDown={move}
      >
        {rows.map((row, at) => (
          <Errand
            key={row.id}
            row={row}
            place={rows
              .slice(0, at)
              .map(({ id, approvalId }) => `${id} ${approvalId}`)
              .join()}
            open={() => void host?.command({ kind: 'open', id: row.id }).catch(() => {})}
            isLocked={deciding === row.approvalId}
            decide={decide}
          />
        ))}
      </ul>
      {problem && (
        <p className={styles.told} role="status" data-tone="danger" data-floating-error="">
          {problem}
        </p>
      )}
    </div>
  )
}

interface VerdictProps {
  row: Row
  /** What stands above it. When that goes, the buttons come to where others were, and a second click isn't for them. */
  place: string
  /**
   * True while the approval of this very row is being sent. The buttons stay focusable then, so
   * the focus isn't lost on the way.
   */
  isLocked: boolean
  decide: Decide
}

/**
 * One row: a button that opens the conversation and, if there is both an approval and a subject,
 * the `Verdict` under it. Its key holds both, so another request mounts a new `Verdict`, which
 * measures and arms itself afresh.
 */
function Errand({ row, open, ...verdict }: VerdictProps & { open(): void }) {
  const item = useRef<HTMLLIElement>(null)
  useFocusPassedOn(item)
  return (
    <li ref={item} tabIndex={-1} data-ring="inside" data-mark={row.mark}>
      <button
        type="button"
        className={styles.errand}
        data-ring="inside"
        data-floating-row={row.id}
        data-mark={row.mark}
        onClick={open}
      >
        <span className={styles.mark}>{row.mark && <StateGlyph state={glyphs[row.mark]} size={12} />}</span>
        <span className="cut" dir="auto">
          {row.title}
        </span>
        <VuzezCaption caption={row.word} mark={row.mark} className={styles.state} />
      </button>
      {row.approvalId && row.subject && <Verdict key={`${row.approvalId} ${row.subject}`} row={row} {...verdict} />}
    </li>
  )
}

/** Not its button: whoever holds the key a moment too long would leave what they are doing. */
const focusItem = ({ parentElement }: HTMLElement) => parentElement!.focus()

/**
 * Shows the subject and its two buttons, or nothing at all if the subject is too tall. The row
 * above it stays either way, so the conversation can still be opened.
 */
function Verdict({ row, place, isLocked, decide }: VerdictProps) {
  // `place` changes when a row above goes or gets another approval, which is what the arming has
  // to start over for.
  const isArmed = useArmed(BAND_ARMING_MS, place)
  const subject = useRef<HTMLElement>(null)
  const buttons = useRef<HTMLSpanElement>(null)
  // The buttons stand in a fragment, so the parent that `focusItem` reaches is the list item
  // itself.
  useFocusPassedOn(buttons, focusItem)
  // Starts as true because the subject has to be in the page before it can be measured.
  const [isInSight, setInSight] = useState(true)
  // A layout effect runs before the browser paints, so one that is too tall doesn't flash up. At
  // 300 pixels it stays, at 301 it goes.
  useLayoutEffect(() => setInSight(subject.current!.offsetHeight <= HIGHEST_SUBJECT), [])
  // Makes the click handler for one decision. A click before the buttons are armed is dropped
  // without a word.
  const answer = (decision: 'allow' | 'deny') => () => {
    if (isArmed) decide(row, decision)
  }
  // The buttons say no more than yes or no, so assistive technology gets the title and the subject
  // as their description.
  const about = `${row.title}: ${row.subject}`
  // Who had to scroll for the buttons would see only its end.
  if (!isInSight) return null
  return (
    <>
      <code ref={subject} className={styles.subject} dir="ltr">
        {row.subject}
      </code>
      <span ref={buttons} className={styles.verdict}>
        <Button
          data-size="compact"
          disabled={isLocked}
          focusableWhenDisabled
          aria-description={about}
          data-floating-allow={row.id}
          onClick={answer('allow')}
        >
          {translate('approval.allow')}
        </Button>
        <Button
          variant="ghost"
          data-size="compact"
          disabled={isLocked}
          focusableWhenDisabled
          aria-description={about}
          data-floating-deny={row.id}
          onClick={answer('deny')}
        >
          {translate('approval.deny_short')}
        </Button>
      </span>
    </>
  )
}
