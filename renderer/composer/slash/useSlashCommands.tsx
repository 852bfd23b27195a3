/** A draft that begins with a slash is a command: the menu that lists them, and what Enter does with one. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { FieldKey } from '#renderer/composer/box/fieldKeys.ts'
import styles from '#renderer/composer/box/menu.module.css'
import { type FieldMenuNeeds, type MenuRow, useFieldMenu } from '#renderer/composer/box/useFieldMenu.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import { findSlashRow, parseSlash, rankSlashRows, type TypedCommand, takesArguments } from './matching.ts'
import { namesOf, type SlashRow, skillSlashRows, slashRows } from './rows.ts'
import { completeSlashRow, runSlashRow, type SlashField } from './run.ts'
import { useSlashSources } from './useSlashSources.ts'

interface SlashNeeds extends FieldMenuNeeds {
  cloud: boolean
  /** The draft is a message after all. */
  onSend(): void
  onAutomation(wish: string): void
}

export interface SlashCommands {
  /** True: the key was used here. */
  onKeyDown(event: FieldKey): boolean
  /** Asked before a text is sent. True: it was a command, run or refused, and is no message. */
  claim(text: string): boolean
  popup: ReactNode
}

export function useSlashCommands(needs: SlashNeeds): SlashCommands {
  const { draft, setDraft, field, disabled, cloud, onSend, onAutomation } = needs
  const context = useCommandContext()
  const { isLoading, commands, tools } = useSlashSources(parseSlash(draft.trimStart()) !== null, cloud)
  const [dismissed, setDismissed] = useState<string | null>(null)
  if (dismissed !== null && dismissed !== draft) setDismissed(null)

  const typed = disabled ? null : parseSlash(draft)
  const allRows = () => slashRows(context, commands, tools.plugins, cloud)
  const rows = typed ? allRows() : []
  const ranked = typed?.isBare ? rankSlashRows([...rows, ...skillSlashRows(rows, tools)], typed.name) : []
  const shown = draft === dismissed ? [] : ranked
  const dismiss = () => setDismissed(draft)
  const menu = useFieldMenu({ kind: 'slash', field, query: typed?.name ?? null, count: shown.length, dismiss })
  const active = shown[menu.active]

  const composer: SlashField = {
    write(text, isDone) {
      setDismissed(isDone ? text : null)
      setDraft(text)
    },
    startAutomation: onAutomation,
  }
  const complete = (row: SlashRow) => completeSlashRow(row, composer)
  const run = (row: SlashRow, args: string) => runSlashRow(context, row, args, composer)
  const sayUnknown = (name: string) => context.s.toast(translate('slash.unknown', { name }))

  /** What was finished before its command could be known. Whoever writes on takes that back. */
  const early = useRef<string | null>(null)
  useEffect(() => {
    if (early.current !== draft) early.current = null
    if (early.current === null || isLoading) return
    early.current = null
    if (!typed || !takeEnter(typed)) onSend()
  })

  /** A name that is typed in full goes before whatever the menu points at. */
  function takeEnter({ name, args }: TypedCommand): boolean {
    const named = findSlashRow(rows, name)
    const row = named ?? active
    if (name && !named && isLoading) early.current = draft
    else if (active?.skill) complete(active)
    else if (name && !named && ranked.length === 0) sayUnknown(name)
    else if (named && takesArguments(named, args)) {
      if (namesOf(named).includes(name.toLowerCase())) return false
      complete(named)
    } else if (row) run(row, args)
    else return false
    return true
  }

  function onKeyDown(event: FieldKey): boolean {
    const { key, shiftKey, altKey, repeat } = event
    if (key === 'Enter') return typed !== null && !shiftKey && !altKey && (repeat || takeEnter(typed))
    if (key !== 'Tab' || shiftKey || !active) return menu.takeKey(event)
    complete(active)
    return true
  }

  function claim(text: string): boolean {
    const { name, args = '' } = parseSlash(text) ?? {}
    if (!name) return false
    const row = findSlashRow(allRows(), name)
    if (row && takesArguments(row, args)) return false
    if (row) run(row, args)
    else if (isLoading) early.current = draft
    else sayUnknown(name)
    return true
  }

  function pick(row: SlashRow) {
    if (row.reason) return
    if (row.wantsSpace) complete(row)
    else run(row, '')
  }

  const popup =
    shown.length > 0 &&
    menu.draw(
      translate('slash.title'),
      shown.map((row) => ({ ...lookOf(row), pick: () => pick(row) })),
    )
  return { onKeyDown, claim, popup }
}

function lookOf({ name, text, source, reason, skill }: SlashRow): Omit<MenuRow, 'pick'> {
  const command = <bdi dir="ltr">/{name}</bdi>
  return {
    key: skill ? `skill ${skill.name}` : name,
    props: {
      'aria-disabled': reason ? true : undefined,
      'data-slash': skill ? undefined : name,
      'data-slash-skill': skill?.name,
    },
    content: (
      <>
        <span className="cut">
          {text ? <bdi>{text}</bdi> : command}
          <span className={styles.aside}>
            {source && ' · '}
            {source && <span data-slash-source="">{source}</span>}
            {reason && ` · ${reason}`}
          </span>
        </span>
        {text && !skill && <span className={styles.name}>{command}</span>}
      </>
    ),
  }
}
