/** The agent at this computer: what a page may switch, and what the person must confirm outside the page first. */
import type { Handlers } from '#core/channels/types.ts'
import type { ComputerUseControl, ComputerUsePermission } from '#core/records/computerUse.ts'
import { ComputerUseState } from '#core/records/computerUse.ts'
import type { Shell, ShellWindow } from '#desktop/shell.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { WindowContext } from '#main/windows/context.ts'

type Later<Value> = Value | Promise<Value>

/**
 * The state that a call returns is what the page gets as its answer. Reading is synchronous, so a
 * handler can look at the state and act on it without a wait between.
 */
export interface ComputerUseService {
  readComputerUseState(): ComputerUseState
  refreshComputerUseState(): Later<ComputerUseState>
  setComputerUseEnabled(enabled: boolean): Later<ComputerUseState>
  controlComputerUse(action: ComputerUseControl): Later<ComputerUseState>
  respondComputerUseConsent(consent: string, allow: boolean): Later<ComputerUseState>
  requestComputerUsePermission(permission: ComputerUsePermission): Later<ComputerUseState>
}

export interface ComputerUseNeeds {
  shell: Pick<Shell, 'dialogs'>
  texts: Pick<HostTexts, 'hostTranslate'>
  services: ComputerUseService
  /**
   * Null lets the action go on; a string is the reason against it, and reaches the page as the
   * state's `error`.
   */
  requireUserGesture(window: ShellWindow): Promise<string | null>
}

export function computerUseHandlers({ shell, texts, services, requireUserGesture }: ComputerUseNeeds) {
  const state = () => services.readComputerUseState()
  // Whatever the handlers below answer passes through here, also when an action was refused.
  const checked = (next: ComputerUseState) => ComputerUseState.parse(next)

  async function confirmEnabling(window: ShellWindow) {
    const answer = await shell.dialogs.message(window, {
      kind: 'warning',
      message: texts.hostTranslate('computer_use.confirm_enable'),
      detail: texts.hostTranslate('computer_use.confirm_enable_detail'),
      buttons: [texts.hostTranslate('action.cancel'), texts.hostTranslate('computer_use.enable')],
      default: 0,
      cancel: 0,
    })
    // Cancel is button 0, the default and the result of dismissing the dialog, so only a
    // deliberate press of button 1 counts. The window may have closed while the dialog was open;
    // then the yes is void.
    return answer === 1 && !window.closed
  }

  /** Does it only for a person who has just asked; otherwise the state says why not. */
  async function onGesture({ window }: WindowContext, act: () => Later<ComputerUseState>) {
    // Comes before `act`, so a refused call leaves the service untouched: the page gets the
    // present state with `error` put over it.
    const error = await requireUserGesture(window)
    return checked(error === null ? await act() : { ...state(), error })
  }

  return {
    'vl:computer-use-state': () => checked(state()),
    'vl:computer-use-refresh': async () => checked(await services.refreshComputerUseState()),
    // Switching off needs neither gesture nor dialog. Switching on needs both, but the dialog is
    // skipped when it is already on; after a no, the page gets the state as it stands.
    async 'vl:computer-use-set-enabled'(context, enabled) {
      if (!enabled) return checked(await services.setComputerUseEnabled(false))
      return onGesture(context, async () => {
        const sure = state().enabled || (await confirmEnabling(context.window))
        return sure ? services.setComputerUseEnabled(true) : state()
      })
    },
    async 'vl:computer-use-control'(context, action) {
      const act = () => services.controlComputerUse(action)
      // Only resuming needs a gesture; other actions run at once.
      return action === 'resume' ? onGesture(context, act) : checked(await act())
    },
    // A no passes straight on. For a yes, the pending consent is compared after the wait for the
    // gesture: if the page allows `a` while `b` is pending by then, nothing is allowed and the
    // present state goes back.
    async 'vl:computer-use-consent'(context, consent, allow) {
      if (!allow) return checked(await services.respondComputerUseConsent(consent, false))
      // The page has just asked, with all that there is to know. One yes is enough.
      return onGesture(context, () =>
        state().pendingConsent?.id === consent ? services.respondComputerUseConsent(consent, true) : state(),
      )
    },
    'vl:computer-use-open-permission': (context, permission) =>
      onGesture(context, () => services.requestComputerUsePermission(permission)),
  } satisfies Partial<Handlers<WindowContext>>
}
