/** What a message can carry besides its words. */
import { type ComponentProps, type ReactNode, useRef } from 'react'
import type { AddMenu as Slot } from '#renderer/composer/box/slots.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { AttachIcon, FolderIcon, GlobeIcon, MentionIcon, PlusIcon, SlashIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuDivider, MenuHeader, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import { actionAvailability, findAction } from '#renderer/shell/actions/registry.ts'
import { ToolSubmenus } from './slots.ts'

/**
 * Taken from the slot, so that the menu can't drift from what the composer passes in.
 */
type AddMenuProps = ComponentProps<typeof Slot>

/**
 * Keeps `disabled` and `onFiles` for itself and hands the rest to the items. The file input stands
 * beside the menu, not among its items, so it doesn't go away with them when the menu closes
 * before files are chosen.
 */
export function AddMenu({ disabled, onFiles, ...items }: AddMenuProps): ReactNode {
  useLocale()
  const picker = useRef<HTMLInputElement>(null)
  /** What was chosen goes on in the field. */
  const isWriting = useRef(false)
  // Wraps an action that writes into the field. The mark is set before the action runs, so that
  // `finalFocus` finds it when the menu closes and leaves the focus where the action has put it.
  const writing = (write: () => void) => () => {
    isWriting.current = true
    write()
  }

  return (
    <>
      <Menu
        side="top"
        trigger={<IconButton label={translate('composer.add')} icon={<PlusIcon />} disabled={disabled} data-add="" />}
        onOpenChange={(open) => {
          // Cleared on opening, not on closing, because `finalFocus` still needs the mark of the
          // choice that closes the menu.
          if (open) isWriting.current = false
        }}
        finalFocus={() => (isWriting.current ? document.activeElement : null) as HTMLElement | null}
      >
        <Items {...items} writing={writing} onAttach={() => picker.current?.click()} />
      </Menu>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        data-attach-input=""
        onChange={({ currentTarget }) => {
          // Copied into an array first, since resetting the value below empties the input's own
          // list.
          const files = [...(currentTarget.files ?? [])]
          // So that the same file can be chosen again.
          currentTarget.value = ''
          // An empty choice is not passed on.
          if (files.length > 0) onFiles(files)
        }}
      />
    </>
  )
}

/**
 * The two callbacks reach back into the menu: one sets its focus mark, the other clicks its file
 * input.
 */
interface ItemsProps extends Omit<AddMenuProps, 'disabled' | 'onFiles'> {
  writing(write: () => void): () => void
  onAttach(): void
}

/**
 * In the cloud, folder and mentions are left out and attaching files gets a note about the text
 * budget. Choices that write into the field go through `writing`; attaching, choosing a folder and
 * opening the browser don't.
 */
function Items({ cloud, writing, onAttach, onInsert, onCommand, onSkill, onPlugin, onConnector }: ItemsProps) {
  const context = useCommandContext()
  const api = useHost(({ api }) => api)
  // Mentions are offered only while a folder is open.
  const hasFolder = useHost(({ state }) => state.workspace !== null)
  const browser = findAction('work.browser')
  const app = { kind: 'app' } as const
  // Only an exact `true` will do, as any other answer means that the action can't run now. The
  // same context and target are passed to `run` later, so what was checked is what runs.
  const hasBrowser = browser && actionAvailability(browser, context, app) === true

  return (
    <>
      <MenuHeader>{translate('composer.add_context')}</MenuHeader>
      <MenuItem
        label={translate('composer.attach_files')}
        detail={cloud && translate('composer.cloud_text_budget')}
        icon={<AttachIcon />}
        data-attach=""
        onClick={onAttach}
      />
      {!cloud && HOST_CAN.folders && (
        <MenuItem
          label={translate('folder.label')}
          icon={<FolderIcon />}
          data-context-folder=""
          onClick={() => void api.chooseFolder().catch(() => {})}
        />
      )}
      {!cloud && hasFolder && (
        <MenuItem
          label={translate('composer.context_mentions')}
          shortcut="@"
          icon={<MentionIcon />}
          data-context-mentions=""
          onClick={writing(() => onInsert('@'))}
        />
      )}
      <MenuItem
        label={translate('composer.context_commands')}
        shortcut="/"
        icon={<SlashIcon />}
        data-context-commands=""
        onClick={writing(onCommand)}
      />
      {hasBrowser && (
        <MenuItem
          label={translate('pane.browser')}
          icon={<GlobeIcon />}
          data-context-browser=""
          onClick={() => void browser.run?.(context, app)}
        />
      )}
      {isFilled(ToolSubmenus) && (
        <>
          <MenuDivider />
          <ToolSubmenus
            cloud={cloud}
            onSkill={(name) => writing(() => onSkill(name))()}
            onPlugin={(name) => writing(() => onPlugin(name))()}
            onConnector={(name) => writing(() => onConnector(name))()}
          />
        </>
      )}
    </>
  )
}
