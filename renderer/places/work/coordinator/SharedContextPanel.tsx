/** What the agents of this folder have written down for each other. */
import { type ReactNode, useEffect, useId, useState } from 'react'
import { latest } from '#renderer/foundation/latest.ts'
import {
  CONTEXT_FOLDER,
  type ContextBoardTask,
  type ContextFolderListing,
  type ContextNote,
  type ContextOptions,
  readContextNote,
  readSharedContextFolder,
} from '#renderer/foundation/fleet/sharedContext.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { GroupMark } from '#renderer/places/work/marks.tsx'
import styles from './coordinator.module.css'

interface SharedContextPanelProps {
  refreshes: number
  /** In whose folder they are; null for the window's. */
  worker: string | null
}

export function SharedContextPanel({ refreshes, worker }: SharedContextPanelProps): ReactNode {
  const folder = useHost(({ state }) => state.workspace)
  const heading = useId()
  return (
    <section className={styles.shared} aria-labelledby={heading}>
      <h3 id={heading}>
        {translate('work.context.title')} <code>{`${CONTEXT_FOLDER}/`}</code>
      </h3>
      {folder === null ? (
        <p>{translate('work.context.no_workspace')}</p>
      ) : (
        <Shared
          key={`${folder} ${worker}`}
          place={{ expectedWorkspace: folder, threadId: worker }}
          refreshes={refreshes}
        />
      )}
    </section>
  )
}

function Shared({ place, refreshes }: { place: ContextOptions; refreshes: number }) {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [listing, setListing] = useState<ContextFolderListing | null>(null)
  const [tries, setTries] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to read again, and the place stays
  useEffect(() => {
    if (!isReady) return
    let isOver = false
    void readSharedContextFolder(api, place).then((next) => {
      if (!isOver) setListing(next)
    })
    return () => {
      isOver = true
    }
  }, [api, isReady, refreshes, tries])

  if (!listing) return <p role="status">{translate('work.context.loading')}</p>
  if (listing.status === 'missing') return <p>{translate('work.context.missing')}</p>
  if (listing.status === 'unavailable') {
    return (
      <p role="status">
        {translate('work.context.unavailable')}
        <Button variant="ghost" data-size="compact" onClick={() => setTries((count) => count + 1)}>
          {translate('pulls.refresh')}
        </Button>
      </p>
    )
  }
  const tasks = listing.board?.tasks ?? []
  return (
    <>
      {listing.rejectedCount > 0 && (
        <p>{translate('work.context.filtered_notice', { count: listing.rejectedCount })}</p>
      )}
      <Heading word={translate('work.context.board_title')} count={tasks.length} />
      {tasks.length === 0 ? <p>{translate('work.context.board_empty')}</p> : <Tasks tasks={tasks} />}
      <Heading word={translate('work.context.notes_title')} count={listing.notes.length} />
      {listing.notes.length === 0 ? (
        <p>{translate('work.context.notes_empty')}</p>
      ) : (
        <Notes notes={listing.notes} place={place} />
      )}
    </>
  )
}

const Heading = ({ word, count }: { word: string; count: number }) => (
  <h4>
    {word} <small>{formatNumber(count)}</small>
  </h4>
)

const groups = { open: 'idle', claimed: 'working', done: 'ready' } as const

const Tasks = ({ tasks }: { tasks: readonly ContextBoardTask[] }) => (
  <ul className={styles.tasks}>
    {tasks.map(({ id, title, status, owner }) => (
      <li key={id}>
        <GroupMark heading group={groups[status]} word={translate(`work.context.task_status.${status}`)} />
        <span dir="auto">{title}</span>
        <small className="cut">{[id, owner].filter(Boolean).join(' · ')}</small>
      </li>
    ))}
  </ul>
)

function Notes({ notes, place }: { notes: ContextFolderListing['notes']; place: ContextOptions }) {
  const api = useHost(({ api }) => api)
  const [shown, setShown] = useState<{ path: string; note: ContextNote | 'loading' | null } | null>(null)
  const [begin] = useState(latest)
  useEffect(() => () => void begin(), [begin])

  async function toggle(path: string) {
    const isLatest = begin()
    // One that couldn't be read is read again.
    if (shown?.path === path && shown.note && shown.note !== 'loading') return setShown(null)
    setShown({ path, note: 'loading' })
    const note = await readContextNote(api, path, place)
    if (isLatest()) setShown({ path, note })
  }
  return (
    <ul className={styles.notes}>
      {notes.map(({ name, path }) => {
        const isOpen = shown?.path === path
        return (
          <li key={path}>
            <button type="button" data-ring="inside" aria-expanded={isOpen} onClick={() => void toggle(path)}>
              <span className="cut">{name}</span>
              {isOpen ? <ChevronDownIcon size={12} /> : <ChevronRightIcon size={12} />}
            </button>
            {isOpen && <Note note={shown.note} />}
          </li>
        )
      })}
    </ul>
  )
}

function Note({ note }: { note: ContextNote | 'loading' | null }) {
  if (note === 'loading') return <p role="status">{translate('work.context.note_loading')}</p>
  if (note?.redacted) return <p>{translate('work.context.secret_redacted')}</p>
  if (!note?.content) return <p role="status">{translate('work.context.note_unavailable')}</p>
  return (
    <>
      {note.truncated && <Chip tone="muted">{translate('work.context.note_truncated')}</Chip>}
      <pre dir="auto">{note.content}</pre>
    </>
  )
}
