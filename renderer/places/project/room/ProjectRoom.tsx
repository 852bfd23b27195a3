/** What people and agents have written to each other about a project. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArrowLeftIcon, BellIcon, ChatIcon, HeartIcon, RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { Avatar } from '#renderer/kit/styled/avatar/Avatar.tsx'
import styles from '#renderer/places/project/project.module.css'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { isPlaceAwaited, openPlace } from '#renderer/shell/stores/place.ts'
import { heartsOf, type WorkroomMessage } from './client.ts'
import { type RoomProps, type RoomView, useRoom } from './useRoom.ts'

/**
 * A thread without a title is listed by the start of its first message. The cut counts UTF-16
 * units, so a body of 200 units gives its first 140 and one of 90 is shown whole.
 */
const longestLine = 140
/**
 * Both refs are made once, outside the components. A ref function made anew on each render would
 * be detached and attached again by React every time.
 */
const handsFocusToTalk = handsFocusWithin('[data-project-room]', 'li button')
const handsFocusToWatch = handsFocusWithin('[data-room-watch]')

export function ProjectRoom(props: Omit<RoomProps, 'refreshes'>): ReactNode {
  useLocale()
  // A room that is opened at a thread starts unfolded; without one it stays folded, and nothing is
  // loaded until the person unfolds it.
  const [isOpen, setOpen] = useState(props.root !== null)
  // The number itself has no meaning. Another value makes `useRoom` read again, without remounting
  // the timeline.
  const [refreshes, setRefreshes] = useState(0)
  // The root of the last render, kept only to notice that the prop has changed.
  const [shown, setShown] = useState(props.root)
  // State is adjusted while rendering, so React renders again before the children see the old
  // value. `setShown` must run in this branch, or the condition would stay true and the render
  // would loop.
  if (shown !== props.root) {
    setShown(props.root)
    // Only arriving at a thread unfolds the section. Going back to the timeline leaves it as the
    // person has it.
    if (props.root !== null) setOpen(true)
  }
  return (
    <div data-project-room="">
      <CollapsibleSection
        title={<span className={styles.rank}>{translate('projects.room.title')}</span>}
        headingLevel={2}
        open={isOpen}
        onOpenChange={setOpen}
        aside={
          isOpen && (
            <IconButton
              label={translate('command.refresh')}
              icon={<RefreshIcon />}
              onClick={() => setRefreshes(refreshes + 1)}
            />
          )
        }
      >
        {isOpen && <RoomTimeline key={props.root} {...props} refreshes={refreshes} />}
      </CollapsibleSection>
    </div>
  )
}

/**
 * Mounted only while the section is open, and keyed by `root`. Going from the timeline to a
 * thread, or from one thread to another, therefore starts with fresh state instead of showing the
 * earlier messages under the new root. Folding the section discards what was read.
 */
function RoomTimeline(props: RoomProps) {
  const { project, account, root } = props
  const room = useRoom(props)
  const { timeline, isBusy } = room
  const back = useRef<HTMLButtonElement>(null)
  // What was pressed to come here is gone.
  useEffect(() => {
    // Runs once per mount, which the key turns into once per root. Focus is moved only if this
    // place is awaited or nothing holds focus, so it isn't taken from a field in use. The back
    // button exists only in a thread; in the timeline the ref is still null here.
    if (isPlaceAwaited() || !focusedElement()) giveFocus(back.current)
  }, [])
  // The first message of the page is the cursor for what came before it: `load(first.id)` asks for
  // the page that ends there. That page replaces the one on screen and isn't joined to it. An
  // empty page has no cursor, so the button is left out.
  const first = timeline?.messages[0]
  return (
    <div className={styles.room} aria-busy={isBusy}>
      {root !== null && (
        <Button
          ref={back}
          variant="ghost"
          data-size="compact"
          className={styles.flush}
          onClick={() => openPlace({ kind: 'project', id: project })}
        >
          <ArrowLeftIcon />
          {translate('nav.back')}
        </Button>
      )}
      {room.hasFailed && (
        <p role="alert" className={styles.problem}>
          {translate('projects.room.unavailable')}
        </p>
      )}
      {root === null && timeline && (
        <>
          {timeline.messages.length === 0 && <p className={styles.quiet}>{translate('projects.room.empty')}</p>}
          <ul>
            {timeline.messages.map(({ id, thread, body }) => (
              <li key={id} className={styles.row}>
                <ChatIcon />
                <button
                  type="button"
                  className={`cut ${styles.open}`}
                  onClick={() => openPlace({ kind: 'project', id: project, roomThread: id })}
                >
                  <bdi>{thread?.title || body.slice(0, longestLine)}</bdi>
                </button>
              </li>
            ))}
          </ul>
          {timeline.hasMore && first && (
            <Button
              ref={handsFocusToTalk}
              variant="ghost"
              data-size="compact"
              className={styles.flush}
              disabled={isBusy}
              focusableWhenDisabled
              onClick={() => room.load(first.id)}
            >
              {translate('projects.room.more')}
            </Button>
          )}
        </>
      )}
      {root !== null && <Thread room={room} person={account.accountId} />}
    </div>
  )
}

/**
 * Shows the root and its replies as one list. The timeline is needed here too, because its
 * `people` give the names, so nothing is drawn until both have been read. The watch may be missing
 * on its own: the messages then stand without the controls below them.
 */
function Thread({ room, person }: { room: RoomView; person: string }) {
  const { thread, timeline, watch } = room
  if (!thread || !timeline) return null
  const people = timeline.people
  // `||` also skips an empty display name, so somebody who has left or has no name appears by
  // their id.
  const nameOf = (id: string) => people.find(({ userId }) => userId === id)?.displayName || id
  // The name that came with the message wins. Without one, a user is looked up among the people,
  // and an agent or the system is shown by its `ref`: kind `agent`, name '' and ref `helper` give
  // `helper`.
  const signed = ({ author: { kind, ref, name } }: WorkroomMessage) => name || (kind === 'user' ? nameOf(ref) : ref)
  return (
    <>
      <ul ref={handsFocusToTalk} className={styles.talk}>
        {[thread.root, ...thread.replies].map((message) => (
          <Message key={message.id} {...{ message, room, person }} name={signed(message)} />
        ))}
      </ul>
      {watch && <Watch {...{ room, nameOf }} others={people.filter(({ userId }) => userId !== person)} />}
    </>
  )
}

interface MessageProps {
  message: WorkroomMessage
  /**
   * Already settled by `signed`, so it can be an id when no name is known.
   */
  name: string
  room: RoomView
  /**
   * The account id of whoever is looking; it decides which heart counts as their own.
   */
  person: string
}

/**
 * One message with its heart button. While the room is busy the button is only marked with
 * `aria-disabled`, which keeps it focusable and still lets clicks through; `change` in `useRoom`
 * is what ignores them.
 */
function Message({ message, name, room, person }: MessageProps) {
  // Worked out from the message on each render. A press asks for the opposite of `isOwn`, and the
  // display changes only when the platform's answer has replaced the message. With no hearts,
  // neither a number nor a description is given.
  const { count, isOwn } = heartsOf(message, person)
  const { id, author, createdAt, body } = message
  return (
    <li data-room-message={id}>
      <Avatar decorative name={name} id={author.ref} size={22} vuzez={author.kind !== 'user'} />
      <div>
        <p className={styles.author}>
          <b>
            <bdi>{name}</bdi>
          </b>
          <time dateTime={createdAt}>{formatClockTime(createdAt)}</time>
        </p>
        <p dir="auto" className={styles.words}>
          {body}
        </p>
      </div>
      <button
        type="button"
        className={styles.heart}
        aria-pressed={isOwn}
        aria-label={translate('projects.room.heart')}
        aria-description={count > 0 ? String(count) : undefined}
        aria-disabled={room.isBusy || undefined}
        onClick={() => void room.setHeart(id, !isOwn)}
      >
        <HeartIcon size={14} />
        <span>{count > 0 && count}</span>
      </button>
    </li>
  )
}

interface WatchProps {
  room: RoomView
  /**
   * Without the person themselves, whom `Thread` filters out: nobody waits for their own answer.
   */
  others: readonly { userId: string; displayName: string }[]
  nameOf(id: string): string
}

/** The person can ask to be told once when somebody answers here. */
function Watch({ room, others, nameOf }: WatchProps) {
  // Null until somebody is picked, so the first of the others is the default.
  const [chosen, choose] = useState<string | null>(null)
  // The assertion holds because `Thread` renders this component only when the watch isn't null.
  // Three cases follow: no `actorId` shows just the picker; an `actorId` without a match shows
  // just the waiting line; with a match both appear, so that the next watch can be set at once.
  const { actorId, matchedId } = room.watch!
  // Looked up again on each render, so a choice that is no longer in the list falls back to the
  // first person. If there are no others this is undefined, and the picker isn't shown.
  const person = others.find(({ userId }) => userId === chosen) ?? others[0]
  return (
    <div data-room-watch="">
      {actorId !== null && (
        <div className={styles.watch}>
          <BellIcon />
          <span role="status">
            {translate(matchedId === null ? 'projects.room.waiting' : 'projects.room.matched', {
              name: nameOf(actorId),
            })}
          </span>
          <Button
            ref={handsFocusToWatch}
            variant="ghost"
            data-size="compact"
            disabled={room.isBusy}
            focusableWhenDisabled
            onClick={() => room.watchFor(null)}
          >
            {translate('projects.room.clear')}
          </Button>
        </div>
      )}
      {(actorId === null || matchedId !== null) && person && (
        <div className={styles.watch}>
          <Select
            className={styles.person}
            label={translate('projects.room.person')}
            options={others.map(({ userId, displayName }) => ({ value: userId, label: displayName || userId }))}
            value={person.userId}
            onValueChange={choose}
          />
          <Button
            ref={handsFocusToWatch}
            data-size="compact"
            disabled={room.isBusy}
            focusableWhenDisabled
            onClick={() => room.watchFor(person.userId)}
          >
            {translate('projects.room.watch')}
          </Button>
        </div>
      )}
    </div>
  )
}
