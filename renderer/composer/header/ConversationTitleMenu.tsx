/** Where the conversation lives, what it is called, and what can be done with it as a whole. */
import { type ReactNode, useContext } from 'react'
import type { Facts } from '#renderer/composer/view/facts.ts'
import { recycleVuzezHome } from '#renderer/composer/view/slots.ts'
import { useHomeOwner } from '#renderer/composer/view/useTitle.ts'
import { useThreadActions } from '#renderer/composer/view/useThreadActions.ts'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { AppContext, useApp, useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import { type Breadcrumb, Breadcrumbs } from '#renderer/kit/layout/breadcrumbs/Breadcrumbs.tsx'
import { MenuDivider, MenuHeader, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { RightPanelSlot } from '#renderer/shell/slots.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import styles from './header.module.css'
import { copyAloud } from '#renderer/shell/pieces/useCopied.ts'
import { joinPairs } from './placeLabel.ts'

interface ConversationTitleMenuProps {
  facts: Facts
  title: string
  project: string | null
  workspace: string | null
}

/**
 * The project is the one crumb before the title, and without a project the title stands alone. The
 * options are passed in as the switcher of the title.
 */
export function ConversationTitleMenu({ facts, title, project, workspace }: ConversationTitleMenuProps): ReactNode {
  const openPane = useOpenPane()
  const path = workspace === null ? null : plainPath(workspace)

  // Without a right panel there is nothing to open, so the crumb is a plain label with the path as
  // its tooltip. With one, pressing it opens the overview. If there is no path, the description is
  // the overview text, and the tooltip joins the label with that text.
  function projectCrumb(label: string): Breadcrumb {
    const crumb = { key: 'project', label }
    if (!isFilled(RightPanelSlot)) return { ...crumb, tooltip: path ?? undefined }
    const overview = translate('actions.show_overview')
    return {
      ...crumb,
      description: path ?? overview,
      tooltip: path ?? joinPairs([label, overview]),
      onPress: () => openWorkPane(openPane, 'overview'),
    }
  }

  return (
    <Breadcrumbs
      className={styles.crumbs}
      label={translate('projects.breadcrumb')}
      items={project ? [projectCrumb(project)] : []}
      current={{ label: title, heading: true }}
      switcher={<Options facts={facts} />}
      switcherLabel={`${title}, ${translate('conversation.options')}`}
    />
  )
}

/**
 * The facts decide which groups appear. Copying is there for every conversation; forking, making
 * room and recycling need one that is neither shared nor an agent's; archiving needs only one that
 * isn't shared, so an agent's conversation has it too.
 */
function Options({ facts }: { facts: Facts }): ReactNode {
  const { id, threadId, shared, isAgent, running } = facts
  // A replay adds a heading at the top and leaves the other items as they are.
  const isReplay = useApp(({ replay }) => replay)
  // When the record has a conversation id, that is what gets copied; otherwise it is the thread
  // id.
  const sharedId = useConversationPart(({ meta }) => meta.conversationId, id)
  // This picks both the label and the action of the last item, so the two have to change together.
  const isArchived = useConversationPart(({ meta }) => meta.archived, id)
  const actions = useThreadActions(facts)
  return (
    <>
      {isReplay && (
        <>
          <MenuHeader>{translate('common.replay')}</MenuHeader>
          <MenuDivider />
        </>
      )}
      <Submenu label={translate('action.copy')} shortcut="C">
        <MenuItem
          label={translate('copy.conversation_id')}
          shortcut="I"
          onClick={() => copyAloud(sharedId ?? threadId)}
        />
      </Submenu>
      {!shared && !isAgent && (
        <>
          <Submenu label={translate('sessions.fork')} shortcut="F">
            <MenuItem label={translate('actions.fork_all')} shortcut="E" onClick={actions.forkAll} />
            <MenuItem label={translate('actions.fork_fresh')} shortcut="F" onClick={actions.startFresh} />
          </Submenu>
          <MenuItem
            label={translate('sessions.make_room')}
            shortcut="K"
            disabled={running}
            data-title-make-room=""
            onClick={actions.makeRoom}
          />
          {isFilled(recycleVuzezHome) && <RecycleItem id={id} running={running} />}
        </>
      )}
      {!shared && (
        <>
          <MenuDivider />
          <MenuItem
            label={translate(isArchived ? 'sessions.unarchive' : 'action.archive')}
            shortcut={isApplePlatform() ? '⌥⌘E' : 'Ctrl+Alt+E'}
            onClick={isArchived ? actions.bringBack : actions.archive}
          />
        </>
      )}
    </>
  )
}

/** Only in the conversation in which a Vuzez is at home. */
function RecycleItem({ id, running }: Pick<Facts, 'id' | 'running'>): ReactNode {
  const host = useHost()
  // This takes the store itself and not a value from it, so the item doesn't redraw with every
  // change of the app. It has to be drawn inside the provider of AppContext.
  const app = useContext(AppContext)!
  const toasts = useToastManager()
  const { update: updateCrew } = useCrew()
  const owner = useHomeOwner(id)
  // The return comes after all hooks, since React needs the same hooks in each render, with or
  // without an owner.
  if (!owner) return null

  // The recycling answers with the key of the text to show, or with nothing. A rejected promise
  // becomes null here, so a failure and an empty answer both end in the toast that says it was not
  // done, with the owner's name filled in.
  const recycle = async () => {
    // The app's state is read at the press, so it is the current one and not that of the last
    // render.
    const recycling = { ...host, app: app.getState(), member: owner.member, updateCrew }
    const told = await recycleVuzezHome(recycling).catch(() => null)
    toasts.add({ title: translate(told ?? 'sessions.not_done', { name: owner.name }) })
  }
  return (
    <MenuItem
      label={translate('vuzez.recycle_session')}
      shortcut="R"
      disabled={running}
      data-title-recycle=""
      onClick={recycle}
    />
  )
}
