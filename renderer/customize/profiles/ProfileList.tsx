/*
 * Shows the profiles in groups, or what takes their place while they load, are blocked or don't
 * match the search. A folder that still needs the person's trust gets a notice above, whatever
 * state the list is in. A ready list is filtered by trust and search, split by group and drawn as
 * rows, and what is chosen on a row goes back to the caller through callbacks. Nothing is stored
 * here: the search, the trust and the shown profile all come in as props.
 */
import type { ReactNode } from 'react'
import { PageSkeleton } from '#renderer/customize/place/PageSkeleton.tsx'
import { ListSection } from '#renderer/customize/shared/ListSection.tsx'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import { AGENT_PROFILE_GROUPS, type AgentProfile, filterAgentProfiles } from '#renderer/foundation/profiles/profiles.ts'
import type { AgentProfileList } from '#renderer/foundation/profiles/useAgentProfiles.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { ActionContextMenu, ActionMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import styles from './profiles.module.css'
import type { FolderTrust } from './useFolderTrust.ts'

/**
 * These travel as one object: ProfileList gathers them as the rest of its props and Groups spreads
 * them onto each row. A prop added to ProfileList without being picked out by name there ends up
 * among them too.
 */
interface RowActions {
  onShow(profile: AgentProfile): void
  onDuplicate(profile: AgentProfile): void
  onDelete(profile: AgentProfile): void
}

interface ProfileListProps extends RowActions {
  list: AgentProfileList
  search: string
  trust: FolderTrust
  /** The one that stands beside the list. */
  shown: AgentProfile | null
  onReload(): void
  onClear(): void
}

export function ProfileList({
  list,
  search,
  trust,
  shown,
  onReload,
  onClear,
  ...actions
}: ProfileListProps): ReactNode {
  async function trustFolder() {
    // The answer is false as well when a request is already running, when it fails or when the
    // page was left meanwhile. The list is then not read again.
    if (await trust.trust()) onReload()
  }
  return (
    <>
      {trust.mustAsk && (
        <Notice
          tone="warning"
          announce={false}
          action={{
            label: translate('workspace.trust_cta'),
            loading: trust.isBusy,
            // The notice gets no promise to wait for; it shows progress through trust.isBusy
            // instead.
            onPress: () => void trustFolder(),
          }}
        >
          {translate('customize.profiles.trust_hint')}
        </Notice>
      )}
      {list.state === 'loading' && <PageSkeleton />}
      {list.state === 'blocked' && (
        <Notice tone="warning" action={{ label: translate('action.try_again'), onPress: onReload }}>
          {translate('customize.profiles.blocked')}
        </Notice>
      )}
      {list.state === 'ready' && (
        <>
          {list.problem && (
            <Notice tone="warning" className={styles.problem} announce={false}>
              {list.problem}
            </Notice>
          )}
          <Groups
            {...{ shown, onClear, actions, search }}
            found={filterAgentProfiles(list.profiles, trust.isTrusted, search)}
          />
        </>
      )}
    </>
  )
}

interface GroupsProps extends Pick<ProfileListProps, 'search' | 'shown' | 'onClear'> {
  /**
   * Already filtered by trust and search, so an empty array can also mean that profiles exist but
   * are held back.
   */
  found: readonly AgentProfile[]
  actions: RowActions
}

function Groups({ found, search, shown, onClear, actions }: GroupsProps) {
  if (found.length === 0) {
    // Blanks alone don't count as a search: two spaces trim to nothing, so the text for an empty
    // list shows, without the button that clears the search.
    const isSearching = search.trim() !== ''
    const kind = isSearching ? 'no_results' : 'empty'
    return (
      <div role="status" className={styles.none}>
        <b>{translate(`customize.profiles.${kind}`)}</b>
        <span>{translate(isSearching ? 'customize.profiles.search_hint' : 'customize.profiles.empty_hint')}</span>
        {isSearching && (
          <Button variant="ghost" onClick={onClear} data-profiles-search-clear="">
            {translate('ui.search.clear')}
          </Button>
        )}
      </div>
    )
  }
  // The order of the sections comes from AGENT_PROFILE_GROUPS, and within a section the order of
  // found is kept. A profile whose group isn't in that constant would not be drawn at all.
  return AGENT_PROFILE_GROUPS.map((group) => {
    const members = found.filter((profile) => profile.group === group)
    // A group without members gets no heading, rather than one with a count of 0.
    if (members.length === 0) return null
    return (
      <ListSection key={group} title={translate(`customize.profiles.${group}`)} count={members.length}>
        <ul data-profile-group={group}>
          {members.map((profile) => (
            <ProfileRow key={profile.id} profile={profile} current={profile.id === shown?.id} {...actions} />
          ))}
        </ul>
      </ListSection>
    )
  })
}

/**
 * A row opens its profile on a press and carries the same actions twice, in the context menu and
 * behind the button. Duplicating is offered for every group, deleting just for profiles of the
 * group project.
 */
function ProfileRow({
  profile,
  current,
  onShow,
  onDuplicate,
  onDelete,
}: RowActions & { profile: AgentProfile; current: boolean }) {
  const { id, name, description, group } = profile
  const open = () => onShow(profile)
  // Both menus get this one target, so what they offer is about the same profile and opens it the
  // same way as the row does.
  const target = { kind: 'profile', id, name, open } as const
  const more = translate('customize.more', { name })
  return (
    <ActionContextMenu target={target} name={more}>
      <ThingRow mark={null} name={name} line={description} current={current} onOpen={open} data-profile={id}>
        <Menu align="end" trigger={<IconButton label={more} icon={<MoreIcon />} data-size="compact" />}>
          <ActionMenu target={target} name={more} />
          <MenuItem
            label={translate('customize.profiles.duplicate')}
            onClick={() => onDuplicate(profile)}
            data-profile-duplicate={id}
          />
          {group === 'project' && (
            <MenuItem
              tone="danger"
              label={translate('customize.profiles.delete')}
              onClick={() => onDelete(profile)}
              data-profile-delete={id}
            />
          )}
        </Menu>
      </ThingRow>
    </ActionContextMenu>
  )
}
