/** The menus about the list as a whole. */
import { isFilled } from '#renderer/foundation/slots.ts'
import { SESSION_GROUPINGS, type SessionGrouping } from '#renderer/foundation/state/list/groups.ts'
import type { SessionSort } from '#renderer/foundation/state/list/order.ts'
import { CLOUD_ENVIRONMENT, LOCAL_ENVIRONMENT } from '#renderer/foundation/state/list/view.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { MenuCheckboxItem, MenuDivider, MenuItem, MenuSection, Submenu } from '#renderer/kit/menu/Menu.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { useShortcutLabel } from '#renderer/shell/actions/shortcuts/bindings.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { useSessionActions } from '#renderer/sidebar/actions/useSessionActions.ts'
import { useCloudEnvironments } from '#renderer/sidebar/slots.ts'
import { environmentLabel } from './sections.ts'
import type { ListView } from './useListView.ts'

/**
 * Typed as a full record, so a grouping added to the type without a text here fails to compile.
 * The same holds for the sort orders below.
 */
const groupingLabels: Record<SessionGrouping, TextKey> = {
  project: 'sessions.group_project',
  repo: 'sessions.group_repo',
  environment: 'sessions.group_environment',
  status: 'sessions.status',
  none: 'sessions.none',
}

const sortLabels: Record<SessionSort, TextKey> = {
  updated: 'sessions.sort_updated',
  prompt: 'sessions.sort_prompt',
  custom: 'sessions.sort_custom',
}

/**
 * Changes to grouping, sorting and display go through `list.preferences`, while the archive and
 * hidden switches are set on the list itself.
 */
export function OrganizeMenu({ list, marking }: { list: ListView; marking: ReadonlySet<string> }) {
  const { markRead } = useSessionActions()
  const { grouping, view, setGrouping, setSort, setDisplay, setAutoPin } = list.preferences
  // What "mark all read" will send. Either source may report a row as unread, and rows that aren't
  // local are left out. Those already being marked are skipped, so a second press doesn't send
  // them again: with a, b and c unread and b in `marking`, a and c go out. If nothing is left, the
  // item is disabled.
  const unread = list.listed
    .filter(
      ({ id, local, conversation, summary }) => local && !marking.has(id) && (conversation?.unread || summary?.unread),
    )
    .map(({ id }) => id)
  // Sorting by prompt is offered only when the list has prompt times. The tick follows
  // `list.sort`, the order the list reports, and not a value read from the preferences.
  return (
    <>
      <OneOf
        label="sessions.group_by"
        labels={groupingLabels}
        choices={SESSION_GROUPINGS}
        chosen={grouping}
        choose={setGrouping}
      />
      <OneOf
        label="sessions.sort_sessions"
        labels={sortLabels}
        choices={list.hasPromptTimes ? ['updated', 'prompt', 'custom'] : ['updated', 'custom']}
        chosen={list.sort}
        choose={setSort}
      />
      <MenuDivider />
      <Submenu label={translate('sessions.filter_menu')}>
        <Filters list={list} />
      </Submenu>
      <Submenu label={translate('sessions.display')}>
        {(['folder', 'time', 'branch', 'model'] as const).map((name) => (
          <MenuCheckboxItem
            key={name}
            label={translate(`sessions.display_${name}`)}
            checked={view.display[name]}
            onCheckedChange={(shown) => setDisplay({ [name]: shown })}
          />
        ))}
      </Submenu>
      <MenuCheckboxItem label={translate('sessions.auto_pin')} checked={view.autoPin} onCheckedChange={setAutoPin} />
      <ArchiveToggle list={list} />
      <MenuDivider />
      <MenuItem
        label={translate('sessions.mark_all_read')}
        disabled={unread.length === 0}
        onClick={() => markRead(unread)}
      />
    </>
  )
}

/**
 * `Choice` ties the four together: `labels` must cover every possible choice, even one that
 * `choices` leaves out at the moment, as happens with the prompt order.
 */
interface OneOfProps<Choice extends string> {
  label: TextKey
  labels: Record<Choice, TextKey>
  choices: readonly Choice[]
  chosen: Choice
  choose(choice: Choice): void
}

/**
 * Checkbox items that act as a single choice. The new checked value is ignored, so pressing the
 * ticked item chooses it again and never leaves the group without a choice. The current choice is
 * also passed as the submenu's shortcut text.
 */
function OneOf<Choice extends string>({ label, labels, choices, chosen, choose }: OneOfProps<Choice>) {
  const wordFor = (choice: Choice) => translate<TextKey>(labels[choice])
  return (
    <Submenu label={translate(label)} shortcut={wordFor(chosen)}>
      {choices.map((choice) => (
        <MenuCheckboxItem
          key={choice}
          label={wordFor(choice)}
          checked={choice === chosen}
          onCheckedChange={() => choose(choice)}
          closeOnClick
        />
      ))}
    </Submenu>
  )
}

function Filters({ list }: { list: ListView }) {
  const { view, setFilter } = list.preferences
  const cloud = useCloudEnvironments()
  const chosen = view.filter.environments
  // Archived rows count too, so the plugin and environment filters are still offered when only the
  // archive holds such rows.
  const all = [...list.listed, ...list.archived]
  // The hook is passed here as the slot to look up, not called. Environments are offered if that
  // slot is filled or if at least one row comes from somewhere other than the local environment.
  const hasCloud = isFilled(useCloudEnvironments) || all.some(({ environment }) => environment !== LOCAL_ENVIRONMENT)
  // Hands over only the one flag that changed, under its own name.
  const flag = (name: 'recent' | 'automations' | 'plugins', label: TextKey) => (
    <MenuCheckboxItem
      label={translate(label)}
      checked={view.filter[name]}
      onCheckedChange={(on) => setFilter({ [name]: on })}
    />
  )
  // The key is first taken out and then added at the end if it's on, so it can't appear twice.
  // From a and b, ticking c gives a, b, c; unticking a gives b alone.
  const choose = (key: string, on: boolean) =>
    setFilter({ environments: [...chosen.filter((other) => other !== key), ...(on ? [key] : [])] })

  // The last divider has the same condition as the hidden toggle after it; if they differed, the
  // menu could end in a bare line.
  return (
    <>
      {flag('recent', 'sessions.filter_recent')}
      {isFilled(RoutinesSlot) && flag('automations', 'nav.routines')}
      {all.some(({ origin }) => origin === 'plugin') && flag('plugins', 'customize.plugins')}
      {hasCloud && (
        <>
          <MenuDivider />
          <MenuSection label={translate('copy.environment')}>
            {[LOCAL_ENVIRONMENT, CLOUD_ENVIRONMENT, ...cloud.map(({ id }) => id)].map((key) => (
              <MenuCheckboxItem
                key={key}
                label={environmentLabel(key, cloud)}
                checked={chosen.includes(key)}
                onCheckedChange={(on) => choose(key, on)}
              />
            ))}
          </MenuSection>
        </>
      )}
      {list.hidden.length > 0 && <MenuDivider />}
      <HiddenToggle list={list} />
    </>
  )
}

/**
 * Used in two menus, of which only the one for the blank space passes a letter.
 */
const ArchiveToggle = ({ list, letter }: { list: ListView; letter?: string }) => (
  <MenuCheckboxItem
    label={translate('sessions.archived_only')}
    shortcut={letter}
    checked={list.showsArchive}
    onCheckedChange={list.setShowsArchive}
    closeOnClick
  />
)

/**
 * Draws nothing while no row is hidden, even if `showsHidden` is still on. The list's body checks
 * both in the same way.
 */
const HiddenToggle = ({ list }: { list: ListView }) =>
  list.hidden.length > 0 && (
    <MenuCheckboxItem
      label={translate('sessions.hidden_sessions')}
      checked={list.showsHidden}
      onCheckedChange={list.setShowsHidden}
      closeOnClick
    />
  )

/**
 * Has to be rendered as a component and not called as a plain function, because it uses a hook for
 * the shortcut's label.
 */
export const BlankSpaceMenu = ({ list, onNew }: { list: ListView; onNew(): void }) => (
  <>
    <MenuItem label={translate('nav.new_session')} shortcut={useShortcutLabel('app.new')} onClick={onNew} />
    <ArchiveToggle list={list} letter="A" />
    <HiddenToggle list={list} />
  </>
)
