/*
 * Shows two lists for one repository: the tickets being worked on, and what would have been done
 * while only watching. Both come from the maintainer store under the repository's id, so new work
 * there renders them again. A ticket becomes a row with a mark, a line of facts and one pressing
 * action, which runs through the shared action registry with a target built from the ticket.
 * Entries of the second list are only read and offer no action.
 */
import type { ReactNode } from 'react'
import type { MaintainerRepository, MaintainerTicket, WouldHaveDone } from '#renderer/foundation/maintainer/records.ts'
import { useMaintainer } from '#renderer/foundation/maintainer/state.ts'
import { whenText } from '#renderer/foundation/schedule/schedules.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatDollars } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { EyeIcon } from '#renderer/kit/icons/icons.ts'
import { isHttpUrl } from '#renderer/panes/browser/tabs.ts'
import { InlineAction, RoutineListRow, RowContext, Words } from '#renderer/routines/page/Row.tsx'
import { Section } from '#renderer/routines/page/Section.tsx'
import page from '#renderer/routines/page/routines.module.css'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import type { ActionTarget } from '#renderer/shell/actions/types.ts'
import styles from './repository.module.css'
import { ticketLine, ticketStateMark } from './words.ts'

/** What the Vuzez works on there, and what it would do if it didn't only watch. */
export function Tickets({ repository: { id, limit } }: { repository: MaintainerRepository }): ReactNode {
  const context = useCommandContext()
  // Undefined as long as the store holds no work for this repository. Both lists are then empty
  // but neither says so, because the sentences for an empty list need a length of exactly 0; the
  // page doesn't claim that there are no tickets before it knows.
  const work = useMaintainer(({ work }) => work[id])
  return (
    <div className={styles.work}>
      <RowContext value={context}>
        <Section name="tickets" title={translate('maintainer.tickets')}>
          <ul>
            {work?.tickets.map((ticket) => (
              <TicketRow key={ticket.id} ticket={ticket} repoId={id} more={limit.perTicketUsd} />
            ))}
          </ul>
          {work?.tickets.length === 0 && <p className={page.said}>{translate('maintainer.no_tickets')}</p>}
        </Section>
      </RowContext>
      <Section
        name="would-have-done"
        title={translate('maintainer.would_have')}
        remark={translate('maintainer.would_have_line')}
      >
        <ul>
          {work?.wouldHaveDone.map((one) => (
            <WouldHaveRow key={one.id} {...one} />
          ))}
        </ul>
        {work?.wouldHaveDone.length === 0 && <p className={page.said}>{translate('maintainer.would_have_none')}</p>}
      </Section>
    </div>
  )
}

/**
 * Lets through http and https addresses alone. Anything else, also an empty or absent one, becomes
 * null, so no other kind of address reaches openExternal.
 */
const webAddress = (url: string | null | undefined) => (url && isHttpUrl(url) ? url : null)

interface TicketProps {
  ticket: MaintainerTicket
  repoId: string
  /** Dollars that can be allowed at once. */
  more: number
}

/**
 * A ticket that needs the person offers to allow more money, in every other state the offer is to
 * stop it. The two actions have different keys, so React replaces the button when the state
 * changes instead of turning one into the other under the pointer or focus.
 */
function TicketRow({ ticket, repoId, more }: TicketProps) {
  const api = useHost(({ api }) => api)
  const { id, title, state, revision, result } = ticket
  const [url, pr] = [webAddress(ticket.url), webAddress(result?.url)]
  // The result's address wins over the ticket's own. With neither, the row gets null for onOpen
  // and can't be opened.
  const address = pr ?? url
  const [needs, running] = [state === 'needs_you', state === 'running']
  // Carries the revision this row was drawn from, so an action can say which state of the ticket
  // the person was looking at. Both addresses are the filtered ones.
  const target: ActionTarget<'ticket'> = { kind: 'ticket', id, repoId, title, url, pr, needs, running, revision }
  const { mark, text } = ticketStateMark(ticket)
  return (
    <RoutineListRow
      mark={mark}
      name={title}
      line={ticketLine(ticket)}
      state={text}
      target={target}
      onOpen={address === null ? null : () => void api.openExternal(address).catch(() => {})}
      urgent={
        needs ? (
          <InlineAction
            key="allow"
            id="ticket.allow"
            target={target}
            label="maintainer.allow_more"
            values={{ amount: formatDollars(more) }}
            urgent
          />
        ) : (
          <InlineAction key="stop" id="ticket.stop" target={target} label="action.stop" urgent />
        )
      }
      data={{ 'data-ticket': id, 'data-ticket-state': state }}
    />
  )
}

/**
 * The reason and the time are joined by a dot, and an empty one is left out together with its dot.
 * Only a dropped entry gets a state at the end of its row.
 */
function WouldHaveRow({ id, title, why, state, at }: WouldHaveDone) {
  return (
    <li className={page.row} data-would-have={id} data-would-have-state={state}>
      <div className={page.start}>
        <span className={page.mark} aria-hidden>
          <EyeIcon />
        </span>
        <Words name={title} line={[why, whenText(at)].filter(Boolean).join(' · ')} />
      </div>
      {state === 'dropped' && (
        <div className={page.fate}>
          <span className={page.state}>{translate('maintainer.dropped')}</span>
        </div>
      )}
    </li>
  )
}
