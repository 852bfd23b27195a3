/** How one attempt at a task has ended, and what proves it. */
import { type ReactNode, useId, useState } from 'react'
import type { FleetEvidence, FleetReceipt } from '#core/engine/fleet.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { readFleetEvidence } from '#renderer/foundation/fleet/client.ts'
import { buildEvidenceView, type FleetEvidenceView } from '#renderer/foundation/fleet/evidence.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { FileImageIcon, FileTextIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { BoardStatusMark } from './BoardStatusMark.tsx'
import styles from './board.module.css'
import { formatByteSize, formatEventTime } from './formats.ts'
import { OpenSession, type WaysToSessions } from './OpenSession.tsx'
import { type BoardMark, inLine, receiptStateMark, resultWord } from './words.ts'

/**
 * Null beside these kinds means that nobody has asked for the evidence yet.
 */
type Evidence = { kind: 'loading' } | { kind: 'ready'; evidence: FleetEvidence } | { kind: 'failed'; error: string }

/**
 * Attempts at the same task differ only in the last part: run "r", task "t" and attempt 2 give
 * "r:t:2".
 */
export const receiptKey = ({ run_id, task_id, attempt }: FleetReceipt): string => `${run_id}:${task_id}:${attempt}`

interface ReceiptCardProps {
  receipt: FleetReceipt
  /** Of its task. */
  name: string
  ways: WaysToSessions
  /** Only of the latest attempt at a task it is still known what proves it. */
  isLatest: boolean
}

/**
 * The card draws itself from the receipt at once. The evidence is read when the drawer is first
 * opened, and then goes through `buildEvidenceView` into both the chips and the drawer.
 */
export function ReceiptCard({ receipt, name, ways, isLatest }: ReceiptCardProps): ReactNode {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isHere = useIsHere()
  const drawerId = useId()
  const [isOpen, setOpen] = useState(false)
  const [state, setState] = useState<Evidence | null>(null)
  const { run_id: run, task_id: task, worker_id: worker, attempt, result, score, resolved_route: route } = receipt
  // Built at each render, with null in place of the evidence until it is ready. Chips and drawer
  // share this one view, so they can't disagree.
  const view = buildEvidenceView(receipt, state?.kind === 'ready' ? state.evidence : null)
  // `||` rather than `??`: a summary of blanks is trimmed to an empty string and must give way to
  // the one of the view too. Credentials are taken out of the receipt's own text before it is
  // shown.
  const summary = redactCredentials(receipt.summary?.trim() ?? '') || view.summary
  // The same key finds the problem shown on this card and is handed to `OpenSession`, so the two
  // must stay equal. The prefix keeps it apart from the "worker:" keys of the worker cards.
  const at = `receipt:${receiptKey(receipt)}`

  // Sets `loading` before it waits, which is what keeps `toggle` from asking a second time. An
  // answer that comes when `isHere` says no is dropped. A refusal is kept as text for the drawer.
  async function read() {
    setState({ kind: 'loading' })
    const told = await readFleetEvidence(api, folder, run, task)
    if (isHere()) setState(told.ok ? { kind: 'ready', evidence: told.data } : { kind: 'failed', error: told.error })
  }

  // `isOpen` is still the value before the press here, so `!isOpen` means that the drawer is being
  // opened. Ready evidence is kept and a reading under way is left alone; after a failure, closing
  // and opening again asks anew.
  function toggle() {
    setOpen(!isOpen)
    if (!isOpen && state?.kind !== 'ready' && state?.kind !== 'loading') void read()
  }

  // Leaves out what is null or undefined but keeps a zero: value 0 of 10 reads "0/10", and value 8
  // without a maximum reads "8". With neither, the string is empty.
  const scored = score && [score.value, score.max].flatMap((one) => (one == null ? [] : formatNumber(one))).join('/')
  // Stays falsy without a route, which leaves out both the route text and the `data-worker-route`
  // attribute.
  const model = route && inLine(route.provider_id, route.wire_model_id, route.protocol, route.reasoning_effort)
  // The evidence button needs both a receipt that says evidence is available and the latest
  // attempt. The drawer shows its placeholder for everything that is neither failed nor ready, so
  // also in the render before the reading has begun. `OpenSession` gets no thread here, just the
  // saved session, if there is one.
  return (
    <li className={styles.receipt} data-fleet-receipt={task} data-receipt-result={result}>
      <BoardStatusMark state={receiptStateMark(result)} word={resultWord(receipt)} />
      <h4 className="cut" dir="auto">
        {name}
        <small>{resultWord(receipt)}</small>
      </h4>
      <time>{formatEventTime(receipt.completed_at)}</time>
      {summary && <p dir="auto">{summary}</p>}
      {view.items.length > 0 && (
        <div className={styles.chips} data-fleet-receipt-artifacts="">
          {view.items.map(({ label, path, isImage, sizeBytes }) => (
            <Chip
              key={`${path} ${label}`}
              title={path ?? label}
              icon={isImage ? <FileImageIcon size={12} /> : <FileTextIcon size={12} />}
            >
              <span className="cut">{label}</span>
              <small>{formatByteSize(sizeBytes)}</small>
            </Chip>
          ))}
        </div>
      )}
      {ways.problems[at] && (
        <p role="alert" data-fleet-receipt-resume-error="">
          {ways.problems[at]}
        </p>
      )}
      <small className="cut" data-worker-route={model ? '' : undefined}>
        {inLine(
          task,
          translate('fleet.board.attempts', { n: formatNumber(attempt) }),
          scored,
          model && translate('fleet.receipt.route', { model }),
          worker,
        )}
      </small>
      <span className={styles.doings}>
        {receipt.evidence_available && isLatest && (
          <Button
            variant="ghost"
            data-size="compact"
            aria-expanded={isOpen}
            aria-controls={isOpen ? drawerId : undefined}
            data-fleet-inspect-evidence=""
            onClick={toggle}
          >
            {translate(isOpen ? 'fleet.board.hide_evidence' : 'fleet.board.inspect_evidence')}
          </Button>
        )}
        <OpenSession
          ways={ways}
          at={at}
          thread={null}
          savedSession={receipt.saved_session_id ?? null}
          data={{ 'data-fleet-receipt-open-session': task }}
        />
      </span>
      {isOpen && (
        <div id={drawerId} className={styles.drawer} data-fleet-evidence-drawer={task}>
          {state?.kind === 'failed' ? (
            <p role="alert">{state.error}</p>
          ) : state?.kind === 'ready' ? (
            <Details view={view} />
          ) : (
            <div role="status" aria-busy aria-label={translate('fleet.board.evidence_loading')}>
              <Skeleton shape="text" lines={3} />
            </div>
          )}
        </div>
      )}
    </li>
  )
}

/**
 * Null means that the check has no verdict yet. It must be asked for first: null is falsy, and
 * would otherwise read as failed.
 */
function checkState(passed: boolean | null): { state: BoardMark; word: string } {
  if (passed === null) return { state: 'resting', word: translate('fleet.board.pending') }
  return passed
    ? { state: 'ready', word: translate('fleet.board.passed') }
    : { state: 'blocked', word: translate('fleet.board.failed') }
}

/**
 * Drawn when the evidence is ready. Checks go before the preview text, which is shown only when
 * there isn't a single check; pictures are shown in both cases.
 */
function Details({ view }: { view: FleetEvidenceView }): ReactNode {
  // Items without picture data are left out here; they still have their chip on the card. Building
  // new objects also tells TypeScript that `dataUrl` is there.
  const pictures = view.items.flatMap(({ label, dataUrl }) => (dataUrl ? [{ label, dataUrl }] : []))
  return (
    <>
      {view.truncated && <p>{translate('fleet.board.evidence_truncated')}</p>}
      {view.checks.length > 0 && (
        <ul className={styles.verdicts}>
          {view.checks.map(({ name, passed, detail }) => (
            <li key={name}>
              <BoardStatusMark {...checkState(passed)} />
              <code>{name}</code>
              {detail && <pre dir="ltr">{detail}</pre>}
            </li>
          ))}
        </ul>
      )}
      {pictures.map(({ label, dataUrl }) => (
        <figure key={dataUrl}>
          <img src={dataUrl} alt={label} />
          <figcaption>{label}</figcaption>
        </figure>
      ))}
      {view.checks.length === 0 && view.previewText && <pre dir="ltr">{view.previewText}</pre>}
    </>
  )
}
