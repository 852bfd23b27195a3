/*
 * Draws the sections of the list, each with a heading, its rows and, for a long one, a button that
 * unfolds the rest. No fold state is kept here: it arrives in `FoldedSection`, and the heading and
 * the fold button call back into that object to change it. `rows` holds everything in a section
 * and `shown` what is to be drawn, and the gap between them yields the number of unseen rows that
 * need the person. The rows themselves come from the caller's `drawRow`.
 */
import type { ReactNode } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useCloudFailureNotices } from '#renderer/foundation/state/conversations/cloudFailure.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { PreferredStopButton } from '#renderer/kit/button/StyledToolbar.tsx'
import { ChevronRightIcon, CircleIcon, MoreIcon } from '#renderer/kit/icons/icons.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { sessionListStyles as list, sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'
import type { Session } from './session.ts'
import type { FoldedSection } from './useListView.ts'

/**
 * The section's key goes along with the session, so the caller can tell where a row is being
 * drawn, for instance under "archived" or "hidden".
 */
export type DrawRow = (session: Session, sectionKey: string) => ReactNode

export interface SectionHeaderProps {
  label: string
  shut: boolean
  count: number
  onToggle(): void
  /** How many of the rows that don't show call the person. */
  needs?: number
  icon?: ReactNode
  /** By it the heading moves together with the rows around it. */
  flipId?: string
}

/**
 * The count shows only on a shut section that has rows, but `needs` can show on an open one too,
 * since some of its rows may be folded away. An icon takes the place of the chevron;
 * `aria-expanded` still tells the state.
 */
export const SectionHeader = ({ label, shut, count, onToggle, needs = 0, icon, flipId }: SectionHeaderProps) => (
  <h2 data-flip-id={flipId}>
    <PreferredStopButton className={styles.heading} aria-expanded={!shut} onClick={onToggle} data-ring="inside">
      {icon ?? <ChevronRightIcon size={12} className={list.chevron} data-open={shut ? undefined : ''} />}
      <span className={`${styles.label} cut`} dir="auto">
        {label}
      </span>
      <span className={styles.end}>
        {shut && count > 0 && <span>{formatNumber(count)}</span>}
        {needs > 0 && <span className={list.needs}>{translatePlural('sessions.needs_you_hidden', needs)}</span>}
      </span>
    </PreferredStopButton>
  </h2>
)

/** One that is always open, and shows all it has. */
export const PlainSection = ({ name, label, children }: { name: string; label: string; children: ReactNode }) => (
  <section data-section={name}>
    <h2 className={styles.heading}>
      <span className={`${styles.label} cut`}>{label}</span>
    </h2>
    {children}
  </section>
)

const mark = (state: string, glyph: ReactNode = <StateGlyph state={state} size={13} />) => (
  <span className={list.statusMark} data-state={state}>
    {glyph}
  </span>
)

/**
 * Looked up by the whole section key. Any other key finds nothing, and the heading falls back to
 * its chevron.
 */
const statusMarks: Record<string, ReactNode> = {
  'status:needs_you': mark('needs-you'),
  'status:in_progress': mark('running', <MoreIcon size={12} />),
  'status:blocked': mark('blocked'),
  'status:ready': mark('ready'),
  'status:idle': mark('resting', <CircleIcon size={10} />),
}

interface SectionProps {
  section: FoldedSection
  drawRow: DrawRow
  /** Stands above the rows while the section is open. */
  children?: ReactNode
}

export function Section({ section, drawRow, children }: SectionProps) {
  const { key, label, rows, shown, shut, unfolded, hiddenCount, canToggle } = section
  // Used in the fold button's text: 24 rows read as "24", or as "24+" when the section has older
  // ones beyond them.
  const count = formatNumber(rows.length)
  const notices = useCloudFailureNotices(useHost(({ state }) => state.account.person?.id ?? null))
  // A row that lacks a conversation or a state never calls for attention.
  const calls = ({ conversation, state }: Session) =>
    conversation && state && notices.needsAttention(conversation, state.state)
  // With 12 rows, 5 of them shown, and 3 that call, one of which is shown, this gives 2.
  // `includes` compares by identity, so `shown` has to hold the same objects as `rows`.
  const needs = rows.filter((row) => calls(row) && !shown.includes(row)).length

  // `shown` is drawn even when the section is shut, so whoever builds the section decides which
  // rows stay visible then. Only the children and the fold button depend on `shut` here.
  return (
    <section data-section={key}>
      {label && (
        <SectionHeader
          label={label}
          icon={statusMarks[key]}
          shut={shut}
          count={rows.length}
          needs={needs}
          onToggle={section.toggleShut}
          flipId={`heading ${key}`}
        />
      )}
      {!shut && children}
      <ul className={list.rows}>{shown.map((session) => drawRow(session, key))}</ul>
      {!shut && (unfolded ? canToggle : hiddenCount > 0) && (
        <PreferredStopButton
          className={`${styles.row} ${list.fold}`}
          onClick={() => section.setUnfolded(!unfolded)}
          data-ring="inside"
          // Unfolded it stands elsewhere, and is another one.
          data-flip-id={`fold ${key} ${unfolded}`}
        >
          <span className={`${styles.label} cut`}>
            {unfolded
              ? translate('sessions.show_less')
              : translate('sessions.see_all', { n: section.hasOlder ? `${count}+` : count })}
          </span>
        </PreferredStopButton>
      )}
    </section>
  )
}
