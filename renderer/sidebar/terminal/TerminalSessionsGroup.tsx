/** Sessions that were begun in a terminal, where the Engine has such. Choosing one makes it a conversation of this window. */
import { type ReactNode, useEffect, useState } from 'react'
import type { SavedSession } from '#core/engine/fleet.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { resumeSavedSession } from '#renderer/foundation/fleet/client.ts'
import { useLayoutAllows } from '#renderer/foundation/page/host.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { pathBaseName, plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { isPlaceholderTitle } from '#renderer/foundation/thread/titles.ts'
import { PreferredStopButton } from '#renderer/kit/button/StyledToolbar.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { SectionHeader } from '#renderer/sidebar/list/Section.tsx'
import { sessionListStyles as list, sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'
import { checkEngineOwner, engineOwnerKey } from './owner.ts'

interface GroupProps {
  shut: boolean
  onToggle(): void
  onNavigate(): void
}

/**
 * Both numbers are the limit sent with the request, counted before isShown filters the answer, so
 * fewer than 15 rows may remain. The button for more shows only while the limit is still `few`, so
 * it works once.
 */
const [few, most] = [15, 50]

export function TerminalSessionsGroup(props: GroupProps): ReactNode {
  const isAllowed = useLayoutAllows('terminal')
  // The key is null until the Engine is ready, and then nothing is rendered. As React's key it
  // makes a new Group whenever folder, Engine or person changes, so rows, the busy mark and made
  // conversations never pass from one owner to another.
  const owner = useHost(({ state }) => (state.engine.state === 'ready' ? engineOwnerKey(state) : null))
  return isAllowed && owner !== null ? <Group key={owner} owner={owner} {...props} /> : null
}

/**
 * A missing depth or count lets a session through: only a depth above zero, the archived flag or a
 * count of exactly 0 hides it.
 */
const isShown = ({ spawn_depth: depth, archived, message_count: count }: SavedSession) =>
  !depth && !archived && count !== 0

/**
 * A session without a title of its own is shown by its id, so that no row is blank.
 */
const titleOf = ({ id, title }: SavedSession) =>
  title && !isPlaceholderTitle(title) ? conversationTitle(null, { title, preview: null }) : id

function Group({ owner, shut, onToggle, onNavigate }: GroupProps & { owner: string }) {
  useLocale()
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const registry = useRegistry()
  const conversations = useApp(({ conversations }) => conversations)
  const openResumed = useApp(({ openResumed }) => openResumed)
  const refresh = useApp(({ refresh }) => refresh)
  const waiting = useApp(({ waiting }) => waiting)
  const toasts = useToastManager()
  const isHere = useIsHere()
  const [limit, setLimit] = useState(few)
  const [sessions, setSessions] = useState<readonly SavedSession[]>([])
  /** Sessions that a conversation was made of since. */
  const [resumed, setResumed] = useState<ReadonlySet<string>>(new Set())
  const [busy, setBusy] = useState<string | null>(null)
  /** The conversation of each session that was asked for, also where nobody came to open it. */
  const [made] = useState(() => new Map<string, string>())

  // A changed folder or limit starts another request, and isOver drops the answer of the one
  // before, which could otherwise arrive late and replace the newer rows. An answer without a body
  // leaves the rows as they are.
  useEffect(() => {
    let isOver = false
    // Most Engines have none, which is nothing to log.
    void ask(api, 'GET /v1/sessions/summary', { query: { limit }, expectedWorkspace: folder }).then(({ body }) => {
      if (body && !isOver) setSessions(body.filter(isShown))
    })
    return () => {
      isOver = true
    }
  }, [api, folder, limit])

  // A session may be known by the conversation's own id or by the session id in its record, so
  // both are gathered. Conversations without a record add undefined, which matches no session.
  const listed = new Set(conversations.flatMap(({ id }) => [id, registry.get(id)?.meta.sessionId]))
  const shown = sessions.filter(({ id }) => !listed.has(id) && !resumed.has(id))
  // This hides the header and the button for more as well, so the section leaves no empty frame.
  if (shown.length === 0) return null

  // Ownership is checked before and after the request, because the owner can change while it runs.
  // Only 'owned' lets the request go out; otherwise the first result stands as the end result.
  async function resume(session: SavedSession) {
    const { id, title } = session
    // One session at a time: while any row is busy, a press on another does nothing.
    if (busy !== null) return
    // Taken before the first await, so that isAwaited can tell afterwards whether the person still
    // waits for this session.
    const isAwaited = waiting()
    setBusy(id)
    const before = await checkEngineOwner(api, owner)
    const isAsked = before === 'owned' && isHere()
    // After a failed second check the conversation exists already. `made` remembers it, so the
    // next press opens it and doesn't ask for another.
    if (isAsked && !made.has(id)) {
      const result = await resumeSavedSession(api, folder, id)
      if (result.ok) made.set(id, result.data.threadId)
    }
    const end = isAsked ? await checkEngineOwner(api, owner) : before
    if (!isHere()) return
    // Released before the outcomes below, so a row whose opening failed can be pressed again.
    setBusy(null)
    if (end === 'changed') return
    const thread = made.get(id)
    // An unreadable host stops the opening even when the conversation was made, since its owner
    // can't be confirmed.
    if (end === 'unreadable' || !thread) {
      if (isAwaited()) toasts.add({ title: translate('sessions.terminal_failed') })
      return
    }
    // It is in the list now, also for whoever has gone on meanwhile.
    setResumed((before) => new Set(before).add(id))
    // Whoever has gone on isn't pulled back: the list is refreshed and the page stays where it is.
    if (!isAwaited()) return void refresh()
    onNavigate()
    openResumed(thread, isPlaceholderTitle(title) ? null : (title ?? null), { sessionId: id })
  }

  return (
    <section data-section="terminal" aria-label={translate('sessions.terminal')}>
      <SectionHeader label={translate('sessions.terminal')} shut={shut} count={0} onToggle={onToggle} />
      {!shut && (
        <ul className={list.rows}>
          {shown.map((session) => (
            <li key={session.id}>
              <PreferredStopButton
                className={styles.row}
                title={session.workspace ? plainPath(session.workspace) : undefined}
                disabled={busy !== null}
                aria-busy={busy === session.id || undefined}
                data-terminal-session={session.id}
                data-ring="inside"
                onClick={() => void resume(session)}
              >
                <span className={`${styles.label} cut`} dir="auto">
                  {titleOf(session)}
                </span>
                {session.workspace && <span className={styles.end}>{plainPath(pathBaseName(session.workspace))}</span>}
              </PreferredStopButton>
            </li>
          ))}
        </ul>
      )}
      {!shut && limit === few && (
        <PreferredStopButton className={`${styles.row} ${list.fold}`} data-ring="inside" onClick={() => setLimit(most)}>
          {translate('sessions.terminal_more')}
        </PreferredStopButton>
      )}
    </section>
  )
}
