/** What the members of a mission write to each other; the person can write in the place of one of them. */
import { type ReactNode, useState } from 'react'
import type { AgentMailEnvelope } from '#core/engine/agentMail.ts'
import type { FleetMembership } from '#core/engine/fleet.ts'
import { escapeAgentMessageTags, sanitizePeerSender, unwrapAgentMessage } from '#core/records/agentMessage.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { longestMailLabel, sanitizeMailText } from '#renderer/foundation/fleet/mailText.ts'
import { postMissionMail } from '#renderer/foundation/fleet/missionMail.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { formatDayTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { BoardPage } from '#renderer/fleet/board/BoardPage.tsx'
import board from '#renderer/fleet/board/board.module.css'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArrowRightIcon, RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { ComposeMail, isTooLong, MailEnd, type MailPlace } from './ComposeMail.tsx'
import styles from './mail.module.css'
import { useMailPage } from './useMailPage.ts'

/**
 * Ten seconds between two looks at the membership, so that a member whose conversation begins
 * later turns up without a refresh.
 */
const membersMs = 10_000

/** Who can be written to: those whose conversation is there. */
export function missionMemberOptions({ coordinator, workers }: FleetMembership): MailPlace[] {
  // The coordinator comes first and is thereby the first to be suggested. A worker without a name
  // goes by its task.
  const all = [
    { thread: coordinator, label: translate('composer.coordinator_mode') },
    ...workers.map((worker) => ({ thread: worker, label: worker.name || worker.task_id })),
  ]
  const places = all.flatMap(({ thread, label }) =>
    thread?.availability === 'thread' && thread.thread_id ? [{ value: thread.thread_id, label }] : [],
  )
  // A conversation listed twice stays under its first label: of a, b, a the last is dropped,
  // because the search for a ends at place 0 and not at 2. A worker in the coordinator's
  // conversation is thus shown as the coordinator.
  return places.filter(({ value }, at) => places.findIndex((one) => one.value === value) === at)
}

/**
 * If nothing is left of the label once it is sanitized, the id of the conversation stands in for
 * it.
 */
const senderLabel = (label: string, thread: string) =>
  sanitizeMailText(label, longestMailLabel) || sanitizeMailText(thread, longestMailLabel)

/**
 * An end that is absent or null is open, and one is suggested for it. An id is a choice, and is
 * not replaced even when that member is gone.
 */
export interface MissionMailEnds {
  source?: string | null
  destination?: string | null
  wakes?: boolean
}

interface MissionMailPanelProps {
  runId: string
  activeThreadId: string | null
  /** What the person has chosen. It outlives the panel, as the board does. */
  ends: MissionMailEnds
  onEnds(ends: MissionMailEnds): void
  /** At the beginning of its first line. */
  head: ReactNode
}

export function MissionMailPanel({ runId, activeThreadId, ends, onEnds, head }: MissionMailPanelProps): ReactNode {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  // Counting up asks for both the mail and the members again.
  const [refreshes, setRefreshes] = useState(0)
  // Where each page begins, from the first to the one being shown. Loading more after [0] with a
  // `nextAfter` of 40 gives [0, 40], and going back drops the 40. The first entry is never
  // dropped, as the way back is offered only with more than one; hence the `!` below.
  const [cursors, setCursors] = useState<readonly number[]>([0])
  const { page, problem } = useMailPage(runId, cursors.at(-1)!, refreshes)
  const members = usePolledEngineResource(
    'GET /v1/fleet/runs/{id}/membership',
    { params: { id: runId } },
    { seq: refreshes, poll: membersMs },
  )
  // Kept under the id of the mission, so each has its own unsent words.
  const message = useKeptText(`mission mail ${runId}`)
  const [busy, setBusy] = useState(false)
  // What became of the last attempt; null again as soon as anything about the message changes.
  const [told, setTold] = useState<{ kind: 'queued' } | { kind: 'failed'; error: string } | null>(null)
  const isHere = useIsHere()

  const places = members.data ? missionMemberOptions(members.data) : []
  const has = (thread: string | null | undefined) => places.some(({ value }) => value === thread)
  // The conversation the person has open writes, if it belongs to the mission; otherwise the first
  // place does.
  const first = has(activeThreadId) ? activeThreadId : (places[0]?.value ?? null)
  // A chosen sender who has left gives null, which blocks sending. Falling back to `first` would
  // let the message go out in another's name unnoticed.
  const source = ends.source == null ? first : has(ends.source) ? ends.source : null
  // Nobody writes to themselves, so the sender is not offered as a recipient. With a, b and c
  // there and b open, b writes and a is suggested.
  const others = places.filter(({ value }) => value !== source)
  const chosen = others.some(({ value }) => value === ends.destination) ? ends.destination! : null
  // Follows the same rule as the sender. If the person makes the present recipient the sender, the
  // destination is set to null and suggested afresh: with only a and b, turning a → b around by
  // choosing b gives b → a.
  const destination = ends.destination == null ? (others[0]?.value ?? null) : chosen
  const { wakes = false } = ends
  const text = message.text.trim()
  // Also waits for the page of mail. Nothing is sent before the mission's messages could be read.
  const canSend = page !== null && source !== null && destination !== null && text !== '' && !isTooLong(text)

  /** Other words, or to others, are another message. */
  function change(more: MissionMailEnds) {
    setTold(null)
    // The same words are written once more, so that a change of ends counts as a new text does and
    // an earlier attempt's key isn't carried over to it.
    message.write(message.text)
    onEnds({ ...ends, ...more })
  }

  async function send() {
    // Held on to, because `finish` has to be told which words were sent, not those that are there
    // when the answer comes.
    const words = message.text
    // A key left from an earlier attempt is used again, so a repeated message has the same
    // `messageId` as the first and can be recognised as the same one.
    const key = message.key ?? newOperationKey()
    // Noted before the request goes out: if the answer never arrives, the key is already with the
    // words.
    message.send(key)
    // Turns suggested ends into chosen ones. Otherwise a change in the membership could point a
    // second attempt, under the same key, at somebody else. `change` won't do here, as it treats
    // the message as a new one.
    onEnds({ ...ends, source, destination })
    setBusy(true)
    setTold(null)
    const label = places.find(({ value }) => value === source)?.label ?? ''
    const mail = {
      ...{ messageId: `mail_${key}`, sourceThreadId: source!, destinationThreadId: destination! },
      ...{ summary: text, senderDisplayLabel: senderLabel(label, source!) },
      deliveryMode: wakes ? ('wake_at_safe_boundary' as const) : ('queue_only' as const),
    }
    const result = await postMissionMail(api, folder, runId, mail, isHere)
    // Stands before the check below, so a message that was sent is done with even if the person
    // has left the panel meanwhile.
    if (result.ok) message.finish(words)
    // From here on only the panel's own state is set, which is of no use once it is gone.
    if (!isHere()) return
    setBusy(false)
    setTold(result.ok ? { kind: 'queued' } : { kind: 'failed', error: result.error })
    // Shows the new message without waiting. After a failure the words stay in the field for
    // another try.
    if (result.ok) setRefreshes((count) => count + 1)
  }

  // Senders who are no longer among the places, or never were, are shown by their sanitized id.
  const nameOf = (thread: string) => places.find(({ value }) => value === thread)?.label ?? sanitizePeerSender(thread)
  // While the members are unknown nothing is said about their number; an empty list for now
  // doesn't mean that there is nobody.
  const isAlone = members.data !== null && places.length < 2
  return (
    <BoardPage
      foot={
        places.length >= 2 && (
          <ComposeMail
            label={translate('composer.label')}
            text={message.text}
            onText={(words) => {
              // The ends stay as they are, so only the last outcome is cleared; `write` takes the
              // new words.
              setTold(null)
              message.write(words)
            }}
            wakes={wakes}
            wakeLabel={translate('fleet.mail.wake')}
            onWakes={(wakes) => change({ wakes })}
            busy={busy}
            canSend={canSend}
            onSend={() => void send()}
            ends={
              <>
                <MailEnd
                  word={translate('fleet.mail.from')}
                  label={translate('fleet.mail.from')}
                  places={places}
                  value={source}
                  disabled={busy}
                  data={{ 'data-fleet-mail-source-input': '' }}
                  onChange={(next) => change({ source: next, destination: next === destination ? null : destination })}
                />
                <MailEnd
                  word={translate('fleet.mail.to')}
                  label={translate('fleet.mail.to')}
                  places={others}
                  value={destination}
                  disabled={busy}
                  data={{ 'data-fleet-mail-destination-input': '' }}
                  onChange={(next) => change({ source, destination: next })}
                />
              </>
            }
          >
            {told?.kind === 'failed' && <p role="alert">{told.error}</p>}
            <p role="status">{told?.kind === 'queued' && translate('fleet.mail.queued')}</p>
          </ComposeMail>
        )
      }
    >
      <div className={board.begin} data-fleet-mission-mail={runId}>
        {head}
        <span className="space" />
        <IconButton
          label={translate('pulls.refresh')}
          icon={<RefreshIcon size={14} />}
          data-size="compact"
          onClick={() => setRefreshes((count) => count + 1)}
        />
      </div>
      {problem !== null ? (
        <p role="alert">{problem}</p>
      ) : page === null ? (
        <Skeleton shape="text" lines={2} delay={0} />
      ) : page.events.length === 0 ? (
        <p>{translate('work.coordinator.transcript_empty')}</p>
      ) : (
        <MailList events={page.events.map(({ envelope }) => envelope)} nameOf={nameOf} />
      )}
      {(cursors.length > 1 || page?.hasMore) && (
        <div className={board.begin}>
          {cursors.length > 1 && (
            <Button variant="ghost" data-size="compact" onClick={() => setCursors(cursors.slice(0, -1))}>
              {translate('your_vuzez.back')}
            </Button>
          )}
          {page?.hasMore && (
            <Button variant="ghost" data-size="compact" onClick={() => setCursors([...cursors, page.nextAfter])}>
              {translate('pulls.load_more')}
            </Button>
          )}
        </div>
      )}
      {members.data === null && members.status !== null && <p role="alert">{translate('fleet.error.members')}</p>}
      {isAlone && <p>{translate('fleet.mail.members_needed')}</p>}
    </BoardPage>
  )
}

/** Each message once, where it came first and as it stands now. */
function MailList({ events, nameOf }: { events: AgentMailEnvelope[]; nameOf(thread: string): string }) {
  // A `Map` keeps a key at the place where it was first set, but with the value set last. Events
  // for the messages 1, 2, 1 give 1 as the third event has it, then 2. This holds within the page
  // shown; a message that returns on a later page is listed there again.
  const messages = [...new Map(events.map((mail) => [mail.message_id, mail])).values()]
  return (
    <>
      <p className={styles.notice}>{translate('work.peer_message.notice')}</p>
      <ol className={styles.mail}>
        {messages.map(({ message_id: id, source, destination, summary, created_at: at }) => (
          <li key={id} data-untrusted-peer-message="">
            <header>
              <b className="cut" dir="auto">
                {nameOf(source.thread_id)}
              </b>
              <span role="img" aria-label={translate('fleet.mail.to')}>
                <ArrowRightIcon size={12} />
              </span>
              <b className="cut" dir="auto">
                {nameOf(destination.thread_id)}
              </b>
              <time>{formatDayTime(at)}</time>
            </header>
            <p dir="auto" data-peer-body="">
              {redactCredentials(escapeAgentMessageTags(unwrapAgentMessage(summary)?.body ?? summary))}
            </p>
          </li>
        ))}
      </ol>
    </>
  )
}
