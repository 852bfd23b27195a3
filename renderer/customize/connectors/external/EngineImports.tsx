/*
 * Lists the servers that the Engine offers for import and lets the user add or skip them one by
 * one. The list is read once for an `api`. A decision is sent with the list's revision, after
 * which the list is read again for its newer revision, while the candidates on screen stay. What
 * was decided is held by candidate id, and `Outcome` turns it into words in place of the buttons.
 * One busy flag holds back the buttons of all rows until both requests are through.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { McpImportCandidate } from '#core/engine/connectors.ts'
import { decideMcpImport, listMcpImports, type McpImportList } from '#renderer/apps/connectors/requests.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from './import.module.css'

type Decision = 'approve' | 'decline'

/**
 * Two source kinds share one wording. A kind that isn't here gets the wording for other sources,
 * so an unknown one still shows a row.
 */
const sourceWords = new Map([
  ['claude_json', 'connectors.import.claude'],
  ['claude_desktop', 'connectors.import.claude'],
  ['project_mcp_json', 'connectors.import.project'],
] as const)

/** What the Engine has found in other programs, where the host can't look itself. */
export function EngineImports({ api, onChanged }: { api: HostApi; onChanged(): void }): ReactNode {
  /** Null when it can't be read. */
  const [list, setList] = useState<McpImportList | null>()
  // Kept apart from `list`, by candidate id, so that a row can say what became of it although the
  // list itself isn't changed by a decision.
  const [decided, setDecided] = useState<ReadonlyMap<string, Decision>>(new Map())
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  useEffect(() => {
    // An answer that comes after the component has gone, or after `api` has changed, must not
    // overwrite the state that belongs to the newer one.
    let isOver = false
    listMcpImports(api).then((read) => isOver || setList(read))
    return () => {
      isOver = true
    }
  }, [api])

  async function decide(candidate: McpImportCandidate, decision: Decision) {
    if (!list) return
    setBusy(true)
    setProblem(null)
    const answer = await decideMcpImport(api, list.revision, candidate, decision)
    const isSaved = !!answer && isDone(answer)
    // A new Map, because React compares state by identity and would not render again for one
    // changed in place. When saving fails nothing is entered, so the row keeps its buttons and can
    // be tried again.
    if (isSaved) setDecided((before) => new Map([...before, [candidate.id, decision]]))
    else setProblem(responseProblemText(answer) ?? translate('connectors.not_saved'))
    // Those that are shown stay, with what was decided about them.
    const next = await listMcpImports(api)
    // Just the revision is taken over. Taking the new candidates as well could make decided rows
    // vanish. When this read fails, the old list and its revision stay as they are.
    if (next) setList({ ...list, revision: next.revision })
    setBusy(false)
    // Called after a saved decline too, not just after an approval.
    if (isSaved) onChanged()
  }

  // `undefined` means still loading and `null` means unreadable. This has to come before the
  // `!list` check, which would take both for a failure.
  if (list === undefined) {
    return (
      <div role="status" aria-busy aria-label={translate('connectors.loading')} className={styles.section}>
        <Skeleton height={40} delay={150} />
        <Skeleton height={40} delay={150} />
        <Skeleton height={40} delay={150} />
      </div>
    )
  }
  if (!list) return <Notice tone="warning">{translate('connectors.import.blocked')}</Notice>
  if (list.candidates.length === 0) return <p>{translate('connectors.import.none')}</p>
  return (
    <section className={styles.section}>
      <ul className={styles.servers}>
        {list.candidates.map((candidate) => {
          const { id, name, source_kind, destination, env_keys } = candidate
          // The Map's keys are literal types, so it is widened here to be asked for any string.
          // The result is `undefined` for an unknown kind.
          const source = (sourceWords as ReadonlyMap<string, 'connectors.import.claude'>).get(source_kind)
          return (
            <li key={id}>
              <div className={styles.words}>
                <b>{name}</b>
                <small>{translate(source ?? 'connectors.import.other')}</small>
                <code>{[destination, env_keys.join(', ')].filter(Boolean).join(' · ')}</code>
              </div>
              <div className={styles.deed}>
                <Outcome {...{ candidate, isBusy }} decision={decided.get(id)} onDecide={decide} />
              </div>
            </li>
          )
        })}
      </ul>
      {problem && <Notice tone="error">{problem}</Notice>}
    </section>
  )
}

interface OutcomeProps {
  candidate: McpImportCandidate
  decision: Decision | undefined
  isBusy: boolean
  onDecide(candidate: McpImportCandidate, decision: Decision): unknown
}

function Outcome({ candidate, decision, isBusy, onDecide }: OutcomeProps) {
  // The order counts: a decision made here goes before the candidate's own flags, and a conflict
  // before a block. Buttons are left for a candidate with none of these.
  if (decision) return translate(decision === 'approve' ? 'connectors.import.added' : 'connectors.import.skipped')
  if (candidate.conflict) return translate('connectors.import.conflict')
  if (candidate.hard_blocked) return translate('connectors.import.refused')
  return (
    <>
      <Button variant="ghost" data-size="compact" disabled={isBusy} onClick={() => onDecide(candidate, 'decline')}>
        {translate('connectors.import.skip')}
      </Button>
      <Button data-size="compact" disabled={isBusy} onClick={() => onDecide(candidate, 'approve')}>
        {translate('connectors.import.add')}
      </Button>
    </>
  )
}
