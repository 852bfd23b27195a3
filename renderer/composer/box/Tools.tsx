/** The control row up to the send button: what goes into the message, who answers it, and with which rights. */
import { memo } from 'react'
import { useStore } from 'zustand'
import { takeFiles } from '#renderer/composer/attachments/takeIn.ts'
import { PermissionControl } from '#renderer/composer/permissions/PermissionDial.tsx'
import pill from '#renderer/composer/permissions/pill.module.css'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useWorkspaceStatus, useHost } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { EngineDefaults } from '#renderer/foundation/state/window/defaults.ts'
import { isUntrusted } from '#renderer/foundation/state/workspace/untrusted.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { CloudIcon } from '#renderer/kit/icons/icons.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { setPaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { type Box, wordsIn } from './box.ts'
import { appendDraft, insertAtCaret, isWorthStashing, stashDraft, writeDraft } from './edits.ts'
import { AddMenu, CloudModelChip, DictationButton, ModelChip, PromptStashButton } from './slots.ts'

interface ToolsProps {
  box: Box
  conversationId: string | null
  cloud: boolean
  attach: boolean
  disabled: boolean
  model: EngineDefaults | null
  showModel: boolean
  agents: boolean
}

/**
 * `chip` gathers what is left of the props: `model`, `showModel` and `agents`. The cloud branch
 * hands them on as they are, so a new prop that isn't taken out by name would travel there too.
 */
export const Tools = memo(function Tools({ box, conversationId, cloud, attach, disabled, ...chip }: ToolsProps) {
  useLocale()
  // Also the key of the permission control: another folder mounts a new one, and nothing that the
  // control remembers for itself is carried from one folder into the next.
  const folder = useHost(({ state }) => state.workspace)
  const homeFolder = useHost(({ state }) => state.homeFolder)
  const scratchFolder = useHost(({ state }) => state.scratchFolder)
  // The home and scratch folders take part in the judgement, not only the workspace. Without an
  // open folder the result isn't used, since `locked` asks for a folder too.
  const mustAsk = useWorkspaceStatus((workspace) => isUntrusted(workspace, { homeFolder, scratchFolder }))
  // Holds for what would change the message: adding, stashing and dictating. The permission
  // control gets the plain `disabled` instead, so it isn't locked by a message on its way.
  const isLocked = useStore(box.draft, ({ sending }) => sending || disabled)
  // Menu entries and dictated words take the same path into the text, at the caret.
  const insert = (text: string) => insertAtCaret(box, text)

  return (
    <>
      {attach && (
        <AddMenu
          cloud={cloud}
          disabled={isLocked}
          onFiles={(files) => takeFiles(box, files)}
          onInsert={insert}
          onCommand={() => showCommands(box)}
          onSkill={(name) => insert(translate('composer.use_skill', { name }))}
          onPlugin={(name) => insert(translate('composer.use_plugin', { name }))}
          onConnector={(name) => insert(translate('composer.use_connector', { name }))}
        />
      )}
      {cloud ? (
        <CloudModel scope={box.scope} conversationId={conversationId} {...chip} />
      ) : (
        chip.showModel && <ModelChip model={chip.model} agents={chip.agents} />
      )}
      <span className="space" />
      <PermissionControl key={folder} disabled={disabled} cloud={cloud} locked={folder !== null && mustAsk} />
      {isFilled(PromptStashButton) && <Stash box={box} folder={folder} disabled={isLocked} />}
      <DictationButton key={box.scope} disabled={isLocked} onText={insert} />
    </>
  )
})

/** A slash is a command only at the very beginning, and what is written already isn't given up for it. */
function showCommands(box: Box) {
  // `wordsIn` gives what was written since a message left, so the slash can be put into the field
  // while that message is still on its way. A single space already counts as written and opens the
  // palette.
  if (!wordsIn(box).text) writeDraft(box, '/')
  else setPaletteOverlay({ palette: true, mode: 'all', picker: null })
}

function Stash({ box, folder, disabled }: { box: Box; folder: string | null; disabled: boolean }) {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // The selector gets the whole draft state and is asked again at each change of it. The button is
  // drawn anew only when the answer flips.
  const isWorthIt = useStore(box.draft, isWorthStashing)
  return (
    <PromptStashButton
      personId={person}
      workspace={folder}
      canStash={isWorthIt && !disabled}
      disabled={disabled}
      shortcut={isMac ? '⌥⇧S' : 'Alt+Shift+S'}
      onStash={() => void stashDraft(box)}
      onRestore={(text, items) => appendDraft(box, text, items)}
    />
  )
}

type CloudModelProps = Pick<ToolsProps, 'conversationId' | 'model' | 'showModel' | 'agents'> & Pick<Box, 'scope'>

/**
 * Ends in one of three ways. With `showModel` and a scope, a chip for the cloud model of that
 * scope; with `showModel` alone, the same chip as outside the cloud; otherwise a fixed label that
 * offers no choice.
 */
function CloudModel({ scope, conversationId, model, showModel, agents }: CloudModelProps) {
  // The model of the conversation, which may be unknown. The label then falls back to the general
  // word for a model.
  const current = useConversationPart(({ state }) => state.model, conversationId)
  if (showModel) {
    return scope ? <CloudModelChip scope={scope} model={current} /> : <ModelChip model={model} agents={agents} />
  }
  // Serves twice: as the whole label when no model is known, and as the first half of the pair
  // that a screen reader hears when one is.
  const kind = translate('composer.model')
  return (
    <Tooltip label={translate('mode.cloud_unavailable')} side="top">
      <span
        role="note"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to reach its tooltip
        tabIndex={0}
        className={pill.pill}
        data-tone="fixed"
        aria-label={current ? translate('common.pair', { a: kind, b: current }) : kind}
      >
        <CloudIcon size={14} />
        <span className="cut">{current ?? kind}</span>
      </span>
    </Tooltip>
  )
}
