/** The commands that open something to search in. Unlike all others they also work while the palette is open. */
import type { HostState } from '#core/records/hostState.ts'
import { HOST_CAN, isPaneAvailable } from '#renderer/foundation/page/host.ts'
import { isShared } from '#renderer/shell/actions/facts.ts'
import type { ActionId } from '#renderer/shell/actions/order.ts'
import { showTextSearch } from '#renderer/shell/actions/slots.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { getPaletteOverlay, type PaletteOverlayState, setPaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { keepTyping } from './typingAhead.ts'

/**
 * A host that can handle files, an open workspace and a context that isn't shared: without all
 * three neither quick open nor text search is possible.
 */
const hasOwnFiles = (context: CommandContext, workspace: string | null) =>
  HOST_CAN.files && workspace !== null && !isShared(context)

/**
 * Also needs a ready engine and the editor pane, which the text search below doesn't ask for.
 */
export const canQuickOpen = (context: CommandContext, workspace: string | null, engine: HostState['engine']['state']) =>
  hasOwnFiles(context, workspace) && engine === 'ready' && isPaneAvailable('editor')

/**
 * Looks only whether the api has the method; nothing is called yet.
 */
export const canSearchText = (context: CommandContext, workspace: string | null): boolean =>
  hasOwnFiles(context, workspace) && 'searchWorkspaceText' in context.api

/** Open in the other mode, it stays open. */
function togglePalette(mode: PaletteOverlayState['mode']) {
  const now = getPaletteOverlay()
  // With the palette open on 'all', asking for 'files' keeps it open in the new mode; asking for
  // 'files' again closes it, and the mode falls back to 'all'.
  const palette = !now.palette || now.mode !== mode
  setPaletteOverlay({ palette, mode: palette ? mode : 'all', picker: null, switcher: false })
  // `now` is the state from before the change, so letters are held only when the palette has just
  // opened, not on a change of mode or on closing.
  if (!now.palette) keepTyping()
}

/** The keys are in that pane already. */
const isInPane = (pane: string) => !!document.activeElement?.closest(`[data-pane="${pane}"]`)

const withoutPalette = { palette: false, mode: 'all', picker: null } as const

export const showSwitcher = (switcher: boolean): void => setPaletteOverlay({ ...withoutPalette, switcher })

export interface SearchCommand {
  /**
   * Left out, the command counts as possible, since the caller compares the answer with false.
   */
  isPossible?(context: CommandContext, host: HostState): boolean
  run(context: CommandContext): void
}

export const searchCommands: Readonly<Partial<Record<ActionId, SearchCommand>>> = {
  'app.palette': { run: () => togglePalette('all') },
  'app.quick_open': {
    isPossible: (context, { workspace, engine }) => canQuickOpen(context, workspace, engine.state),
    run: () => togglePalette('files'),
  },
  'files.search_text': {
    isPossible: (context, { workspace }) => canSearchText(context, workspace),
    run({ openPane }) {
      // Closes the palette and the switcher together. Holding the letters has to begin before the
      // search is shown, while the focus is still where it was.
      showSwitcher(false)
      if (!isInPane('files')) keepTyping()
      showTextSearch(openPane)
    },
  },
  'app.switcher': { run: () => showSwitcher(true) },
}
