/*
 * Draws one item of the palette as a row of the command list. `lookOf` chooses by the item's kind
 * what to show, and the helpers for actions and conversations gather it into a `Look`.
 * `PaletteRow` lays out every `Look` in the same way and spreads its `marks` onto the element. The
 * row is memoized, so callers have to pass the same `onPick` and unchanged items for it to skip
 * rendering.
 */
import { memo, type ReactNode, useId } from 'react'
import { formatKeyBinding, keyBindingKeyNames } from '#core/keys/chords.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ArchiveIcon, ChatIcon, FileTextIcon, MoreIcon } from '#renderer/kit/icons/icons.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { CommandItem } from '#renderer/kit/pickers/command/Command.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { actionBindings } from '#renderer/shell/actions/shortcuts/bindings.ts'
import { goToTargets } from '#renderer/shell/keyboard/goTo.ts'
import { actionIcon } from './actionIcons.ts'
import { metaOf } from './conversationItems.ts'
import type { ActionItem, ConversationItem, PaletteItem } from './items.ts'
import styles from './results.module.css'
import { hitsIn } from './score.ts'

interface Look {
  mark: ReactNode
  /** The second line. */
  detail?: string | null
  /** Beside the name, while one types: one could have typed this. */
  slash?: string | undefined
  /** What it is. Under a heading it shows where one is about to choose. */
  badge?: string | null
  keys?: ReactNode
  /** For the row's element. */
  marks: Readonly<Record<string, string | undefined>>
}

/**
 * Empty parts are left out together with their separator: "Archived", null and "Work" give
 * "Archived · Work". With nothing left the result is empty, and the row has no second line.
 */
const joined = (parts: readonly (string | null | undefined)[]) => parts.filter(Boolean).join(' · ')

function lookOf(item: PaletteItem): Look {
  switch (item.kind) {
    case 'action':
      return lookOfAction(item)
    case 'conversation':
      return lookOfConversation(item)
    case 'file':
      return {
        mark: <FileTextIcon />,
        detail: item.dir,
        badge: translate('pane.files'),
        marks: { 'data-file': item.path },
      }
    case 'more':
      return { mark: <MoreIcon />, marks: { 'data-palette-more': '' } }
    default:
      // The remaining kinds bring the fields of a `Look` themselves, so the item is passed on as
      // it is.
      return item
  }
}

/** Two keys lead to some places, and to what stands for them here. */
const goingTo: Readonly<Record<string, string>> = {
  'app.home': 'actions.open_home',
  'work.open': 'work.title',
  'pulls.open': 'pulls.title',
  'customize.plugins': 'customize.plugins',
  'customize.connectors': 'customize.connectors',
  'app.settings': 'nav.settings',
}

/**
 * `reason` says why the action can't be done now, and null means that it can. Any other value sets
 * `data-later`, from which the row derives its disabled state.
 */
function lookOfAction({ action, reason }: ActionItem): Look {
  const Icon = actionIcon(action.id)
  // The row shows only the first binding, while `aria-keyshortcuts` names all of them.
  const bindings = actionBindings(action.id)
  // Found by way of the label: "app.settings" leads to "nav.settings", and the target with that
  // label gives the key. An action without such a target shows no chord.
  const place = goToTargets().find(({ label }) => label === goingTo[action.id])
  const chord = place && `G+${place.key}`
  return {
    mark: <Icon />,
    detail: reason,
    slash: action.slash?.[0],
    keys: (
      <>
        {chord && <kbd data-nav-chord={chord}>{chord}</kbd>}
        {bindings[0] && <kbd>{formatKeyBinding(bindings[0], isMac)}</kbd>}
      </>
    ),
    marks: {
      'data-action': action.id,
      'data-danger': action.danger ? '' : undefined,
      'data-later': reason === null ? undefined : '',
      'aria-keyshortcuts': bindings.map((binding) => keyBindingKeyNames(binding, isMac)).join(' ') || undefined,
    },
  }
}

function lookOfConversation(item: ConversationItem): Look {
  const { id, seat, archived, needDetail } = item
  const needs = translate('state.needs_you')
  // An archived conversation doesn't ask for anybody, even if its need is still recorded.
  const isAsking = item.needsYou && !archived
  // The badge already says that it needs the person, so the same words are cut from the start of
  // the detail. If they read "Needs you", then "needs you · Approve" becomes "Approve", and "Needs
  // you" alone becomes empty and is dropped. "Needs your key" stays whole, since neither a
  // separator nor the end follows.
  const waitsFor = isAsking && needDetail?.replace(new RegExp(`^${needs}( · |$)`, 'i'), '')
  const agent = seat?.kind === 'acp' ? seat : null
  const byItself = isAsking && seat?.kind === 'native' ? translate('sessions.agent_native') : null
  // The later assignment wins: an agent's brand replaces the glyph for asking and the archive
  // icon. Both states can still be read from the badge and the second line.
  let mark = archived ? <ArchiveIcon /> : <ChatIcon />
  if (isAsking) mark = <StateGlyph state="needs-you" size={12} />
  if (agent) mark = <BrandMark kind="agent" name={agent.name} service={brandKeyFor(agent.id, agent.name)} size={16} />
  return {
    mark,
    detail: joined([archived ? translate('sessions.archived') : null, byItself, ...metaOf(item), waitsFor || null]),
    badge: isAsking ? needs : null,
    marks: {
      'data-conversation': id,
      'data-needs-you': isAsking ? '' : undefined,
      'data-archived': archived ? '' : undefined,
    },
  }
}

interface PaletteRowProps {
  item: PaletteItem
  query: string
  onPick(item: PaletteItem): void
}

export const PaletteRow = memo(function PaletteRow({ item, query, onPick }: PaletteRowProps) {
  const detailId = useId()
  const { mark, detail, slash, badge, keys, marks } = lookOf(item)
  // An action that can be done now has the key too, with the value undefined, so finding the key
  // is not enough.
  const isLater = 'data-later' in marks && marks['data-later'] !== undefined
  return (
    <CommandItem
      value={item.value}
      label={item.label}
      className={styles.result}
      // Reached by the arrows like any other, so that its reason is heard.
      aria-disabled={isLater || (item.kind === 'more' && item.limit === null) || undefined}
      aria-describedby={isLater ? detailId : undefined}
      data-palette-row={item.value}
      {...marks}
      onClick={() => onPick(item)}
    >
      <span aria-hidden className={styles.mark}>
        {mark}
      </span>
      <span className="cut" dir="auto">
        {hitsIn(item.label, item.kind === 'more' ? '' : query).map(({ text, hit }, at) =>
          // biome-ignore lint/suspicious/noArrayIndexKey: pieces of one text have no other name
          hit ? <mark key={at}>{text}</mark> : text,
        )}
      </span>
      {slash && query !== '' && <span className={styles.slash}>/{slash}</span>}
      <span className={styles.end}>
        {badge && (
          <span className={styles.kind} data-needs-badge={item.kind === 'conversation' ? '' : undefined}>
            {badge}
          </span>
        )}
        {keys}
      </span>
      {detail && (
        <small id={detailId} className="cut">
          {detail}
        </small>
      )}
    </CommandItem>
  )
})
