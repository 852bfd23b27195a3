/** What agents write from one conversation to another, by conversation. */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import type { AgentMailEnvelope } from '#core/engine/agentMail.ts'
import { escapeAgentMessageTags } from '#core/records/agentMessage.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import type { FleetResult } from '#renderer/foundation/fleet/client.ts'
import {
  cancelAgentMail,
  deliverAgentMail,
  type MailStatus,
  markAgentMailRead,
  normalizeMailStatus,
  sendAgentMail,
} from '#renderer/foundation/fleet/mail.ts'
import type { SubagentRun } from '#renderer/foundation/fleet/work.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { summarizeWorkerRows } from '#renderer/foundation/state/workers/boards.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { BoardPage } from '#renderer/fleet/board/BoardPage.tsx'
import board from '#renderer/fleet/board/board.module.css'
import { formatEventTime } from '#renderer/fleet/board/formats.ts'
import { inLine } from '#renderer/fleet/board/words.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { ComposeMail, isTooLong, MailEnd, type MailPlace } from './ComposeMail.tsx'
import styles from './mail.module.css'

/**
 * What the list of places is made from. `SessionMailProps` extends it, so the page gets these
 * three beside its own props.
 */
interface Places {
  activeThreadId: string | null
  rows: readonly WorkerRow[]
  agentRuns: readonly SubagentRun[]
}

/** The conversations between which agents can write: the open one first. */
export function mailThreadOptions({ activeThreadId, rows, agentRuns }: Places): MailPlace[] {
  // A conversation without a row among `rows` goes by its id.
  const titleOf = (id: string) => rows.find((row) => row.id === id)?.title ?? id
  // The order here is the order of preference: the open conversation, then the workers, then the
  // owners of agent runs. A run without `ownerSessionId` gives no entry, for there would be
  // nothing to address.
  const all = [
    ...(activeThreadId === null ? [] : [{ value: activeThreadId, label: titleOf(activeThreadId) }]),
    ...summarizeWorkerRows(rows).workers.map(({ id, title }) => ({ value: id, label: title })),
    ...agentRuns.flatMap(({ ownerSessionId: id, title }) => (id ? [{ value: id, label: title }] : [])),
  ]
  // Of several entries with one id the first stays, with its label. Open `open` and runs owned by
  // `urgent`, `open`, `urgent` give `open`, `urgent`. An open conversation without a row thus
  // keeps its id as label, even if a run has a title for it.
  return all.filter(({ value }, at) => all.findIndex((one) => one.value === value) === at)
}

/**
 * From whom to whom, by what the person has chosen as far as it still is there. Else it is the open conversation that
 * writes.
 */
export function mailComposePair(
  places: readonly MailPlace[],
  { active, mailbox, source, destination }: Record<'active' | 'mailbox' | 'source' | 'destination', string | null>,
) {
  // Compares ids as they are, without trimming. Null is never there.
  const has = (id: string | null) => id !== null && places.some(({ value }) => value === id)
  // With no places there is nothing to check against, so any id that isn't blank counts. Otherwise
  // it must be one of the places: `gone` among a, b, c is passed over.
  const isChosen = source?.trim() && (places.length === 0 || has(source))
  // The choice goes first, then the open conversation if it is among the places, then the mailbox.
  // The mailbox isn't checked again, and may be null.
  const from = isChosen ? source!.trim() : has(active) ? active : mailbox
  // With fewer than two places there is no other one to pick, so free text counts: with a alone, `
  // x ` becomes `x`. From two on, the destination has to be among the places.
  const isGiven = destination?.trim() && (places.length < 2 || has(destination))
  // Without a valid choice, the first place other than the writer is taken: from b among a, b, c
  // that is a. With a alone nothing is left, and it is null.
  const to = isGiven ? destination!.trim() : (places.find(({ value }) => value !== from)?.value ?? null)
  // Both ends are returned even when they are the same, so that the fields can go on showing c and
  // c. `isDistinct` also tells that neither is null, and sending relies on that.
  return { source: from, destination: to, isDistinct: from !== null && to !== null && from !== to }
}

/**
 * `satisfies` asks for a text for each `MailStatus`, so a new status without one doesn't compile.
 */
const statusWords = {
  queued: 'fleet.board.queued_label',
  delivering: 'fleet.board.delivering_label',
  delivered: 'fleet.board.delivered_label',
  read: 'fleet.board.read_label',
  failed: 'fleet.board.failed_label',
  canceled: 'fleet.board.canceled_label',
} as const satisfies Record<MailStatus, string>

/**
 * What can be done with a message, and in which statuses. `MailRow` draws a button where the
 * status is in `from`, in the order of these keys: a queued one gets deliver and cancel, a failed
 * one deliver, a delivered one read. `act` calls each `run` with the same four arguments, so
 * another one has to take them too.
 */
const actions = {
  deliver: { label: 'fleet.board.deliver', run: deliverAgentMail, from: ['queued', 'failed'] },
  read: { label: 'actions.mark_read', run: markAgentMailRead, from: ['delivered'] },
  cancel: { label: 'action.cancel', run: cancelAgentMail, from: ['queued'] },
} as const
type MailAction = keyof typeof actions

interface SessionMailProps extends Places {
  /**
   * Added to the page's own count of refreshes before it reaches `Mailbox`, so either can move it.
   */
  seq: number
  /** How many messages wait to be read. */
  onCount(messages: number): void
  /** At the beginning of its first line. */
  head: ReactNode
}

/**
 * Holds which mailbox is shown and how often it was refreshed. `Mailbox` reads and changes
 * messages, `Compose` sends them, and both report back through `refresh`.
 */
export function SessionMail({ seq, onCount, head, ...sources }: SessionMailProps): ReactNode {
  const { activeThreadId, rows, agentRuns } = sources
  // Depends on the three parts rather than on `sources`, which is a new object at each render and
  // would make the list anew every time.
  const places = useMemo(
    () => mailThreadOptions({ activeThreadId, rows, agentRuns }),
    [activeThreadId, rows, agentRuns],
  )
  // The id as it was picked. It isn't cleared when its conversation goes away, so it counts again
  // if that one comes back.
  const [chosen, choose] = useState<string | null>(null)
  // A choice that is no longer among the places gives way to the first one, which is the open
  // conversation where there is one. Null means there are no places at all.
  const mailbox = places.find(({ value }) => value === chosen)?.value ?? places[0]?.value ?? null
  // With `seq` 4, two refreshes hand 6 to the mailbox.
  const [refreshes, setRefreshes] = useState(0)
  // Counts on from the latest number, since it is also called after a wait, from a render that may
  // be old by then.
  const refresh = () => setRefreshes((count) => count + 1)
  // The key on `Mailbox` gives each conversation its own, so the search words and the running
  // action don't carry over to another. `Compose` has no such key and keeps its chosen ends when
  // the mailbox changes.
  return (
    <BoardPage foot={<Compose places={places} active={activeThreadId} mailbox={mailbox} onSent={refresh} />}>
      <div className={board.begin}>
        {head}
        <span className="space" />
        <IconButton
          label={translate('pulls.refresh')}
          icon={<RefreshIcon size={14} />}
          data-size="compact"
          disabled={mailbox === null}
          data-fleet-mail-refresh=""
          onClick={refresh}
        />
      </div>
      {mailbox === null ? (
        <p>{translate('fleet.board.mailbox_no_threads')}</p>
      ) : (
        <>
          <Select
            label={translate('fleet.board.mailbox_thread')}
            value={mailbox}
            options={places}
            onValueChange={choose}
          />
          <Mailbox
            key={mailbox}
            thread={mailbox}
            places={places}
            seq={seq + refreshes}
            onCount={onCount}
            onChanged={refresh}
          />
        </>
      )}
    </BoardPage>
  )
}

interface MailboxProps {
  thread: string
  places: readonly MailPlace[]
  seq: number
  onCount(messages: number): void
  onChanged(): void
}

/**
 * Reads the messages of one conversation, counts those that wait, and lists those that match the
 * search.
 */
function Mailbox({ thread, places, seq, onCount, onChanged }: MailboxProps) {
  const [sought, setSought] = useState('')
  const { data: mail, status } = usePolledEngineResource(
    'GET /v1/threads/{id}/agent-mail',
    { params: { id: thread } },
    { seq },
  )
  // Kept here and not in the row, so that one running action holds back the buttons of all rows.
  const [busy, setBusy] = useState<{ id: string; action: MailAction } | null>(null)
  // Queued, delivering, delivered and read make 2: the first and the third count. Before anything
  // is read it is 0.
  const waiting = mail?.filter((one) => ['queued', 'delivered'].includes(normalizeMailStatus(one.status))).length ?? 0
  // The cleanup sets the count back to 0 when the mailbox goes away, so none is left over from a
  // conversation no longer shown. It also runs before a new count is told. `onCount` should stay
  // the same function between renders, or this runs each time.
  useEffect(() => {
    onCount(waiting)
    return () => onCount(0)
  }, [waiting, onCount])
  // Comes after the hooks, which React needs in the same order at each render. Without data, a
  // null `status` is taken as still loading and any other as a failure.
  if (mail === null) {
    return status === null ? (
      <div role="status" aria-busy aria-label={translate('work.coordinator.loading')}>
        <Skeleton shape="text" lines={3} />
      </div>
    ) : (
      <p role="alert" data-fleet-mail-error="">
        {translate('fleet.error.mail')}
      </p>
    )
  }
  // Blank words become the empty string, which is in any text, so all messages are shown.
  const words = sought.trim().toLocaleLowerCase()
  const nameOf = (id: string) => places.find(({ value }) => value === id)?.label ?? id
  const shown = mail.filter(({ summary, sender, source, destination }) => {
    const ends = [source.thread_id, destination.thread_id]
    // Names as well as ids are searched, for both ends, so a message is also found by the title of
    // the conversation it went to.
    const all = [summary, sender.display_label, sender.identity, ...ends, ...ends.map(nameOf)]
    return all.some((text) => text.toLocaleLowerCase().includes(words))
  })
  // The search field appears from two messages on. It stays while there are words in it, or a list
  // that shrinks to one could hide the reason why nothing matches.
  return (
    <>
      {(mail.length > 1 || sought !== '') && (
        <SearchField
          label={translate('nav.search')}
          placeholder={translate('nav.search')}
          value={sought}
          onValueChange={setSought}
        />
      )}
      {mail.length === 0 ? (
        <p data-fleet-mail-empty="">{translate('fleet.board.mailbox_empty')}</p>
      ) : shown.length === 0 ? (
        <p role="status">{translate('palette.no_match')}</p>
      ) : (
        <ol className={styles.mail} data-fleet-mail-list="">
          {shown.map((one) => (
            <MailRow
              key={one.message_id}
              mail={one}
              from={nameOf(one.source.thread_id)}
              to={nameOf(one.destination.thread_id)}
              busy={busy}
              onBusy={setBusy}
              onChanged={onChanged}
            />
          ))}
        </ol>
      )}
    </>
  )
}

interface MailRowProps {
  mail: AgentMailEnvelope
  from: string
  to: string
  /** One thing is done at a time. */
  busy: { id: string; action: MailAction } | null
  onBusy(busy: MailRowProps['busy']): void
  onChanged(): void
}

function MailRow({ mail, from, to, busy, onBusy, onChanged }: MailRowProps) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  // Asked after a wait, before the outcome is put into state.
  const isHere = useIsHere()
  const [problem, setProblem] = useState<string | null>(null)
  const { message_id: id, sender, destination, summary, delivery_mode: mode, attempt_count: attempts, failure } = mail
  const status = normalizeMailStatus(mail.status)

  // Marks the row as busy, runs the action, and either has the mailbox read again or shows the
  // error in this row.
  async function act(action: MailAction) {
    if (busy) return
    onBusy({ id, action })
    setProblem(null)
    // Goes to the receiving conversation, even when the message is looked at in the mailbox of the
    // one that sent it.
    const result: FleetResult<unknown> = await actions[action].run(api, folder, destination.thread_id, id)
    if (!isHere()) return
    onBusy(null)
    // The row doesn't change its own status: that comes with the mail read anew. `problem` is
    // about this action, while `failure` comes with the message.
    if (result.ok) onChanged()
    else setProblem(result.error)
  }
  // The summary has its tags escaped first, then its credentials redacted. The name of the sending
  // conversation is added below only where it differs from the sender's label, so `One` from `One`
  // stands there once.
  return (
    <li data-fleet-mail-id={id} data-fleet-mail-status={status}>
      <header>
        <b className="cut" dir="auto">
          {sender.display_label}
        </b>
        <span aria-hidden>→</span>
        <span className="cut" dir="auto">
          {to}
        </span>
        <time>{formatEventTime(mail.created_at)}</time>
        <span className={styles.sent} data-mail-status={status}>
          {translate(statusWords[status])}
        </span>
      </header>
      <p dir="auto">{redactCredentials(escapeAgentMessageTags(summary))}</p>
      {failure?.message && <p role="alert">{failure.message}</p>}
      {problem && <p role="alert">{problem}</p>}
      <small>
        {inLine(
          from !== sender.display_label && from,
          translate(mode === 'wake_at_safe_boundary' ? 'fleet.board.wake_toggle' : 'fleet.board.queue_only'),
          attempts > 0 && translate('fleet.board.attempts', { n: formatNumber(attempts) }),
        )}
      </small>
      <span className={styles.doings}>
        {(Object.keys(actions) as MailAction[])
          .filter((action) => (actions[action].from as readonly string[]).includes(status))
          .map((action) => (
            <Button
              key={action}
              variant="ghost"
              data-size="compact"
              loading={busy?.id === id && busy.action === action}
              disabled={!isReady || busy !== null}
              focusableWhenDisabled
              {...{ [`data-fleet-mail-${action}`]: id }}
              onClick={() => void act(action)}
            >
              {translate(actions[action].label)}
            </Button>
          ))}
      </span>
    </li>
  )
}

interface ComposeProps {
  places: readonly MailPlace[]
  active: string | null
  mailbox: string | null
  onSent(): void
}

/**
 * Writes and sends one message. What is chosen is kept apart from what is used: `mailComposePair`
 * works out the real ends from it at each render.
 */
function Compose({ places, active, mailbox, onSent }: ComposeProps) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const isHere = useIsHere()
  // The text is kept under the name of the folder, so another folder has its own.
  const message = useKeptText(`agent mail ${folder}`)
  // Null until the person picks, so the ends follow the open conversation and the mailbox up to
  // then.
  const [ends, setEnds] = useState<{ source: string | null; destination: string | null }>({
    source: null,
    destination: null,
  })
  const [wakes, setWakes] = useState(true)
  const [busy, setBusy] = useState(false)
  const [told, setTold] = useState<{ kind: 'sent' | 'error'; text: string } | null>(null)
  const { source, destination, isDistinct } = mailComposePair(places, { active, mailbox, ...ends })
  // For the checks alone. What is sent is the text as written, with its spaces.
  const text = message.text.trim()

  // Writing the same text again lets go of the key of an earlier attempt. To another receiver it
  // is another message and needs its own id.
  function change(more: Partial<typeof ends>) {
    message.write(message.text)
    setEnds({ ...ends, ...more })
  }

  async function send() {
    const words = message.text
    // An attempt that failed may still have arrived. Its key is taken again, so the second one
    // carries the same `mail_` id and can be told to be the same message.
    const key = message.key ?? newOperationKey()
    // The key is noted before the request goes out, so it is there for the next attempt if this
    // one fails.
    message.send(key)
    setBusy(true)
    setTold(null)
    // Both ends are there: `canSend` asks for `isDistinct`, which is false as soon as one is null.
    const result = await sendAgentMail(api, folder, {
      ...{ sourceThreadId: source!, destinationThreadId: destination!, summary: words, messageId: `mail_${key}` },
      senderDisplayLabel: places.find(({ value }) => value === source)?.label ?? '',
      deliveryMode: wakes ? 'wake_at_safe_boundary' : 'queue_only',
    })
    // Stands before the `isHere` check, because the kept text has to be finished even if the
    // person has left the page meanwhile.
    if (result.ok) message.finish(words)
    if (!isHere()) return
    setBusy(false)
    setTold(
      result.ok ? { kind: 'sent', text: translate('fleet.board.mail_sent') } : { kind: 'error', text: result.error },
    )
    if (result.ok) onSent()
  }
  // With fewer than two places the receiver's field gets no list, and the raw text instead of the
  // worked-out end, so what is typed isn't trimmed or replaced underway. The sender's field does
  // so when there are no places.
  return (
    <ComposeMail
      label={translate('fleet.board.message_summary')}
      placeholder={translate('fleet.board.message_placeholder')}
      text={message.text}
      onText={message.write}
      wakes={wakes}
      wakeLabel={translate('fleet.board.wake_toggle')}
      onWakes={(wakes) => {
        // Waking or not is part of the message too, so this also ends the reuse of an earlier key.
        message.write(message.text)
        setWakes(wakes)
      }}
      busy={busy}
      canSend={isReady && isDistinct && text !== '' && !isTooLong(text)}
      onSend={() => void send()}
      ends={
        <>
          <MailEnd
            word={translate('fleet.mail.from')}
            label={translate('fleet.board.source_thread')}
            places={places}
            value={places.length ? source : ends.source}
            disabled={busy}
            data={{ 'data-fleet-mail-source-input': '' }}
            onChange={(source) => change({ source })}
          />
          <MailEnd
            word={translate('fleet.mail.to')}
            label={translate('fleet.board.destination_thread')}
            places={places.length > 1 ? places : []}
            value={places.length > 1 ? destination : ends.destination}
            disabled={busy}
            data={{ 'data-fleet-mail-destination-input': '' }}
            onChange={(destination) => change({ destination })}
          />
        </>
      }
    >
      {!isDistinct && (
        <p role="status" data-fleet-mail-distinct-notice="">
          {translate('fleet.board.distinct_threads_required')}
        </p>
      )}
      {told && (
        <p role={told.kind === 'sent' ? 'status' : 'alert'} data-fleet-mail-notice={told.kind}>
          {told.text}
        </p>
      )}
    </ComposeMail>
  )
}
