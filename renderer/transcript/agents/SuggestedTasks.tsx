/** Tasks that somebody proposes: to be started as a session of their own, done here, or hidden. */
import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronRightIcon, CloseIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Menu, MenuCheckboxItem, MenuDivider } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { SessionSummaryRow } from './LinkedSessions.tsx'
import type { SessionSummary, SuggestedTask } from './sessions.ts'
import styles from './tasks.module.css'

export interface SuggestedTaskOptions {
  /** A fork knows all that was said so far. */
  context: 'fresh' | 'fork'
  place: 'local' | 'cloud'
}

/**
 * A reference of #12 and no name gives #12 as it is; with a name the two share one sentence; a
 * name alone has its own. With neither it is undefined, and the card leaves the line out.
 */
function suggestionMeta({ reference: ref, suggestedBy: name }: SuggestedTask): string | undefined {
  if (!name) return ref
  return ref ? translate('sessions.ref_suggested_by', { ref, name }) : translate('sessions.suggested_by', { name })
}

interface SuggestedTaskCardProps {
  suggestion: SuggestedTask
  /** 'collapsed' is one line. */
  status: 'collapsed' | 'proposed' | 'starting'
  /**
   * Hides the menu, not the options: the start then goes out with the fresh and local defaults.
   */
  showOptions?: boolean
  onExpand?(): void
  /** Without it the task can't be hidden. */
  onHide?: (() => void) | undefined
  onStart?(options: SuggestedTaskOptions): void
  onDoItHere?(): void
}

export function SuggestedTaskCard(props: SuggestedTaskCardProps): ReactNode {
  const { suggestion, status, showOptions = true, onExpand, onHide, onStart, onDoItHere } = props
  const { title, description, icon } = suggestion
  const headingId = useId()
  // Kept in the card, which stays mounted when it folds to one line, so choices are still there
  // when it is unfolded again.
  const [options, setOptions] = useState<SuggestedTaskOptions>({ context: 'fresh', place: 'local' })
  const busy = status === 'starting'
  // Shared by the folded and the full form. Without onHide it is undefined and draws nothing.
  const hide = onHide && (
    <IconButton
      data-size="compact"
      label={translate('routines.hide')}
      icon={<CloseIcon size={14} />}
      disabled={busy}
      onClick={onHide}
    />
  )
  // Stands after the hooks, because a card changes between its two forms and must call the same
  // hooks in both.
  if (status === 'collapsed') {
    return (
      <article aria-label={title} className={styles.folded}>
        <button type="button" aria-expanded={false} onClick={onExpand}>
          {icon ?? <ChevronRightIcon size={14} />}
          <span dir="auto" className="cut">
            {title}
          </span>
        </button>
        {hide}
      </article>
    )
  }
  const meta = suggestionMeta(suggestion)
  // While the task is starting, hiding, the options and doing it here are disabled and the start
  // button shows that it is loading, so nothing else can be chosen for it meanwhile.
  return (
    <article aria-labelledby={headingId} className={joinClasses(styles.task, icon ? styles.marked : '')}>
      {icon}
      <h4 id={headingId} dir="auto">
        {title}
      </h4>
      {hide}
      {meta && <small dir="auto">{meta}</small>}
      <p dir="auto">{description}</p>
      <div className={styles.actions}>
        {showOptions && <OptionsMenu {...{ options, busy }} onChange={setOptions} />}
        <Button variant="ghost" data-size="compact" disabled={busy} onClick={onDoItHere}>
          {translate('sessions.do_it_here')}
        </Button>
        <Button data-size="compact" loading={busy} onClick={() => onStart?.(options)}>
          {translate('routines.start')}
        </Button>
      </div>
    </article>
  )
}

interface OptionsMenuProps {
  options: SuggestedTaskOptions
  busy: boolean
  onChange(options: SuggestedTaskOptions): void
}

function OptionsMenu({ options, busy, onChange }: OptionsMenuProps) {
  // An entry is checked when all that it would set is set already. Choosing the cloud with fork
  // and local in force gives fork and cloud: the other pair stays. The new checked value is
  // ignored, so choosing a checked entry again leaves it checked, and one of each pair is in
  // force.
  const choice = (label: string, choose: Partial<SuggestedTaskOptions>) => (
    <MenuCheckboxItem
      label={label}
      checked={Object.entries(choose).every(([name, value]) => options[name as keyof SuggestedTaskOptions] === value)}
      onCheckedChange={() => onChange({ ...options, ...choose })}
    />
  )
  return (
    <Menu
      trigger={
        <Button variant="ghost" data-size="compact" disabled={busy}>
          {translate('sessions.options')}
          <ChevronDownIcon size={12} />
        </Button>
      }
    >
      {choice(translate('sessions.fork_fresh'), { context: 'fresh' })}
      {choice(translate('sessions.fork_all'), { context: 'fork' })}
      <MenuDivider />
      {choice(translate('settings.row.this_computer'), { place: 'local' })}
      {choice(translate('environments.kind.cloud_computer'), { place: 'cloud' })}
    </Menu>
  )
}

export interface SuggestedTasksProps {
  suggestions: readonly SuggestedTask[]
  /** Those that began as suggestions keep their ids. */
  started?: readonly SessionSummary[]
  starting?: string | null
  showOptions?: boolean
  defaultOpen?: boolean
  onStart?(id: string, options: SuggestedTaskOptions): void
  onDoItHere?(id: string): void
  /** Without it the tasks can't be hidden. */
  onHide?(id: string, hidden: boolean): void
  onOpenSession?(id: string): void
}

const none: readonly SessionSummary[] = []

export function SuggestedTasks(props: SuggestedTasksProps): ReactNode {
  const { suggestions, started = none, starting = null, showOptions = true, defaultOpen = true } = props
  const { onStart, onDoItHere, onHide, onOpenSession } = props
  useLocale()
  const toasts = useToastManager()
  // Kept here too, so a hidden task leaves the list at once, whether or not the caller takes it
  // out of the suggestions.
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set())
  const [chosen, setChosen] = useState<string | null>(null)
  // Called before the return for an empty list, as the other hooks are.
  const [list, keepFocus] = useKeptFocus(starting)

  const visible = suggestions.filter(({ id }) => !hidden.has(id))
  const total = visible.length + started.length
  if (total === 0) return null
  // One card is unfolded at a time: the one that is starting, else the chosen one if it is still
  // visible, else the first. With a, b and c and b chosen, that is b; once b is hidden, it is a.
  const expanded = starting ?? (visible.some(({ id }) => id === chosen) ? chosen : visible[0]?.id)

  function setOne(id: string, isHidden: boolean) {
    // Works on the set as it is when the update runs. Undo comes later from a toast, and other
    // tasks may have been hidden since; a set remembered from then would bring them back. A new
    // Set is made because React compares by identity.
    setHidden((before) => new Set(isHidden ? [...before, id] : [...before].filter((one) => one !== id)))
    onHide?.(id, isHidden)
  }
  // The hidden card takes the focused button with it. keepFocus leaves a wish that the layout
  // effect reads after the render that setOne has caused. Undo takes the id out again and tells
  // the caller with false.
  function hide({ id, title }: SuggestedTask) {
    setOne(id, true)
    keepFocus()
    toasts.add({
      title: translate('routines.hidden', { name: title }),
      actionProps: { children: translate('action.undo'), onClick: () => setOne(id, false) },
    })
  }
  return (
    <CollapsibleSection
      flush
      className={styles.section}
      defaultOpen={defaultOpen}
      title={translate('sessions.suggested_tasks')}
      count={total}
      aside={started.length > 0 && translatePlural('sessions.started', started.length)}
    >
      <ul ref={list}>
        {started.map((session) => (
          <li key={session.id}>
            <SessionSummaryRow session={session} onOpen={onOpenSession} />
          </li>
        ))}
        {visible.map((suggestion) => {
          // The check for starting comes before the one for expanded, as a starting task is the
          // expanded one too and would otherwise look merely proposed.
          const { id } = suggestion
          return (
            <li key={id} data-suggested-task={id}>
              <SuggestedTaskCard
                {...{ suggestion, showOptions }}
                status={id === starting ? 'starting' : id === expanded ? 'proposed' : 'collapsed'}
                onExpand={() => setChosen(id)}
                onHide={onHide && (() => hide(suggestion))}
                onStart={(options) => onStart?.(id, options)}
                onDoItHere={() => onDoItHere?.(id)}
              />
            </li>
          )
        })}
      </ul>
    </CollapsibleSection>
  )
}

/** Who has started or hidden a task stays in the list: at the session that has come of it, or at what comes first. */
function useKeptFocus(starting: string | null) {
  const list = useRef<HTMLUListElement>(null)
  // Outlives starting, which may be null again before the row of the new session is in the list.
  const awaited = useRef<string | null>(null)
  const isWanted = useRef(false)
  // Has no dependencies, so it runs after each render: the awaited row can come with any of them.
  // As a layout effect it moves the focus before the browser paints.
  useLayoutEffect(() => {
    if (starting !== null) awaited.current = starting
    // SessionSummaryRow puts the session's id on its row, and a session that began as a suggestion
    // has the same id. The id is escaped because it goes into a selector.
    const begun = awaited.current && list.current?.querySelector(`[data-session="${CSS.escape(awaited.current)}"]`)
    // Found once is enough; otherwise each later render would look for it again.
    if (begun) awaited.current = null
    const target = begun ? begun.querySelector('button') : null
    // Disabled buttons are passed over, since they can't take the focus. The wish holds for one
    // run of the effect and is then cleared.
    const first = isWanted.current ? list.current?.querySelector<HTMLElement>('button:not(:disabled)') : null
    isWanted.current = false
    // The focus falls to the body when the focused button is removed. If it is anywhere else,
    // somebody has moved on and it is left there. The begun session goes before the first button.
    if (document.activeElement === document.body) (target ?? first)?.focus()
  })
  // The function sets a ref and causes no render by itself; it has to go with a state change, as
  // in hide.
  return [
    list,
    () => {
      isWanted.current = true
    },
  ] as const
}
