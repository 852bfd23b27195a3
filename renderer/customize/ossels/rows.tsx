/*
 * Draws the rows of the crew list: the main vuzez, each specialist, and forms that were begun for
 * somebody who isn't in the crew. They share `ThingRow` for their looks. Opening a chat is handled
 * here and closes the customize view first. What needs a dialog or an editor is passed to the
 * owner through `onOver` or `onOpen`, so the rows themselves hold no state of what is open.
 */
import type { ReactNode } from 'react'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import { externalAgentModelName } from '#renderer/foundation/engine/agentOptions.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useApp, useLayout } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CloudIcon, MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { ActionContextMenu, ActionMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { SideViewSlot } from '#renderer/shell/slots.ts'
import { closeCustomize } from '#renderer/shell/stores/customize.ts'
import { handsFocusTo } from '#renderer/shell/stores/focus.ts'
import { openVuzezAbout } from '#renderer/shell/stores/vuzezView.ts'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { openVuzezHome } from '#renderer/vuzez/crew/homes.ts'
import { homeStateOf, stateOfMark } from '#renderer/vuzez/crew/status.ts'
import { useHomeNeeds } from '#renderer/vuzez/crew/useHomeNeeds.ts'
import { CompanionHero } from '#renderer/vuzez/play/CompanionHero.tsx'
import styles from './ossels.module.css'
import type { LeftForm } from './useSpecialistForm.ts'

/**
 * Name, mark and state come live from the app, while the model is handed in and stands as the
 * row's facts.
 */
export function MainVuzezRow({ model }: { model: string | null }): ReactNode {
  const name = useApp(({ vuzez }) => vuzez.name)
  const mark = useApp(({ vuzez }) => vuzez.mark)
  const state = useApp(({ vuzez }) => vuzez.state)
  const openHome = useApp(({ openHome }) => openHome)
  const setRight = useLayout(({ setRight }) => setRight)
  // One target for the context menu and the “more” menu, so both offer actions for the same thing.
  const target = { kind: 'vuzez' } as const

  // Opens the right side as well, since the about view would otherwise be chosen in a closed
  // panel. The row can be opened this way only when something fills `SideViewSlot`.
  function openAbout() {
    setRight(true)
    openVuzezAbout()
  }
  function openChat() {
    // The person goes on to the chat, so the focus isn't given back to where customize was opened
    // from.
    closeCustomize({ restoreFocus: false })
    openHome()
  }
  return (
    <ActionContextMenu target={target} name={name}>
      <ThingRow
        className={styles.ossel}
        mark={<DotPet size={48} restOnly decorative />}
        name={name}
        facts={model}
        line={translate(isMac ? 'your_vuzez.lives.this_mac' : 'your_vuzez.lives.this_computer')}
        status={<StatusLine state={stateOfMark(mark)} word={translate(`state.${state}`)} />}
        {...(isFilled(SideViewSlot) && { onOpen: openAbout })}
        data-vuzez-row-customize=""
      >
        <Button data-size="compact" onClick={openChat} data-vuzez-open-main-chat="">
          {translate('vuzez.open_chat')}
        </Button>
        <Menu align="end" trigger={<IconButton label={translate('customize.more', { name })} icon={<MoreIcon />} />}>
          <ActionMenu target={target} name={name} />
        </Menu>
      </ThingRow>
    </ActionContextMenu>
  )
}

/**
 * The row shows what it is told: the count of tasks and the mark for unsaved changes are worked
 * out by its owner.
 */
interface SpecialistRowProps {
  one: VuzezIdentity
  /** What it thinks with where it has nothing of its own. */
  usualModel: string | null
  /** How much work is in its name. */
  tasks: number
  /** What somebody has changed of it isn't saved. */
  isBegun: boolean
  /**
   * Says what the person wants done with this specialist; the row does none of it. 'edit' comes
   * from a click on the row as well as from its menu.
   */
  onOver(kind: 'edit' | 'recycle' | 'share' | 'remove'): void
}

/**
 * Names what a specialist thinks with. An external agent goes first, and `usual` isn't used for
 * it, as that model is not what the agent runs on.
 */
function brainOf({ externalAgentId: agent, model }: VuzezIdentity, usual: string | null) {
  // An empty model counts as none. If there is no usual one either, the result is null and the row
  // leaves the label out.
  if (!agent) return model || usual
  // Agent 'x' with a model shown as 'y' gives 'x · y'. Without a model name the filter leaves just
  // 'x', with no stray dot.
  return [agent, externalAgentModelName(agent, model)].filter(Boolean).join(' · ')
}

/**
 * Facts appear only where there is something to say: no tasks means no count, and a missing
 * purpose gets a line of its own. The status is worked out from all conversations and the
 * specialist's home thread, so it changes with them.
 */
export function SpecialistRow({ one, usualModel, tasks, isBegun, onOver }: SpecialistRowProps): ReactNode {
  const { id, name, purpose, color, homeThreadId, accountAgentId } = one
  // The whole collection is taken from the app, so the row renders again when it is replaced.
  const conversations = useApp(({ conversations }) => conversations)
  const toasts = useToastManager()
  // Gives a function, so that what opening a home needs is gathered at the click and not at
  // render.
  const homeNeeds = useHomeNeeds()
  const brain = brainOf(one, usualModel)

  async function openChat() {
    // Gathered before customize closes, because closing may take this row away while the home is
    // still being opened.
    const needs = homeNeeds()
    closeCustomize({ restoreFocus: false })
    // By now the customize view is closed, so a toast is what tells that the chat couldn't be
    // opened.
    if (!(await openVuzezHome(needs, one))) toasts.add({ title: translateLive('actions.not_done') })
  }
  return (
    <ThingRow
      className={styles.ossel}
      lead={<CompanionHero name={name} size={48} color={color} />}
      name={name}
      facts={
        <>
          {brain && <span data-vuzez-brain-pill={id}>{brain}</span>}
          {accountAgentId && (
            <span role="img" aria-label={translate('vuzez.cloud_linked')} className={styles.cloud}>
              <CloudIcon size={12} />
            </span>
          )}
          {tasks > 0 && <span>{translate('crew.assigned_count', { count: formatNumber(tasks) })}</span>}
          {isBegun && <span>{translate('editor.unsaved')}</span>}
        </>
      }
      line={purpose || translate('crew.no_purpose')}
      status={<StatusLine {...homeStateOf(conversations, homeThreadId)} />}
      onOpen={() => onOver('edit')}
      data-vuzez-identity={id}
    >
      <Button data-size="compact" onClick={() => void openChat()} data-vuzez-open-chat={id}>
        {translate('vuzez.open_chat')}
      </Button>
      <Menu align="end" trigger={<IconButton label={translate('customize.more', { name })} icon={<MoreIcon />} />}>
        <MenuItem label={translate('crew.edit')} onClick={() => onOver('edit')} />
        <MenuItem
          label={translate('vuzez.recycle_session')}
          onClick={() => onOver('recycle')}
          data-vuzez-recycle={id}
        />
        <MenuItem
          label={translate('vuzez.template.share')}
          onClick={() => onOver('share')}
          data-vuzez-template-share={id}
        />
        <MenuDivider />
        <MenuItem label={translate('crew.remove')} onClick={() => onOver('remove')} />
      </Menu>
    </ThingRow>
  )
}

/** Its row goes once the words are saved or given up. */
const handsFocusToTitle = handsFocusTo('[data-customize-page]', '[data-customize-title]')

/** One that was begun and isn't in the crew: a new one, or what was written about one that is removed. */
export const LeftRow = ({ form: { identity, name }, onOpen }: { form: LeftForm; onOpen(): void }): ReactNode => (
  <ThingRow
    className={styles.ossel}
    mark={<DotPet size={48} color={identity.color} restOnly decorative />}
    name={name || translate('customize.ossels.new')}
    facts={translate('editor.unsaved')}
    line={identity.name && translate('crew.edit_removed')}
    openRef={handsFocusToTitle}
    onOpen={onOpen}
    data-vuzez-left={identity.id}
  />
)
