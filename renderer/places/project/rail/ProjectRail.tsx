/** What every conversation of a project is given, and who sees it. */
import { type ReactNode, useState } from 'react'
import type { ProjectDetail, ProjectProgram } from '#renderer/foundation/cloud/projects.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { formatClockTime, formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { getLocale, translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { AttachIcon, LockIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection, SectionGroup } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Avatar, AvatarStack } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import styles from '#renderer/places/project/project.module.css'
import type { ProjectData } from '#renderer/places/project/useProjectDetail.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { closePlace } from '#renderer/shell/stores/place.ts'
import { openRoutines } from '#renderer/shell/stores/routines.ts'
import { InstructionsEditor } from './InstructionsEditor.tsx'

/**
 * Limits the rows under memory, not its count: with nine summaries the section says 9 and lists
 * the first six.
 */
const mostAnswers = 6
/**
 * Limits the avatars only. The label of the stack and the number beside it cover all members.
 */
const mostFaces = 5
/**
 * These must be the `value` of the sections below, letter for letter, since the group is given
 * them as its default. A new section needs its value here to be treated like the others.
 */
const sections = ['instructions', 'context', 'memory', 'scheduled', 'visibility']

interface ProjectRailProps {
  data: ProjectData
  person: string
  onDetail(change: (detail: ProjectDetail) => ProjectDetail): void
}

/**
 * Lays out five sections over one set of data. The detail is always there, while files, programs
 * and people may be missing, and each section has to say so itself. Counts treat what is missing
 * as zero: two notes and no list of files make 2. For a member the memory's count stays 0 whatever
 * the detail holds, in line with the section's refusal to list it.
 */
export function ProjectRail({ data, person, onDetail }: ProjectRailProps): ReactNode {
  const { detail, files } = data
  const isOwner = detail.role === 'owner'
  // `as const` keeps the level as the literal 2, where a plain object would widen it to any
  // number.
  const common = { headingLevel: 2 } as const
  return (
    <aside className={styles.rail} aria-label={translate('projects.rail')}>
      <SectionGroup multiple defaultValue={sections}>
        <CollapsibleSection {...common} value="instructions" title={translate('projects.instructions')}>
          <InstructionsEditor detail={detail} person={person} onDetail={onDetail} />
        </CollapsibleSection>
        <CollapsibleSection
          {...common}
          value="context"
          title={translate('projects.context')}
          count={detail.notes.length + (files?.length ?? 0)}
        >
          <Context data={data} />
        </CollapsibleSection>
        <CollapsibleSection
          {...common}
          value="memory"
          title={translate('projects.memory')}
          count={isOwner ? detail.runSummaries.length : 0}
        >
          <Memory detail={detail} />
        </CollapsibleSection>
        <CollapsibleSection {...common} value="scheduled" title={translate('projects.scheduled')}>
          <Scheduled data={data} />
        </CollapsibleSection>
        <CollapsibleSection {...common} value="visibility" title={translate('projects.visibility')}>
          <Visibility data={data} />
        </CollapsibleSection>
      </SectionGroup>
    </aside>
  )
}

/**
 * Notes are given in full, files as a number with the first three names: five files read as 5 and
 * three names.
 */
function Context({ data: { detail, files } }: { data: ProjectData }) {
  // True for an empty list of files and for a missing one. The second line further down tells them
  // apart, so that a list that couldn't be had isn't passed off as an empty one.
  const isEmpty = detail.notes.length === 0 && !files?.length
  return (
    <div className={styles.body}>
      {detail.notes.map(({ id, content }) => (
        <p key={id} dir="auto" className={styles.words}>
          {content}
        </p>
      ))}
      {files && files.length > 0 && (
        <p className={styles.attached}>
          <AttachIcon />
          <span className="cut">
            {translatePlural('projects.context.files', files.length)}{' '}
            <small>
              {files
                .slice(0, 3)
                .map(({ name }) => name)
                .join(', ')}
            </small>
          </span>
        </p>
      )}
      {isEmpty && <p className={styles.quiet}>{translate('projects.context.empty')}</p>}
      {isEmpty && !files && <p className={styles.quiet}>{translate('projects.context.files_unavailable')}</p>}
    </div>
  )
}

/**
 * The role is asked first, so a member is told that this is for owners and doesn't learn whether
 * there is anything. The summaries are taken in the order they arrive, so the first six depend on
 * whoever supplies them.
 */
function Memory({ detail: { role, runSummaries } }: Pick<ProjectData, 'detail'>) {
  if (role !== 'owner') return <p className={styles.quiet}>{translate('projects.memory.owner_only')}</p>
  if (runSummaries.length === 0) return <p className={styles.quiet}>{translate('projects.memory.empty')}</p>
  return (
    <dl className={styles.body}>
      {runSummaries.slice(0, mostAnswers).map(({ id, title, summary, updatedAt }) => (
        <div key={id}>
          <dt dir="auto">{title}</dt>
          <dd dir="auto">{summary}</dd>
          {updatedAt && (
            <dd>
              <Tooltip label={formatClockTime(updatedAt)}>
                <time dateTime={updatedAt}>{formatRelativeTime(updatedAt)}</time>
              </Tooltip>
            </dd>
          )}
        </div>
      ))}
    </dl>
  )
}

function Scheduled({ data: { detail, programs } }: { data: ProjectData }) {
  // Holds one id, so opening a row closes the one before. The hook stands ahead of the early
  // returns because React needs the same hooks in each render.
  const [open, setOpen] = useState<string | null>(null)
  if (detail.role !== 'owner') return <p className={styles.quiet}>{translate('projects.scheduled.owner_only')}</p>
  // Missing programs are unknown ones. Only a list that is there may be called empty.
  if (!programs) return <p className={styles.quiet}>{translate('projects.scheduled.unavailable')}</p>
  // Programs with another trigger, or without an execution, don't belong here. If they are all
  // that exists, the section counts as empty.
  const scheduled = programs.filter(({ execution }) => execution?.trigger === 'schedule')
  if (scheduled.length === 0) return <p className={styles.quiet}>{translate('projects.scheduled.empty')}</p>
  return (
    <ul className={styles.body}>
      {scheduled.map((program) => {
        const { id } = program
        const isOpen = id === open
        return (
          <li key={id} data-project-scheduled={id}>
            <button
              type="button"
              className={styles.planned}
              aria-expanded={isOpen}
              data-project-scheduled-toggle=""
              onClick={() => setOpen(isOpen ? null : id)}
            >
              <span className="cut">
                <bdi>{program.name}</bdi>
              </span>
              <ProgramState program={program} />
            </button>
            {isOpen && <ProgramDetail program={program} />}
          </li>
        )
      })}
    </ul>
  )
}

/**
 * The first case that fits wins. A program waiting for review says so even if its status is
 * 'enabled', and whatever is neither that nor enabled reads as paused.
 */
function ProgramState({ program: { reviewRequired, status, execution } }: { program: ProjectProgram }) {
  if (reviewRequired || status === 'draft') {
    const detail = translate('projects.scheduled.review')
    return <StatusLine state="needs-you" word={translate('state.needs_you')} detail={detail} size={12} />
  }
  if (status !== 'enabled') return <small>{translate('projects.scheduled.paused')}</small>
  // Without a next run there is no time to name, and the line says just that the program is
  // active. A reason is shown beside it and not instead: a program can be active and blocked at
  // once.
  const when = formatRelativeTime(execution?.nextRunAt)
  const active = translate('projects.scheduled.active')
  return (
    <>
      <small>
        {when ? translate('common.pair', { a: active, b: translate('projects.scheduled.next', { when }) }) : active}
      </small>
      {execution?.reason && (
        <StatusLine state="blocked" word={translate('state.blocked')} detail={execution.reason} size={12} multiline />
      )}
    </>
  )
}

/**
 * Shows what is known of the schedule and the prompt and leaves out the rest without a word. The
 * button to the automations needs two things: a host with access to this computer, and a filled
 * slot for the routines, without which it would lead nowhere.
 */
function ProgramDetail({ program: { definition, execution } }: { program: ProjectProgram }) {
  // The empty object lets a program without a schedule pass; both parts are then undefined. A
  // timezone appears only together with its cron line.
  const { cron, timezone } = execution?.schedule ?? {}
  // The definition isn't bound to hold text here, so anything but a string counts as no prompt,
  // and so does one made of blanks.
  const prompt = typeof definition.prompt === 'string' ? definition.prompt.trim() : ''
  return (
    <div className={styles.body} data-project-scheduled-detail="">
      {cron && (
        <p>
          <code>{cron}</code>
          {timezone && ` (${timezone})`}
        </p>
      )}
      {prompt && (
        <p dir="auto" className={styles.words}>
          {prompt}
        </p>
      )}
      {HOST_CAN.thisComputer && isFilled(RoutinesSlot) && (
        <Button
          variant="ghost"
          data-size="compact"
          className={styles.flush}
          data-project-scheduled-open-automations=""
          onClick={() => {
            // The project gives way first, so that it isn't left open along with the routines.
            closePlace()
            openRoutines('routines')
          }}
        >
          {translate('projects.scheduled.open_automations')}
        </Button>
      )}
    </div>
  )
}

/**
 * Says how many can see the project. Missing people lead to 'unknown' and not to 'private', which
 * would be a promise that nothing here supports.
 */
function Visibility({ data: { people: read } }: { data: ProjectData }) {
  if (!read) return <p className={styles.quiet}>{translate('projects.visibility.unknown')}</p>
  const { people } = read
  // Only pending invitations count, as the others no longer stand for somebody to come. A missing
  // list counts as none.
  const invited = read.invitations?.filter(({ status }) => status === 'pending').length ?? 0
  // Private means at most one member and nobody on the way: one member with one pending invitation
  // is already shown as shared.
  if (people.length <= 1 && invited === 0) {
    return (
      <p className={styles.attached}>
        <LockIcon />
        <span>
          {translate('projects.visibility.private')} <small>{translate('projects.visibility.private_line')}</small>
        </span>
      </p>
    )
  }
  // `||` and not `??`, so that an empty display name also gives way to the id.
  const nameOf = ({ displayName, userId }: (typeof people)[number]) => displayName || userId
  // Counts all members. With eight of them the stack shows five faces, but its label names all
  // eight and the text says 8.
  const members = translatePlural('projects.visibility.members', people.length)
  return (
    <p className={styles.attached}>
      <AvatarStack label={new Intl.ListFormat(getLocale(), { type: 'conjunction' }).format(people.map(nameOf))}>
        {people.slice(0, mostFaces).map((one) => (
          <Avatar key={one.userId} decorative name={nameOf(one)} id={one.userId} size={24} />
        ))}
      </AvatarStack>
      <span>
        {invited > 0
          ? translate('common.pair', { a: members, b: translatePlural('projects.visibility.invited', invited) })
          : members}
      </span>
    </p>
  )
}
