/** What actions do to the window around them. */
import { focusComposerAfterAction } from '#renderer/foundation/kept/composer.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { threads } from '#renderer/foundation/threadActions/threads.ts'
import type { ToastManager } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'
import { keepTyping } from '#renderer/shell/keyboard/typingAhead.ts'
import { press } from '#renderer/shell/keyboard/syntheticPress.ts'
import { reportNotice } from '#renderer/shell/stores/notices.ts'
import { openFeedback, setPaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { viaRow } from './rowCommands.ts'
import type { CommandContext, CommandServices } from './types.ts'

export const createServices = (context: () => CommandContext, toasts: ToastManager): CommandServices => ({
  copy: copyText,
  toast(title, undo) {
    if (undo) showUndoToast(toasts, title, undo)
    else toasts.add({ title })
  },
  report: (title, sticky) => reportNotice(toasts, title, sticky),
  openSettings(target) {
    // As a dialog it has a search field, which takes the focus.
    if (HOST_CAN.desktop) keepTyping({ patience: 1_500 })
    openSettings(target)
  },
  openConnect: () => openConnect({ threadId: context().conversation?.state.threadId }),
  press,
  pickConversation: (action) => setPaletteOverlay({ palette: true, picker: { action } }),
  showShortcuts: () => setPaletteOverlay({ shortcuts: true, palette: false }),
  openFeedback,
  viaRow: (conversationId, actionId) => viaRow(context(), conversationId, actionId),
  threads,
  focusComposer: focusComposerAfterAction,
  says: (key, values) => translate(key, values),
})
