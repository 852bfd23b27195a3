/** The agent at this computer: what a page may switch, and what the person must confirm outside the page first. */
import type { Handlers } from '#core/channels/types.ts'
import type { ComputerUseControl, ComputerUsePermission } from '#core/records/computerUse.ts'
import { ComputerUseState } from '#core/records/computerUse.ts'
import type { Shell, ShellWindow } from '#desktop/shell.ts'
import type { HostTexts, HostTextKey } from '#main/texts/texts.ts'
import type { WindowContext } from '#main/windows/context.ts'

type Later<Value> = Value | Promise<Value>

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
  requireUserGesture(window: ShellWindow): Promise<string | null>
}

export function computerUseHandlers({ shell, texts, services, requireUserGesture }: ComputerUseNeeds) {
  const state = () => services.readComputerUseState()
  const checked = (next: ComputerUseState) => ComputerUseState.parse(next)

  async function confirm(
    window: ShellWindow,
    box: { message: string; detail: string; yes: HostTextKey; no: HostTextKey },
  ) {
    const answer = await shell.dialogs.message(window, {
      kind: 'warning',
      message: box.message,
      detail: box.detail,
      buttons: [texts.hostTranslate(box.no), texts.hostTranslate(box.yes)],
      default: 0,
      cancel: 0,
    })
    return answer === 1 && !window.closed
  }

  /** Does it only for a person who has just asked; otherwise the state says why not. */
  async function onGesture({ window }: WindowContext, act: () => Later<ComputerUseState>) {
    const error = await requireUserGesture(window)
    return checked(error === null ? await act() : { ...state(), error })
  }

  return {
    'vl:computer-use-state': () => checked(state()),
    'vl:computer-use-refresh': async () => checked(await services.refreshComputerUseState()),
    async 'vl:computer-use-set-enabled'(context, enabled) {
      if (!enabled) return checked(await services.setComputerUseEnabled(false))
      return onGesture(context, async () => {
        const sure =
          state().enabled ||
          (await confirm(context.window, {
            message: texts.hostTranslate('computer_use.confirm_enable'),
            detail: texts.hostTranslate('computer_use.confirm_enable_detail'),
            yes: 'computer_use.enable',
            no: 'action.cancel',
          }))
        return sure ? services.setComputerUseEnabled(true) : state()
      })
    },
    async 'vl:computer-use-control'(context, action) {
      const act = () => services.controlComputerUse(action)
      return action === 'resume' ? onGesture(context, act) : checked(await act())
    },
    async 'vl:computer-use-consent'(context, consent, allow) {
      if (!allow) return checked(await services.respondComputerUseConsent(consent, false))
      return onGesture(context, async () => {
        const pending = state().pendingConsent
        if (pending?.id !== consent) return state()
        const sure = await confirm(context.window, {
          message: pending.headline || texts.hostTranslate('computer_use.consent.title'),
          detail: [pending.reason, ...pending.lines].filter((line) => line.trim()).join('\n'),
          yes: 'computer_use.consent.allow',
          no: 'computer_use.consent.deny',
        })
        return sure ? services.respondComputerUseConsent(consent, true) : state()
      })
    },
    'vl:computer-use-open-permission': (context, permission) =>
      onGesture(context, () => services.requestComputerUsePermission(permission)),
  } satisfies Partial<Handlers<WindowContext>>
}
